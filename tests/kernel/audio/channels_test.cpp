#include "kernel/audio/channels.h"

#include <gtest/gtest.h>

#include <vector>

#include "kernel/audio/sample_types.h"

namespace {

WAVEFORMATEX Format(QVSAMPLETYPE type, WORD channels) { return FormatOfSampleType(type, channels, 44100); }

}  // namespace

TEST(SampleTypes, ComeFromTagAndDepth) {
    struct Case {
        WORD tag, bits;
        QVSAMPLETYPE type;
    };
    constexpr Case Cases[] = {
        {WAVE_FORMAT_PCM, 24, QVSAMPLE_PCM24},
        {WAVE_FORMAT_PCM, 20, QVSAMPLE_NONE},
        {WAVE_FORMAT_IEEE_FLOAT, 64, QVSAMPLE_FLOAT64},
        {QVWAVE_FORMAT_UNPACKED, 24, QVSAMPLE_UNPACKED24},
        {QVWAVE_FORMAT_SIGNED, 8, QVSAMPLE_SIGNED8},
        {QVWAVE_FORMAT_SIGNED, 16, QVSAMPLE_PCM16},
        {QVWAVE_FORMAT_BIGENDIAN, 8, QVSAMPLE_PCM8},
        {QVWAVE_FORMAT_BIGENDIAN, 32, QVSAMPLE_BIGENDIAN32},
        {0x55, 16, QVSAMPLE_NONE},
    };
    for (const Case& c : Cases) {
        const WAVEFORMATEX format{c.tag, 2, 44100, 0, 0, c.bits, 0};
        EXPECT_EQ(QvAudio_GetSampleType(&format), c.type) << c.tag << ", " << c.bits << " bits";
    }

    WAVEFORMATEXTENSIBLE extensible{{WAVE_FORMAT_EXTENSIBLE, 2, 44100, 0, 8, 32, 22}, 24, 3, KSDATAFORMAT_SUBTYPE_PCM};
    EXPECT_EQ(QvAudio_GetSampleType(&extensible.Format), QVSAMPLE_PCM32);
    extensible.wValidBitsPerSample = 20;
    EXPECT_EQ(QvAudio_GetSampleType(&extensible.Format), QVSAMPLE_NONE);
    extensible.wValidBitsPerSample = 24;
    extensible.Format.cbSize = 0;  // cut to its first 18 bytes
    EXPECT_EQ(QvAudio_GetSampleType(&extensible.Format), QVSAMPLE_NONE);
}

TEST(SampleTypes, BadPcmRecordsAreRepaired) {
    WAVEFORMATEX format{WAVE_FORMAT_PCM, 2, 44100, 0, 5, 20, 0};
    EXPECT_EQ(QvAudio_FixBadWfx(&format), 1);
    EXPECT_EQ(format.wBitsPerSample, 24);
    EXPECT_EQ(format.nBlockAlign, 6);
    EXPECT_EQ(QvAudio_FixBadWfx(&format), 0);
}

TEST(Silence, IsTheMiddleOfTheRange) {
    const WAVEFORMATEX bytes = Format(QVSAMPLE_PCM8, 2), words = Format(QVSAMPLE_PCM16, 2);
    std::vector<BYTE> buffer(8, 1);
    EXPECT_EQ(QvAudio_FillSilence(&bytes, buffer.data(), 2), S_OK);
    EXPECT_EQ(buffer, (std::vector<BYTE>{128, 128, 128, 128, 1, 1, 1, 1}));
    EXPECT_EQ(QvAudio_FillSilenceChannel(&words, buffer.data(), 1, 2), S_OK);
    EXPECT_EQ(buffer, (std::vector<BYTE>{128, 128, 0, 0, 1, 1, 0, 0}));
    EXPECT_EQ(QvAudio_FillSilenceChannel(&words, buffer.data(), 2, 2), E_FAIL);
    const WAVEFORMATEX compressed{0x55, 2, 44100, 0, 1, 0, 0};
    EXPECT_EQ(QvAudio_FillSilence(&compressed, buffer.data(), 2), E_FAIL);
}

TEST(Channels, ManyBecomeOne) {
    struct Case {
        SHORT left, right, sum, average;
    };
    for (const Case& c :
         {Case{30000, 10000, 32767, 20000}, Case{-3, 0, -3, -1}, Case{-30000, -10000, -32768, -20000}}) {
        const WAVEFORMATEX stereo = Format(QVSAMPLE_PCM16, 2);
        SHORT frame[] = {c.left, c.right}, result = 0;
        EXPECT_EQ(QvAudio_ChannelChangeAvg(&result, 1, frame, &stereo, 1), S_OK);
        EXPECT_EQ(result, c.average);
        EXPECT_EQ(QvAudio_ChannelChange(frame, 1, frame, &stereo, 1), S_OK);
        EXPECT_EQ(frame[0], c.sum);
    }
    const WAVEFORMATEX bytes = Format(QVSAMPLE_PCM8, 2), unpacked = Format(QVSAMPLE_UNPACKED24, 6);
    BYTE frame[] = {127, 128};
    EXPECT_EQ(QvAudio_ChannelChangeAvg(frame, 1, frame, &bytes, 1), S_OK);
    EXPECT_EQ(frame[0], 127);
    LONG surround[6]{};
    EXPECT_EQ(QvAudio_ChannelChange(surround, 1, surround, &unpacked, 1), E_FAIL);
    EXPECT_EQ(QvAudio_ChannelChange(surround, 2, surround, &unpacked, 1), E_FAIL);
}

TEST(Channels, OneBecomesManyInPlace) {
    for (QVSAMPLETYPE type : {QVSAMPLE_PCM8, QVSAMPLE_PCM24, QVSAMPLE_FLOAT64}) {
        const WAVEFORMATEX mono = Format(type, 1);
        const int width = mono.nBlockAlign, frames = 5;
        std::vector<BYTE> samples(frames * 6 * width), expected;
        for (int i = 0; i < frames * width; ++i) samples[i] = static_cast<BYTE>(i * 37);
        for (int i = 0; i < frames; ++i)
            for (int c = 0; c < 6; ++c)
                expected.insert(expected.end(), &samples[i * width], &samples[i * width] + width);
        EXPECT_EQ(QvAudio_ChannelChange(samples.data(), 6, samples.data(), &mono, frames), S_OK);
        EXPECT_EQ(samples, expected);
    }
}

TEST(Channels, OneIsTakenOutOrSpreadOverAll) {
    const WAVEFORMATEX format = Format(QVSAMPLE_PCM16, 3);
    const SHORT source[] = {1, 2, -7, 4, 5, 6};
    SHORT third[2]{}, mono[6]{};
    EXPECT_EQ(QvAudio_ExtractChannel(third, 2, source, &format, 2), S_OK);
    EXPECT_EQ(std::vector(third, third + 2), (std::vector<SHORT>{-7, 6}));
    EXPECT_EQ(QvAudio_ExtractChannel(third, 3, source, &format, 2), E_FAIL);
    EXPECT_EQ(QvAudio_MonoChannel(mono, source, &format, 2), S_OK);
    EXPECT_EQ(std::vector(mono, mono + 6), (std::vector<SHORT>{-1, -1, -1, 5, 5, 5}));
}
