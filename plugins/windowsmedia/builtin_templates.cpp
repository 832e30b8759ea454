#include "plugins/windowsmedia/builtin_templates.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "platform/base/registry.h"
#include "platform/base/text.h"
#include "platform/media/wave_format.h"

namespace {

constexpr DWORD Missing = 0xFFFFFFFF;

struct Sound {
    WORD tag;
    DWORD rate;
    WORD channels;
    DWORD byteRate;
};
struct Pictures {
    DWORD framesPerSecond = 0;
    DWORD secondsPerKeyFrame = 100;
    DWORD width = 0, height = 0, captureHeight = 0;
    DWORD bands[6] = {};
};
struct Row {
    GUID id;
    const char* name;
    const char* description;
    DWORD bitrate;
    Sound sound;
    DWORD resampleRate;
    Pictures pictures = {};
};
constexpr Row Rows[BuiltinTemplateCount] = {
    {{0xA93C1502, 0x878A, 0x11D3, {0x9B, 0xD1, 0x00, 0x10, 0x4B, 0x79, 0x42, 0x2D}},
     "6.5 Voice Audio",
     "Speech for the slowest modems.",
     11010,
     {0x130, 8000, 1, 805},
     Missing,
     {15, 8, 176, 144, 144}},
    {{0x1CB9ADD8, 0x1EA1, 0x11D3, {0x8A, 0x2D, 0x00, 0xC0, 0x4F, 0x8E, 0xF3, 0x56}},
     "16 AM Radio",
     "Talk and news in the quality of AM radio, for 28.8 Kbps modems.",
     22528,
     {0x161, 16000, 1, 2000},
     44100},
    {{0x1CB9ADD9, 0x1EA1, 0x11D3, {0x8A, 0x2D, 0x00, 0xC0, 0x4F, 0x8E, 0xF3, 0x56}},
     "28.8 FM Radio Mono",
     "Music in mono for 28.8 Kbps modems.",
     37888,
     {0x161, 22050, 1, 2503},
     22050},
    {{0x1CB9ADDA, 0x1EA1, 0x11D3, {0x8A, 0x2D, 0x00, 0xC0, 0x4F, 0x8E, 0xF3, 0x56}},
     "28.8 FM Radio Stereo",
     "Music in stereo for 28.8 Kbps modems.",
     37888,
     {0x161, 22050, 2, 2503},
     22050},
    {{0x1CB9ADDB, 0x1EA1, 0x11D3, {0x8A, 0x2D, 0x00, 0xC0, 0x4F, 0x8E, 0xF3, 0x56}},
     "56 Dial-up High Quality Stereo",
     "Music in stereo for 56 Kbps modems.",
     81920,
     {0x161, 22050, 2, 4005},
     22050},
    {{0x1CB9ADDC, 0x1EA1, 0x11D3, {0x8A, 0x2D, 0x00, 0xC0, 0x4F, 0x8E, 0xF3, 0x56}},
     "64 Near CD Quality Audio",
     "Music nearly as good as on a CD, for ISDN.",
     102400,
     {0x161, 44100, 2, 8005},
     44100},
    {{0xF73E7640, 0x4531, 0x11D3, {0x8A, 0x3B, 0x00, 0xC0, 0x4F, 0x8E, 0xF3, 0x56}},
     "96 CD Quality Audio",
     "Music as good as on a CD, for ISDN with two channels.",
     102400,
     {0x161, 44100, 2, 12005},
     44100},
    {{0x1CB9ADDD, 0x1EA1, 0x11D3, {0x8A, 0x2D, 0x00, 0xC0, 0x4F, 0x8E, 0xF3, 0x56}},
     "128 CD Transparency Audio",
     "Music for good loudspeakers, over fast connections.",
     133120,
     {0x161, 44100, 2, 16005},
     44100},
    {{0x1CB9ADDE, 0x1EA1, 0x11D3, {0x8A, 0x2D, 0x00, 0xC0, 0x4F, 0x8E, 0xF3, 0x56}},
     "160 CD Transparency Audio",
     "Music at its best, for fast connections and local networks.",
     163840,
     {0x161, 44100, 2, 20004},
     44100},
    {{0x1CB9ADDF, 0x1EA1, 0x11D3, {0x8A, 0x2D, 0x00, 0xC0, 0x4F, 0x8E, 0xF3, 0x56}},
     "28.8 Video - Voice",
     "Films with speech for 28.8 Kbps modems.",
     22528,
     {0x130, 8000, 1, 616},
     0,
     {15, 8, 176, 144, 144, {22528}}},
    {{0x0E5EC8EE, 0x2046, 0x11D3, {0x8A, 0x2E, 0x00, 0xC0, 0x4F, 0x8E, 0xF3, 0x56}},
     "28.8 Video - Audio Emphasis",
     "Films in which the sound matters more than the pictures, for 28.8 Kbps modems.",
     22528,
     {0x161, 8000, 1, 1000},
     8000,
     {15, 8, 160, 112, 120, {22528}}},
    {{0xA93C1500, 0x878A, 0x11D3, {0x9B, 0xD1, 0x00, 0x10, 0x4B, 0x79, 0x42, 0x2D}},
     "28.8 Video for Web Server",
     "Films that 28.8 Kbps modems load from a web server.",
     22528,
     {0x161, 8000, 1, 1000},
     8000,
     {15, 8, 160, 112, 120, {22528}}},
    {{0x0E5EC8EF, 0x2046, 0x11D3, {0x8A, 0x2E, 0x00, 0xC0, 0x4F, 0x8E, 0xF3, 0x56}},
     "56 Dial-up Modem Video",
     "Films for 56 Kbps modems.",
     37888,
     {0x161, 11025, 1, 1249},
     11025,
     {15, 8, 176, 144, 144, {37888}}},
    {{0xA93C1501, 0x878A, 0x11D3, {0x9B, 0xD1, 0x00, 0x10, 0x4B, 0x79, 0x42, 0x2D}},
     "56 Dial-up Video for Web Server",
     "Films that 56 Kbps modems load from a web server.",
     34816,
     {0x161, 11025, 1, 1249},
     11025,
     {15, 8, 176, 144, 144, {34816}}},
    {{0x0E5EC8F0, 0x2046, 0x11D3, {0x8A, 0x2E, 0x00, 0xC0, 0x4F, 0x8E, 0xF3, 0x56}},
     "100 Video",
     "Films for ISDN with two channels and for local networks.",
     102400,
     {0x161, 16000, 1, 2000},
     44100,
     {15, 8, 320, 240, 240, {102400}}},
    {{0x0E5EC8F1, 0x2046, 0x11D3, {0x8A, 0x2E, 0x00, 0xC0, 0x4F, 0x8E, 0xF3, 0x56}},
     "250 Video",
     "Films with smooth movement for DSL and cable modems.",
     256000,
     {0x161, 22050, 2, 4005},
     22050,
     {30, 4, 320, 240, 240, {256000}}},
    {{0x0E5EC8F2, 0x2046, 0x11D3, {0x8A, 0x2E, 0x00, 0xC0, 0x4F, 0x8E, 0xF3, 0x56}},
     "512 Video",
     "Good films for fast connections.",
     524288,
     {0x161, 44100, 2, 8010},
     44100,
     {30, 3, 320, 240, 240, {524288}}},
    {{0x0E5EC8F3, 0x2046, 0x11D3, {0x8A, 0x2E, 0x00, 0xC0, 0x4F, 0x8E, 0xF3, 0x56}},
     "1Mb Video",
     "Very good films for local networks.",
     1048576,
     {0x161, 44100, 2, 8010},
     44100,
     {30, 2, 320, 240, 240, {1048576}}},
    {{0x0E5EC8F4, 0x2046, 0x11D3, {0x8A, 0x2E, 0x00, 0xC0, 0x4F, 0x8E, 0xF3, 0x56}},
     "3Mb Video",
     "Films at their best, for local networks and for keeping.",
     3145728,
     {0x161, 44100, 2, 8010},
     44100,
     {30, 2, 320, 240, 240, {3145728}}},
    {{0x4B0292E0, 0x88BE, 0x11D3, {0xBB, 0x2C, 0x00, 0x50, 0xDA, 0x1A, 0x5B, 0x06}},
     "Dial-up Modems - ISDN Multiple Bit Rate Video",
     "One film for all modems and ISDN: each gets what it can take.",
     58368,
     {0x161, 8000, 1, 1000},
     8000,
     {15, 8, 160, 112, 120, {58368, 37888, 34816, 29696, 22528}}},
    {{0x4B0292E2, 0x88BE, 0x11D3, {0xBB, 0x2C, 0x00, 0x50, 0xDA, 0x1A, 0x5B, 0x06}},
     "Intranet - High Speed LAN Multiple Bit Rate Video",
     "One film for fast and slower local networks: each gets what it can take.",
     716800,
     {0x161, 22050, 1, 2503},
     22050,
     {15, 8, 320, 240, 240, {716800, 512000, 307200, 153600}}},
    {{0x4B0292E3, 0x88BE, 0x11D3, {0xBB, 0x2C, 0x00, 0x50, 0xDA, 0x1A, 0x5B, 0x06}},
     "28.8, 56, and 100 Multiple Bit Rate Video",
     "One film for modems and ISDN with two channels: each gets what it can take.",
     102400,
     {0x161, 8000, 1, 1000},
     8000,
     {15, 8, 176, 144, 144, {102400, 35840, 22528}}},
};

WAVEFORMATEX FormatOf(const Sound& sound) {
    // The codec's blocks hold a frame each.
    const DWORD samples = sound.rate <= 16000 ? 512 : sound.rate <= 22050 ? 1024 : 2048;
    const auto block = static_cast<WORD>(sound.byteRate * samples / sound.rate);
    return {sound.tag, sound.channels, sound.rate, sound.byteRate, block, 16, 0};
}

}  // namespace

TemplateBlockWriter::TemplateBlockWriter(REFGUID id, bool isSystem, DWORD version)
    : block_(sizeof(QVWMF_TEMPLATE_BLOCK)) {
    const QVWMF_TEMPLATE_BLOCK header{sizeof header, id, isSystem, version, 0, 0};
    std::memcpy(block_.data(), &header, sizeof header);
}

void TemplateBlockWriter::Add(LPCSTR name, DWORD type, const void* data, std::size_t bytes) {
    QVWMF_TEMPLATE_ENTRY entry{sizeof entry, {}, type, static_cast<DWORD>(bytes)};
    lstrcpynW(entry.name, ToWide(name).c_str(), static_cast<int>(std::size(entry.name)));
    const auto append = [&](const void* part, std::size_t size) {
        const auto* const begin = static_cast<const BYTE*>(part);
        block_.insert(block_.end(), begin, begin + size);
    };
    append(&entry, sizeof entry);
    append(data, bytes);
    QVWMF_TEMPLATE_BLOCK header;
    std::memcpy(&header, block_.data(), sizeof header);
    ++header.entries;
    header.entryBytes = static_cast<DWORD>(block_.size() - sizeof header);
    std::memcpy(block_.data(), &header, sizeof header);
}

void TemplateBlockWriter::Add(LPCSTR name, DWORD number) { Add(name, REG_DWORD, &number, sizeof number); }

std::vector<BYTE> BuiltinTemplate(std::size_t number) {
    const Row& row = Rows[number];
    const Pictures& pictures = row.pictures;
    const bool isFilm = pictures.bands[0] != 0;
    TemplateBlockWriter block(row.id, true, 100);
    const auto addText = [&](LPCSTR name, const char* value) {
        const std::u16string text = ToWide(value);
        block.Add(name, REG_BINARY, text.c_str(), (text.size() + 1) * sizeof(WCHAR));
    };
    const WAVEFORMATEX sound = FormatOf(row.sound);
    block.Add("Id", REG_BINARY, &row.id, sizeof row.id);
    block.Add("Version", 100);
    addText("Name", row.name);
    addText("Description", row.description);
    block.Add("FramesPerSec", pictures.framesPerSecond);
    block.Add("SecPerKeyFrame", pictures.secondsPerKeyFrame);
    block.Add("Quality", isFilm || pictures.framesPerSecond ? 0 : 101);
    block.Add("DataWindow", 3);
    block.Add("AudioSmear", 0);
    block.Add("UseAudio", 1);
    block.Add("AudioFormat", REG_BINARY, &sound, sizeof sound);
    block.Add("UseVideo", isFilm);
    block.Add("VideoCodec", isFilm ? FourCC("MP43") : 0);
    block.Add("VideoCodecCount",
              static_cast<DWORD>(std::ranges::count_if(pictures.bands, [](DWORD band) { return band > 0; })));
    for (std::size_t i = 0; i < std::size(pictures.bands); ++i)
        if (pictures.bands[i]) block.Add(("ScalableRate" + std::to_string(i)).c_str(), pictures.bands[i]);
    block.Add("UseScript", 0);
    block.Add("Bitrate", row.bitrate);
    block.Add("PacketSize", 0);
    block.Add("ECCSpan", 0);
    block.Add("CapImageWidth", pictures.width);
    block.Add("CapImageHeight", pictures.captureHeight);
    block.Add("ImageWidth", pictures.width);
    block.Add("ImageHeight", pictures.height);
    block.Add("EncImageLeft", (pictures.captureHeight - pictures.height) / 2);
    block.Add("EncImageTop", 0);
    block.Add("DisableEdit", 1);
    if (row.resampleRate != Missing) block.Add("ResampleRate", row.resampleRate);
    return block.Block();
}
