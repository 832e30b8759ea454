#include "platform/media/ffmpeg/decoded_sound.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <limits>
#include <vector>

#include "platform/base/vector_clones.h"

namespace {

// In between, samples are values from -1 to 1: a double holds those of all forms exactly.

/// For how much of each channel of the source each channel of the result takes, row by row.
std::vector<double> WeightsFor(const AVChannelLayout& source, int channels) {
    const int given = source.nb_channels;
    std::vector<double> weights(static_cast<std::size_t>(given) * channels);
    if (given == channels) {
        for (int i = 0; i < given; ++i) weights[static_cast<std::size_t>(i) * given + i] = 1;
    } else if (given == 1) {
        std::fill(weights.begin(), weights.end(), 1);
    } else {
        // The library scales as many rows and columns as it could ever have.
        constexpr int most = 64;
        if (given > most || channels > most) throw MediaFailure{AVERROR(EINVAL)};
        std::vector<double> whole(most * most);
        const AVChannelLayout from = source.order == AV_CHANNEL_ORDER_NATIVE ? source : UsualChannels(given),
                              to = UsualChannels(channels);
        // Damaged frames have speakers that nobody places so. The rest of the film mustn't be lost for one of them.
        const bool isKnown = swr_build_matrix2(&from, &to, M_SQRT1_2, M_SQRT1_2, 0, 1, 1, whole.data(), most,
                                               AV_MATRIX_ENCODING_NONE, nullptr) >= 0;
        for (int row = 0; row < channels; ++row) {
            const auto taken = weights.begin() + std::ptrdiff_t{row} * given;
            if (isKnown)
                std::copy_n(whole.begin() + row * most, given, taken);
            else if (row < given)
                taken[row] = 1;
        }
    }
    return weights;
}

template <typename Sample>
double ValueOf(Sample sample) {
    if constexpr (std::is_floating_point_v<Sample>) return sample;
    if constexpr (std::is_unsigned_v<Sample>) return (sample - 128) / 128.0;
    return sample / (std::numeric_limits<Sample>::max() + 1.0);
}

/// So many are converted at once, without memory of their own: decoders on other threads want some, too.
constexpr int ChunkSamples = 512;
using Values = std::array<double, ChunkSamples>;

template <typename Sample>
QV_VECTOR_CLONES void AddSamples(const Sample* from, int stride, double weight, Values& values, int count) {
    for (int i = 0; i < count; ++i) values[i] += ValueOf(from[std::ptrdiff_t{i} * stride]) * weight;
}

template <typename Sample>
void AddChannel(const AVFrame& frame, int channel, int first, double weight, Values& values, int count) {
    const bool isPlanar = av_sample_fmt_is_planar(static_cast<AVSampleFormat>(frame.format));
    const int stride = isPlanar ? 1 : frame.ch_layout.nb_channels;
    const auto* const from = reinterpret_cast<const Sample*>(frame.extended_data[isPlanar ? channel : 0]) +
                             std::ptrdiff_t{first} * stride + (isPlanar ? 0 : channel);
    AddSamples(from, stride, weight, values, count);
}

void AddChannel(const AVFrame& frame, int channel, int first, double weight, Values& values, int count) {
    switch (av_get_packed_sample_fmt(static_cast<AVSampleFormat>(frame.format))) {
        case AV_SAMPLE_FMT_U8:
            return AddChannel<std::uint8_t>(frame, channel, first, weight, values, count);
        case AV_SAMPLE_FMT_S16:
            return AddChannel<std::int16_t>(frame, channel, first, weight, values, count);
        case AV_SAMPLE_FMT_S32:
            return AddChannel<std::int32_t>(frame, channel, first, weight, values, count);
        case AV_SAMPLE_FMT_FLT:
            return AddChannel<float>(frame, channel, first, weight, values, count);
        case AV_SAMPLE_FMT_DBL:
            return AddChannel<double>(frame, channel, first, weight, values, count);
        default:
            throw MediaFailure{AVERROR_PATCHWELCOME};
    }
}

/// As std::lrint does, but without a call for each sample: beyond 52 bits, a double has no room for fractions.
double Rounded(double value) {
    constexpr double Units = 0x1.8p52;
    return value + Units - Units;
}

using Samples = std::array<std::int32_t, ChunkSamples>;

/// The nearest whole numbers of so many bits.
QV_VECTOR_CLONES void Round(const Values& values, int count, int bits, Samples& samples) {
    const double scale = static_cast<double>(std::int64_t{1} << (bits - 1));
    for (int i = 0; i < count; ++i) {
        // Damaged sound can have values that are no numbers.
        const double scaled = std::isnan(values[i]) ? 0 : std::clamp(values[i] * scale, -scale, scale - 1);
        samples[i] = static_cast<std::int32_t>(Rounded(scaled));
    }
}

template <int Bits>
void Put(const Samples& samples, int count, BYTE* out, int stride) {
    for (int i = 0; i < count; ++i) {
        const std::int32_t sample = samples[i] + (Bits == 8 ? 128 : 0);
        std::memcpy(out + std::ptrdiff_t{i} * stride, &sample, Bits / 8);
    }
}

/// Nearly all sound is wanted like this.
QV_VECTOR_CLONES void PutStereo16(const Samples& left, const Samples& right, int count, BYTE* out) {
    for (int i = 0; i < count; ++i) {
        const std::uint32_t both = static_cast<std::uint16_t>(left[i]) | static_cast<std::uint32_t>(right[i]) << 16;
        std::memcpy(out + std::ptrdiff_t{i} * 4, &both, 4);
    }
}

}  // namespace

void CopySamples(const AVFrame& frame, int first, int count, const SampleForm& form, void* samples) {
    const int given = frame.ch_layout.nb_channels;
    if (given <= 0 || first < 0 || count < 0 || count > frame.nb_samples - first) throw MediaFailure{AVERROR(EINVAL)};
    const auto put = form.bits == 8    ? Put<8>
                     : form.bits == 16 ? Put<16>
                     : form.bits == 24 ? Put<24>
                     : form.bits == 32 ? Put<32>
                                       : throw MediaFailure{AVERROR(EINVAL)};
    const std::vector<double> weights = WeightsFor(frame.ch_layout, form.channels);
    const auto convert = [&](int from, int part, int to, Samples& converted) {
        Values values{};
        for (int channel = 0; channel < given; ++channel)
            if (const double weight = weights[static_cast<std::size_t>(to) * given + channel]; weight != 0)
                AddChannel(frame, channel, from, weight, values, part);
        Round(values, part, form.bits, converted);
    };
    for (int done = 0; done < count; done += ChunkSamples) {
        const int part = std::min(ChunkSamples, count - done);
        BYTE* const out = static_cast<BYTE*>(samples) + std::ptrdiff_t{done} * form.Bytes();
        Samples converted, right;
        if (form.channels == 2 && form.bits == 16) {
            convert(first + done, part, 0, converted);
            convert(first + done, part, 1, right);
            PutStereo16(converted, right, part, out);
            continue;
        }
        for (int to = 0; to < form.channels; ++to) {
            convert(first + done, part, to, converted);
            put(converted, part, out + to * form.bits / 8, form.Bytes());
        }
    }
}
