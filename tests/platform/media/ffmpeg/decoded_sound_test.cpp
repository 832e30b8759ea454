#include "platform/media/ffmpeg/decoded_sound.h"

#include <gmock/gmock.h>

#include <cmath>
#include <limits>

namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;

/// A frame as decoders give it, with the samples of all channels side by side in `samples`.
template <typename Sample>
FramePtr FrameOf(AVSampleFormat format, int channels, const std::vector<Sample>& samples) {
    FramePtr frame = NewFrame();
    frame->format = format;
    frame->nb_samples = static_cast<int>(samples.size()) / channels;
    av_channel_layout_default(&frame->ch_layout, channels);
    CheckMedia(av_frame_get_buffer(frame.get(), 0));
    const bool isPlanar = av_sample_fmt_is_planar(format);
    for (std::size_t i = 0; i < samples.size(); ++i) {
        const std::size_t channel = i % channels, place = isPlanar ? i / channels : i;
        reinterpret_cast<Sample*>(frame->extended_data[isPlanar ? channel : 0])[place] = samples[i];
    }
    return frame;
}

/// All samples of a frame as numbers of so many bits.
std::vector<std::int64_t> Copied(const AVFrame& frame, const SampleForm& form, int first = 0) {
    const int count = frame.nb_samples - first;
    std::vector<BYTE> bytes(static_cast<std::size_t>(count) * form.Bytes());
    CopySamples(frame, first, count, form, bytes.data());
    std::vector<std::int64_t> numbers;
    for (std::size_t at = 0; at < bytes.size(); at += form.bits / 8) {
        std::uint32_t number = 0;
        for (int i = 0; i < form.bits / 8; ++i) number |= std::uint32_t{bytes[at + i]} << (32 - form.bits + 8 * i);
        const std::int64_t signedNumber = static_cast<std::int32_t>(number) >> (32 - form.bits);
        numbers.push_back(form.bits == 8 ? signedNumber & 0xFF : signedNumber);
    }
    return numbers;
}

TEST(DecodedSound, WholeNumbersStayTheSame) {
    std::vector<std::int16_t> all;
    for (int i = -32768; i < 32768; ++i) all.push_back(static_cast<std::int16_t>(i));
    for (const AVSampleFormat format : {AV_SAMPLE_FMT_S16, AV_SAMPLE_FMT_S16P}) {
        const FramePtr frame = FrameOf(format, 2, all);
        EXPECT_THAT(Copied(*frame, {2, 16}), ElementsAreArray(all));
        const std::vector<std::int64_t> wide = Copied(*frame, {2, 24});
        for (std::size_t i = 0; i < all.size(); ++i) ASSERT_EQ(wide[i], all[i] * 256);
    }
    const std::vector<std::int32_t> large{INT32_MIN, INT32_MIN + 1, -1, 0, 1, 0x12345678, INT32_MAX - 1, INT32_MAX};
    EXPECT_THAT(Copied(*FrameOf(AV_SAMPLE_FMT_S32P, 1, large), {1, 32}), ElementsAreArray(large));
    const std::vector<std::uint8_t> small{0, 1, 127, 128, 129, 255};
    EXPECT_THAT(Copied(*FrameOf(AV_SAMPLE_FMT_U8, 1, small), {1, 8}), ElementsAreArray(small));
    EXPECT_THAT(Copied(*FrameOf(AV_SAMPLE_FMT_U8, 1, small), {1, 16}),
                ElementsAre(-32768, -32512, -256, 0, 256, 32512));
}

TEST(DecodedSound, OthersBecomeTheNearest) {
    const std::vector<std::int32_t> large{0x7FFF, 0x8001, -0x7FFF, -0x8001, INT32_MAX};
    EXPECT_THAT(Copied(*FrameOf(AV_SAMPLE_FMT_S32, 1, large), {1, 16}), ElementsAre(0, 1, 0, -1, 32767));
    const std::vector<float> floats{0, 0.25f, 1, 7, -1, -7, 0.7f / 32768, NAN, INFINITY};
    EXPECT_THAT(Copied(*FrameOf(AV_SAMPLE_FMT_FLTP, 1, floats), {1, 16}),
                ElementsAre(0, 8192, 32767, 32767, -32768, -32768, 1, 0, 32767));
    const std::vector<double> doubles{0.5, 1, -1};
    EXPECT_THAT(Copied(*FrameOf(AV_SAMPLE_FMT_DBL, 1, doubles), {1, 32}), ElementsAre(1 << 30, INT32_MAX, INT32_MIN));
}

TEST(DecodedSound, ChannelsAreMixedWhereTheirNumberDiffers) {
    const FramePtr stereo = FrameOf<std::int16_t>(AV_SAMPLE_FMT_S16P, 2, {1000, 3000, -500, 500, 32767, 32767});
    EXPECT_THAT(Copied(*stereo, {1, 16}), ElementsAre(2000, 0, 32767));
    EXPECT_THAT(Copied(*stereo, {1, 16}, 2), ElementsAre(32767));
    const FramePtr mono = FrameOf<std::int16_t>(AV_SAMPLE_FMT_S16, 1, {1000, -32768});
    EXPECT_THAT(Copied(*mono, {2, 16}), ElementsAre(1000, 1000, -32768, -32768));
    // The loudest six channels just fit, and each side keeps its own.
    const std::vector<std::int16_t> left{32767, 0, 32767, 0, 32767, 0}, none(6);
    const std::vector<std::int64_t> mixed = Copied(*FrameOf(AV_SAMPLE_FMT_S16P, 6, left), {2, 16});
    EXPECT_NEAR(static_cast<double>(mixed[0]), 32767, 1);
    EXPECT_NEAR(static_cast<double>(mixed[1]), 32767 * M_SQRT1_2 / (1 + 2 * M_SQRT1_2), 1);
    // Damaged frames have speakers that can't be mixed.
    const FramePtr strange = FrameOf<std::int16_t>(AV_SAMPLE_FMT_S16, 3, {1, 2, 3, 4, 5, 6});
    av_channel_layout_from_mask(&strange->ch_layout, AV_CH_FRONT_LEFT | AV_CH_LOW_FREQUENCY | AV_CH_BACK_CENTER);
    EXPECT_THAT(Copied(*strange, {2, 16}), ElementsAre(1, 2, 4, 5));
    EXPECT_THROW(CopySamples(*mono, 1, 2, {1, 16}, nullptr), MediaFailure);
}

/// In mono, a sound on the left and in the centre has half of its loudness: odd samples lie between two others, and the
/// last bit of the sum decides.
TEST(DecodedSound, IsMixedInTheSameWayOnEveryProcessor) {
    const AVChannelLayout six = AV_CHANNEL_LAYOUT_5POINT1_BACK, mono = AV_CHANNEL_LAYOUT_MONO;
    std::vector<double> weights(64 * 64);  // the library scales all of them
    CheckMedia(swr_build_matrix2(&six, &mono, M_SQRT1_2, M_SQRT1_2, 0, 1, 1, weights.data(), 64,
                                 AV_MATRIX_ENCODING_NONE, nullptr));
    std::vector<std::int16_t> samples;
    std::vector<std::int64_t> expected;
    for (std::int16_t sample = 1; sample < 2000; sample += 2) {
        samples.insert(samples.end(), {sample, 0, sample, 0, 0, 0});
        const double value = sample / 32768.0, left = value * weights[0], centre = value * weights[2];
        expected.push_back(std::lrint((left + centre) * 32768));
    }
    EXPECT_EQ(Copied(*FrameOf(AV_SAMPLE_FMT_S16P, 6, samples), {1, 16}), expected);
}

}  // namespace
