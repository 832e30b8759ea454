#include "kernel/fileio/render_settings.h"

#include <gtest/gtest.h>

#include <cstring>

#include "kernel/image/pixeltype.h"
#include "kernel/runtime/results.h"
#include "platform/base/memory.h"
#include "platform/base/text.h"
#include "platform/com/stream.h"

namespace {

void* Block(std::size_t bytes) { return GlobalLock(GlobalAlloc(GHND, bytes)); }

/// With everything that settings can hold.
UniqueRenderSettings FullSettings() {
    UniqueRenderSettings settings = NewRenderSettings();
    settings->version = QVRENDER_SETTINGS_VERSION;
    lstrcpynW(settings->name, u"Broadcast \u00E9", MAX_PATH);
    QVAUDIO_SETTINGS& audio = *settings->audio;
    audio.format = {WAVE_FORMAT_PCM, 2, 48000, 192000, 4, 16, 0};
    audio.codecFormat = static_cast<WAVEFORMATEX*>(Block(sizeof(WAVEFORMATEX) + 12));
    *audio.codecFormat = {0x55, 2, 48000, 16000, 1, 0, 12};
    std::memset(audio.codecFormat + 1, 0x77, 12);
    audio.own = Block(audio.ownSize = 300);
    std::memset(audio.own, 0x11, audio.ownSize);
    QVVIDEO_SETTINGS& video = *settings->video;
    for (BITMAPINFOHEADER** format : {&video.format, &video.secondFormat}) {
        *format = static_cast<BITMAPINFOHEADER*>(Block(sizeof(BITMAPINFOHEADER)));
        QvVideo_InitBitmapInfo(*format, QVPIXEL_RGB24, 720, 576, nullptr, 0, nullptr);
    }
    video.extra.frameRate = 25;
    return settings;
}

std::vector<BYTE> Save(const QVRENDER_SETTINGS* settings) {
    ComPtr<IStream> stream;
    CreateStreamOnHGlobal(nullptr, TRUE, stream.Out());
    EXPECT_EQ(SaveRenderSettings(settings, stream.Get()), S_OK);
    ULONGLONG size = 0;
    stream->Seek(0, STREAM_SEEK_CUR, &size);
    std::vector<BYTE> saved(size);
    stream->Seek(0, STREAM_SEEK_SET, nullptr);
    stream->Read(saved.data(), static_cast<ULONG>(size), nullptr);
    return saved;
}

HRESULT Load(const std::vector<BYTE>& saved, QVRENDER_SETTINGS* settings) {
    ComPtr<IStream> stream;
    CreateStreamOnHGlobal(nullptr, TRUE, stream.Out());
    stream->Write(saved.data(), static_cast<ULONG>(saved.size()), nullptr);
    stream->Seek(0, STREAM_SEEK_SET, nullptr);
    return LoadRenderSettings(settings, stream.Get(), QVRENDER_SETTINGS_VERSION);
}

}  // namespace

TEST(RenderSettings, ComeBackWholeAfterACopyAndTheStore) {
    const UniqueRenderSettings settings = FullSettings(), copy = NewRenderSettings(), loaded = NewRenderSettings();
    ASSERT_EQ(CopyRenderSettings(copy.get(), settings.get()), S_OK);
    const std::vector<BYTE> saved = Save(copy.get());
    ASSERT_EQ(Load(saved, loaded.get()), S_OK);
    EXPECT_EQ(std::u16string(loaded->name), u"Broadcast \u00E9");
    EXPECT_EQ(std::memcmp(loaded->audio->codecFormat, settings->audio->codecFormat, sizeof(WAVEFORMATEX) + 12), 0);
    ASSERT_EQ(loaded->audio->ownSize, 300u);
    EXPECT_EQ(static_cast<BYTE*>(loaded->audio->own)[299], 0x11);
    EXPECT_EQ(loaded->video->format->biWidth, 720);
    EXPECT_EQ(loaded->video->extra.frameRate, 25);
    EXPECT_EQ(Save(loaded.get()), saved);

    settings->audio->ownSize = 100;
    ASSERT_EQ(CopyRenderSettings(copy.get(), settings.get()), S_OK);
    EXPECT_EQ(static_cast<BYTE*>(copy->audio->own)[99], 0x11);
    EXPECT_EQ(static_cast<BYTE*>(copy->audio->own)[100], 0) << "what was there isn't stored with the new settings";
}

TEST(RenderSettings, NoDamageOfTheStoredBytesIsBelieved) {
    const std::vector<BYTE> saved = Save(FullSettings().get());
    for (std::size_t length = 0; length < saved.size(); length += 7) {
        const UniqueRenderSettings loaded = NewRenderSettings();
        EXPECT_TRUE(FAILED(Load({saved.begin(), saved.begin() + static_cast<std::ptrdiff_t>(length)}, loaded.get())))
            << length;
    }
    // Any word may lie: what is accepted all the same must be safe to copy and save, and what a refused load leaves,
    // too.
    for (std::size_t at = SavedDescriptionOffset + MAX_PATH * 2; at + 4 <= saved.size(); ++at) {
        for (const DWORD value : {0xFFFFFFFFu, 0x7FFFFFF0u, 17u, 0u}) {
            std::vector<BYTE> damaged = saved;
            std::memcpy(&damaged[at], &value, sizeof value);
            const UniqueRenderSettings loaded = NewRenderSettings(), copy = NewRenderSettings();
            const HRESULT hr = Load(damaged, loaded.get());
            ASSERT_EQ(CopyRenderSettings(copy.get(), loaded.get()), S_OK);
            if (SUCCEEDED(hr)) Save(copy.get());
        }
    }
    // Whoever made sound like this would never come to an end.
    const UniqueRenderSettings endless = FullSettings(), loaded = NewRenderSettings();
    endless->audio->format.nSamplesPerSec = 0xF0000000;
    EXPECT_EQ(Load(Save(endless.get()), loaded.get()), QV_E_FORMAT);
}

TEST(RenderSettings, PlainFormatsHaveNoExtraBytes) {
    const UniqueRenderSettings settings = FullSettings(), loaded = NewRenderSettings();
    std::vector<BYTE> saved = Save(settings.get());
    constexpr std::size_t CodecFormat = SavedDescriptionOffset + MAX_PATH * 2 + 4 + sizeof(WAVEFORMATEX) + 4 + 4;
    saved[CodecFormat] = WAVE_FORMAT_PCM;
    ASSERT_EQ(Load(saved, loaded.get()), S_OK);
    EXPECT_EQ(loaded->audio->codecFormat->wFormatTag, WAVE_FORMAT_PCM);
    EXPECT_EQ(loaded->audio->codecFormat->cbSize, 0);
}
