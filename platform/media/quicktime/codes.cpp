#include "platform/media/quicktime/codes.h"

#include <algorithm>

namespace {

struct CodeName {
    DWORD code;
    const char* name;
};

/// Sound of Windows has its own numbers behind these two letters.
constexpr DWORD WindowsSound(WORD tag) { return MovieCode("ms\0\0") | tag; }

constexpr CodeName SoundNames[] = {
    {MovieCode(".mp3"), "MPEG Layer-3"},
    {WindowsSound(0x0055), "MPEG Layer-3"},
    {MovieCode("mp4a"), "MPEG-4 Audio"},
    {MovieCode("alac"), "Apple Lossless"},
    {MovieCode("ac-3"), "AC-3"},
    {MovieCode("ec-3"), "Enhanced AC-3"},
    {MovieCode("Opus"), "Opus"},
    {MovieCode("samr"), "AMR"},
    {MovieCode("MAC3"), "MACE 3:1"},
    {MovieCode("MAC6"), "MACE 6:1"},
    {MovieCode("QDM2"), "QDesign 2"},
    {MovieCode("QDMC"), "QDesign music"},
    {MovieCode("Qclp"), "QUALCOMM PureVoice"},
    {MovieCode("alaw"), "aLaw 2:1"},
    {MovieCode("cdx2"), "CD/XA 2:1"},
    {MovieCode("cdx4"), "CD/XA 4:1"},
    {MovieCode("dvca"), "DV Audio"},
    {MovieCode("ima4"), "IMA 4:1"},
    {WindowsSound(0x0002), "Microsoft ADPCM"},
    {WindowsSound(0x0011), "DVI/Intel IMA ADPCM"},
    {MovieCode("ulaw"), "uLaw 2:1"},
};

constexpr DWORD PlainSounds[] = {MovieCode("NONE"), MovieCode("fl32"), MovieCode("fl64"), MovieCode("in24"),
                                 MovieCode("in32"), MovieCode("raw "), MovieCode("sowt"), MovieCode("twos"),
                                 MovieCode("lpcm"), MovieCode("ipcm"), MovieCode("fpcm")};

constexpr CodeName PictureNames[] = {
    {MovieCode("raw "), "None"},
    {MovieCode("rle "), "Animation"},
    {MovieCode("png "), "PNG"},
    {MovieCode("jpeg"), "Photo - JPEG"},
    {MovieCode("mjpa"), "Motion JPEG A"},
    {MovieCode("mjpb"), "Motion JPEG B"},
    {MovieCode("rpza"), "Video"},
    {MovieCode("smc "), "Graphics"},
    {MovieCode("cvid"), "Cinepak"},
    {MovieCode("SVQ1"), "Sorenson Video"},
    {MovieCode("SVQ3"), "Sorenson Video 3"},
    {MovieCode("s263"), "H.263"},
    {MovieCode("mp4v"), "MPEG-4 Video"},
    {MovieCode("avc1"), "H.264"},
    {MovieCode("hvc1"), "HEVC"},
    {MovieCode("hev1"), "HEVC"},
    {MovieCode("vp09"), "VP9"},
    {MovieCode("av01"), "AV1"},
    {MovieCode("dvc "), "DV/DVCPRO - NTSC"},
    {MovieCode("dvcp"), "DV - PAL"},
    {MovieCode("gif "), "GIF"},
};

template <std::size_t Size>
std::string NameIn(const CodeName (&names)[Size], DWORD code) {
    const auto found = std::ranges::find(names, code, &CodeName::code);
    return found == std::end(names) ? std::string() : found->name;
}

}  // namespace

std::string NameOfPictureCode(DWORD code) { return NameIn(PictureNames, code); }
std::string NameOfSoundCode(DWORD code) { return NameIn(SoundNames, code); }
bool IsPlainSound(DWORD code) { return std::ranges::find(PlainSounds, code) != std::end(PlainSounds); }
