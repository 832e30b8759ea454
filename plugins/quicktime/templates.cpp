#include "plugins/quicktime/templates.h"

#include <cmath>

#include "plugins/quicktime/params.h"

namespace {

using namespace QTAtom;

constexpr double Ntsc = 30000.0 / 1001;
/// The sizes that older programs know these templates by.
constexpr DWORD Filler = MovieCode("free");
constexpr std::size_t SorensonBytes = 624;

struct TemplateRow {
    bool hasVideo;
    DWORD code;
    DWORD depth;
    DWORD quality;
    DWORD width, height;
    double frameRate, ownRate;  ///< in the atoms, and of the pictures that are asked for
    DWORD keyFrameRate;
    DWORD kilobytes;  ///< a second; 0 without a bound
    DWORD soundCode;
    DWORD soundRate;
    DWORD soundBits;
    DWORD channels;
    DWORD soundBitRate;      ///< of those that have a choice
    std::size_t soundBytes;  ///< of what they are told
    bool isStreamed;
    std::size_t fillerBytes;
};
constexpr DWORD Sorenson = MovieCode("SVQ1");
constexpr TemplateRow Rows[QTTemplates] = {
    {true, MovieCode("raw "), 32, 512, 176, 144, 15, 0, 0, 0, MovieCode("sowt"), 44100, 2, 2, 0, 0, false, 100},
    {false, Sorenson, 24, 512, 176, 144, 12, 0, 24, 128, MovieCode("ima4"), 11025, 16, 1, 0, 0, true, 24},
    {true, Sorenson, 24, 512, 160, 120, 15, 15, 15, 5, MovieCode("ima4"), 11025, 16, 1, 0, 0, true, 44},
    {true, Sorenson, 24, 512, 320, 240, 15, 15, 15, 10, MovieCode("ima4"), 16000, 16, 1, 0, 0, true, 68},
    {true, Sorenson, 24, 512, 320, 240, Ntsc, Ntsc, 15, 28, MovieCode("QDM2"), 32000, 16, 2, 64000, 28, true, 104},
    {true, Sorenson, 24, 512, 320, 240, Ntsc, Ntsc, 15, 56, MovieCode("QDM2"), 44100, 16, 2, 96000, 28, true, 40},
    {true, Sorenson, 24, 512, 320, 240, Ntsc, Ntsc, 15, 115, MovieCode("QDM2"), 48000, 16, 2, 128000, 28, true, 84},
    {true, Sorenson, 24, 1023, 640, 480, Ntsc, Ntsc, 30, 360, MovieCode("QDM2"), 48000, 16, 2, 128000, 56, false, 112},
};

/// What a sound compressor was told, as a list of its own.
std::vector<BYTE> SoundDetails(const TemplateRow& row) {
    constexpr DWORD header = 8, rateBehind = 16;
    NumberBytes list;
    list.Add(4, header + 4).Add(4, MovieCode("frma")).Add(4, row.soundCode);
    list.Add(4, static_cast<DWORD>(header + row.soundBytes)).Add(4, MovieCode("QDCA"));
    list.Add(4, 0).Add(4, row.channels).Add(4, row.soundRate).Add(4, row.soundBitRate);
    list.Add(row.soundBytes - rateBehind, 0);
    list.Add(4, header).Add(4, 0);
    return list.Take();
}

}  // namespace

double TemplateFrameRate(LONG index) { return Rows[index].ownRate; }

SettingsAtoms TemplateAtoms(LONG index) {
    const TemplateRow& row = Rows[index];
    SettingsAtoms atoms;
    atoms.SetData({Video, Pictures},
                  NumberBytes().Add(4, row.code).Add(4, 0).Add(2, row.depth).Add(4, row.quality).Take());
    atoms.SetData({Video, KeyFrames}, NumberBytes()
                                          .Add(4, row.quality)
                                          .Add(4, static_cast<DWORD>(std::lround(row.frameRate * 65536)))
                                          .Add(4, row.keyFrameRate)
                                          .Take());
    atoms.SetNumber({Video, Height}, 4, Fixed16(row.height));
    atoms.SetNumber({Video, Width}, 4, Fixed16(row.width));
    atoms.SetNumber({Video, MovieCode("cflg")}, 2, 0x0044);
    atoms.SetData({Video, MovieCode("clut")}, {});
    atoms.SetData({Video, MovieCode("vers")}, NumberBytes().Add(4, 0x0003000E).Add(4, 0x00010000).Take());
    atoms.SetNumber({Video, MovieCode("trnc")}, 1, 0);
    if (row.kilobytes) {
        atoms.SetData({Video, Private}, std::vector<BYTE>(SorensonBytes));
        atoms.SetData({Video, RateControl}, NumberBytes()
                                                .Add(4, 0)
                                                .Add(4, static_cast<DWORD>(QTRateMode::Basic))
                                                .Add(4, row.kilobytes)
                                                .Add(8, 0)
                                                .Take());
        atoms.SetData({Video, DataRate}, NumberBytes().Add(4, row.kilobytes * 1024).Add(12, 0).Take());
    }
    atoms.SetNumber({HasVideo}, 1, row.hasVideo);
    atoms.SetNumber({Sound, SoundCode}, 4, row.soundCode);
    atoms.SetNumber({Sound, SoundRate}, 4, Fixed16(row.soundRate));
    atoms.SetNumber({Sound, SoundBits}, 2, row.soundBits);
    atoms.SetNumber({Sound, SoundChannels}, 2, row.channels);
    atoms.SetData({Sound, MovieCode("vers")}, NumberBytes().Add(4, 0x00030007).Add(4, 0x00010000).Take());
    if (row.soundBytes) atoms.SetData({Sound, Private}, SoundDetails(row));
    atoms.SetNumber({HasSound}, 1, 1);
    atoms.SetNumber({Save, IsStreamed}, 1, row.isStreamed);
    atoms.SetNumber({Save, Style}, 2, QTStyleFastStart);
    atoms.SetData({Filler}, std::vector<BYTE>(row.fillerBytes));
    return atoms;
}
