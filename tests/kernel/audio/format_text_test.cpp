#include "kernel/audio/format_text.h"

#include <gtest/gtest.h>

#include <string>

#include "kernel/audio/sample_types.h"

namespace {

std::string Describe(const WAVEFORMATEX& format, HRESULT expected = S_OK) {
    char text[100];
    EXPECT_EQ(QvAudio_GetAttribsText(&format, text, sizeof text), expected);
    return text;
}

}  // namespace

TEST(FormatText, DescribesPlainAndCodedSound) {
    EXPECT_EQ(Describe(FormatOfSampleType(QVSAMPLE_PCM16, 2, 44100)), "44,100 Hz, 16-bit, Stereo");
    EXPECT_EQ(Describe(FormatOfSampleType(QVSAMPLE_PCM8, 1, 22050)), "22,050 Hz, 8-bit, Mono");
    EXPECT_EQ(Describe(FormatOfSampleType(QVSAMPLE_PCM8, 6, 22050)), "22,050 Hz, 8-bit, 6 Channels");
    EXPECT_EQ(Describe(FormatOfSampleType(QVSAMPLE_FLOAT32, 2, 48000)), "48,000 Hz, 32-bit (IEEE Float), Stereo");
    EXPECT_EQ(Describe({0x55, 2, 44100, 16000, 1, 0, 12}), "128 kbps, 44,100 Hz, Stereo");
    EXPECT_EQ(Describe({0x7777, 2, 44100, 16000, 1, 0, 0}, E_FAIL), "Unknown");
    WAVEFORMATEX crooked = FormatOfSampleType(QVSAMPLE_PCM16, 2, 44100);
    crooked.nBlockAlign = 3;
    EXPECT_EQ(Describe(crooked, E_FAIL), "Unknown");
}

TEST(FormatText, NamesTagsWithinTheBuffer) {
    char text[8];
    EXPECT_EQ(QvAudio_GetTagText(QVWAVE_FORMAT_BIGENDIAN, text, sizeof text), S_OK);
    EXPECT_STREQ(text, "PCM (bi");
    EXPECT_EQ(QvAudio_GetTagText(0x55, nullptr, 0), S_OK);
    EXPECT_EQ(QvAudio_GetTagText(0x7777, text, sizeof text), E_FAIL);
    EXPECT_STREQ(text, "Unknown");
}
