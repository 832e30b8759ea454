#include "platform/media/ffmpeg/decoded_sound.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <vector>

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

template <typename Sample>
void AddChannel(const AVFrame& frame, int channel, int first, double weight, std::vector<double>& values) {
    const bool isPlanar = av_sample_fmt_is_planar(static_cast<AVSampleFormat>(frame.format));
    const int stride = isPlanar ? 1 : frame.ch_layout.nb_channels;
    const auto* from = reinterpret_cast<const Sample*>(frame.extended_data[isPlanar ? channel : 0]) +
                       std::ptrdiff_t{first} * stride + (isPlanar ? 0 : channel);
    for (double& value : values) {
        value += ValueOf(*from) * weight;
        from += stride;
    }
}

void AddChannel(const AVFrame& frame, int channel, int first, double weight, std::vector<double>& values) {
    switch (av_get_packed_sample_fmt(static_cast<AVSampleFormat>(frame.format))) {
        case AV_SAMPLE_FMT_U8:
            return AddChannel<std::uint8_t>(frame, channel, first, weight, values);
        case AV_SAMPLE_FMT_S16:
            return AddChannel<std::int16_t>(frame, channel, first, weight, values);
        case AV_SAMPLE_FMT_S32:
            return AddChannel<std::int32_t>(frame, channel, first, weight, values);
        case AV_SAMPLE_FMT_FLT:
            return AddChannel<float>(frame, channel, first, weight, values);
        case AV_SAMPLE_FMT_DBL:
            return AddChannel<double>(frame, channel, first, weight, values);
        default:
            throw MediaFailure{AVERROR_PATCHWELCOME};
    }
}

template <int Bits>
void PutChannel(const std::vector<double>& values, BYTE* out, int stride) {
    constexpr double scale = std::int64_t{1} << (Bits - 1);
    for (const double value : values) {
        // Damaged sound can have values that are no numbers.
        const double scaled = std::isnan(value) ? 0 : std::clamp(value * scale, -scale, scale - 1);
        const auto sample = static_cast<std::int32_t>(std::lrint(scaled)) + (Bits == 8 ? 128 : 0);
        std::memcpy(out, &sample, Bits / 8);
        out += stride;
    }
}

}  // namespace

void CopySamples(const AVFrame& frame, int first, int count, const SampleForm& form, void* samples) {
    const int given = frame.ch_layout.nb_channels;
    if (given <= 0 || first < 0 || count < 0 || count > frame.nb_samples - first) throw MediaFailure{AVERROR(EINVAL)};
    const std::vector<double> weights = WeightsFor(frame.ch_layout, form.channels);
    std::vector<double> values;
    for (int to = 0; to < form.channels; ++to) {
        values.assign(static_cast<std::size_t>(count), 0);
        for (int from = 0; from < given; ++from)
            if (const double weight = weights[static_cast<std::size_t>(to) * given + from]; weight != 0)
                AddChannel(frame, from, first, weight, values);
        BYTE* const out = static_cast<BYTE*>(samples) + to * form.bits / 8;
        switch (form.bits) {
            case 8:
                PutChannel<8>(values, out, form.Bytes());
                break;
            case 16:
                PutChannel<16>(values, out, form.Bytes());
                break;
            case 24:
                PutChannel<24>(values, out, form.Bytes());
                break;
            case 32:
                PutChannel<32>(values, out, form.Bytes());
                break;
            default:
                throw MediaFailure{AVERROR(EINVAL)};
        }
    }
}
