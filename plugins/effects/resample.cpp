/*
 * Changes the sample rate by weighing up source frames around the place of each output frame.
 * Start lays down silence as history and calls Change, which derives the step between output
 * frames, the weights and the low-pass filter. Process filters a block, appends it to the
 * histories, replaces it with the output frames that can already be made and drops history no
 * longer needed. Drain pushes silence through the same path to release the last frames. The
 * position carries over from block to block, so blocks may have any length.
 */
#include "plugins/effects/resample.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

#include "kernel/audio/sample_types.h"
#include "kernel/audio/weigh_up.h"

namespace {

constexpr LONG TapsOfAccuracy[] = {2, 9, 25, 77};
constexpr LONG MostTaps = 77;
constexpr LONG TableSize = 4000;

// Beyond this many different places between two source frames their weights are worked out one by one.
constexpr LONGLONG MostPhases = 1024;

// The padding of the weights needs samples, too, behind the last frame.
constexpr LONG Padding = WeighLanes;

// Accuracy must already be within 1 to 4, as Limit leaves it.
LONG TapsOf(const ResampleParams& params) { return TapsOfAccuracy[params.accuracy - 1]; }

// Samples a windowed sinc from distance 0 to half + 1 source frames in TableSize steps. Entry 1000
// for half = 4 stands for a distance of 1.25 frames. The entries past the end let FillWeights read
// index + 1 even when rounding lands on the edge.
std::vector<double> MakeTable(LONG half) {
    constexpr double Pi = std::numbers::pi;
    std::vector<double> table(TableSize + 3);
    // Set by hand, since the formula would divide zero by zero here.
    table[0] = 1;
    for (LONG i = 1; i < TableSize; ++i) {
        const double angle = Pi * i * (half + 1) / TableSize;
        // Runs from pi to two pi, the falling half of the window: 1 at the centre and almost 0 at
        // the edge.
        const double x = angle / (half + 1) + Pi;
        const double window = 0.35875 - 0.48829 * std::cos(x) + 0.14128 * std::cos(2 * x) - 0.01168 * std::cos(3 * x);
        table[i] = window * std::sin(angle) / angle;
    }
    table[TableSize] = table[TableSize - 1];
    return table;
}

}  // namespace

void ResampleParams::Limit() {
    rate = std::clamp(rate, 2000, 192000);
    accuracy = std::clamp(accuracy, 1, 4);
    antiAlias = std::clamp(antiAlias, 0, 1);
}

WAVEFORMATEX ResampleCore::OutputFormat(const WAVEFORMATEX& input, const Params& params) {
    return FormatOfSampleType(QvAudio_GetSampleType(&input), input.nChannels, static_cast<DWORD>(params.rate));
}

LONG ResampleCore::OutputBytes(LONG inputBytes, const WAVEFORMATEX&, const Params&) { return inputBytes * 4; }

void ResampleCore::Start(const WAVEFORMATEX& format, const Params& params) {
    format_ = format;
    part_ = 0;
    // Silence before the first frame, for any accuracy.
    frame_ = MostTaps / 2;
    // Both channels start equally long, with the padding behind the place where Keep inserts.
    for (auto& history : histories_) history.assign(frame_ + Padding, 0.0);
    std::fill(std::begin(filters_), std::end(filters_), tQVIIRFILTER{});
    Change(params);
}

void ResampleCore::Change(const Params& params) {
    params_ = params;
    // From 44100 to 48000 the common divisor is 300, so a source frame has 160 parts and each
    // output frame lies 147 parts after the last. The source rate and the new rate must not be 0.
    const LONGLONG from = format_.nSamplesPerSec, to = params.rate, shared = std::gcd(from, to);
    // Converts the position to the new parts before unit_ is replaced; afterwards the old scale
    // would be lost. It stays below the new unit_, as PrepareWeights' rows require.
    part_ = part_ * (to / shared) / unit_;
    unit_ = to / shared;
    step_ = from / shared;
    PrepareWeights();
    PrepareFilter();
}

void ResampleCore::PrepareWeights() {
    const LONG taps = TapsOf(params_), padded = PaddedTaps(taps);
    table_ = MakeTable(taps / 2);
    phaseWeights_.clear();
    // An empty phaseWeights_ tells MakeFrames to compute weights for each frame. 44100 to 48000
    // needs 160 rows, but 44100 to 44101 would need 44101.
    if (unit_ > MostPhases) return;
    phaseWeights_.resize(unit_ * padded);
    for (LONGLONG part = 0; part < unit_; ++part)
        FillWeights(&phaseWeights_[part * padded], static_cast<double>(part) / static_cast<double>(unit_));
}

void ResampleCore::PrepareFilter() {
    isFiltered_ = params_.antiAlias && step_ > unit_;
    if (!isFiltered_) return;
    // As a share of the source rate, 95 percent of half the output rate. From 44100 to 22050 unit_
    // is 1 and step_ 2, giving 0.2375, or about 10474 Hz.
    const double corner = 0.95 * 0.5 * static_cast<double>(unit_) / static_cast<double>(step_);
    const tQVIIRPARAM design{QVIIR_LOWPASS, QVIIR_CHEBYSHEV, 6, corner, 0.5, QVIIR_NOTCHLEVEL};
    for (tQVIIRFILTER& filter : filters_) QvIIR_Design(&design, &filter);
}

/// The oldest frame comes first.
void ResampleCore::FillWeights(double* weights, double fraction) const {
    const LONG taps = TapsOf(params_), half = taps / 2;
    // The places beyond the taps stay 0, so the extra samples that WeighUp takes in add nothing.
    std::fill_n(weights, PaddedTaps(taps), 0.0);
    if (taps == 2) {
        weights[0] = 1 - fraction;
        weights[1] = fraction;
        return;
    }
    for (LONG tap = 0; tap < taps; ++tap) {
        // Distance from the output place to this source frame, in table steps; the next lines
        // interpolate between two entries.
        const double place = std::abs(tap - half - fraction) * TableSize / (half + 1);
        const auto index = static_cast<std::size_t>(place);
        weights[tap] = table_[index] + (table_[index + 1] - table_[index]) * (place - static_cast<double>(index));
    }
}

void ResampleCore::Process(std::vector<double>& sound) {
    if (params_.rateOnly) return;
    if (isFiltered_)
        QvIIR_ProcessDouble(sound.data(), sound.data(), static_cast<LONG>(sound.size() / format_.nChannels),
                            format_.nChannels, filters_);
    // Has to come before MakeFrames, which overwrites the same vector with its output.
    Keep(sound);
    // Turns the accuracy into a compile-time number of taps, so that WeighUp has a fixed length.
    switch (params_.accuracy) {
        case 1:
            MakeFrames<TapsOfAccuracy[0]>(sound);
            break;
        case 2:
            MakeFrames<TapsOfAccuracy[1]>(sound);
            break;
        case 3:
            MakeFrames<TapsOfAccuracy[2]>(sound);
            break;
        default:
            MakeFrames<TapsOfAccuracy[3]>(sound);
    }
    ForgetOldFrames();
}

void ResampleCore::Drain(std::vector<double>& sound) {
    // An output frame waits for half its taps to arrive after it, so that many silent frames
    // suffice: 1 at accuracy 1, 38 at accuracy 4.
    sound.assign(params_.rateOnly ? 0 : TapsOf(params_) / 2 * format_.nChannels, 0.0);
    Process(sound);
}

void ResampleCore::Keep(const std::vector<double>& sound) {
    const std::size_t frames = sound.size() / format_.nChannels;
    for (WORD channel = 0; channel < format_.nChannels; ++channel) {
        std::vector<double>& history = histories_[channel];
        // Inserting before the padding keeps zeros behind the newest frame.
        auto place = history.insert(history.end() - Padding, frames, 0.0);
        for (std::size_t i = channel; i < sound.size(); i += format_.nChannels) *place++ = sound[i];
    }
}

LONGLONG ResampleCore::FramesKept() const { return static_cast<LONGLONG>(histories_[0].size()) - Padding; }

template <LONG Taps>
void ResampleCore::MakeFrames(std::vector<double>& sound) {
    constexpr LONG Half = Taps / 2, Padded = PaddedTaps(Taps);
    // Parts within reach: an output frame needs the Half source frames after its own. With 1000
    // new frames after Start, 44100 to 48000 at accuracy 1, this is (1038 - 1 - 38) * 160 =
    // 159840, and rounding up over 147 gives 1088 frames.
    const LONGLONG left = std::max<LONGLONG>(FramesKept() - Half - frame_, 0) * unit_ - part_;
    const LONGLONG frames = left > 0 ? (left + step_ - 1) / step_ : 0;
    sound.resize(frames * format_.nChannels);
    double* out = sound.data();
    double ownWeights[Padded];
    for (LONGLONG i = 0; i < frames; ++i) {
        const double* weights = ownWeights;
        if (phaseWeights_.empty())
            FillWeights(ownWeights, static_cast<double>(part_) / static_cast<double>(unit_));
        else
            weights = &phaseWeights_[part_ * Padded];
        for (WORD channel = 0; channel < format_.nChannels; ++channel)
            *out++ = WeighUp<Padded>(weights, &histories_[channel][frame_ + Half + 1 - Taps]);
        part_ += step_;
        // Whole frames move on and the remainder stays in part_, in integers, so no rounding error
        // builds up.
        frame_ += part_ / unit_;
        part_ %= unit_;
    }
}

/// But for those that the next output frames still need, at any accuracy.
void ResampleCore::ForgetOldFrames() {
    // A large step can carry frame_ past the frames kept; the limit stops the erase at the
    // padding, and frame_ then points to frames still to come.
    const LONGLONG unneeded = std::min(frame_ - MostTaps / 2, FramesKept());
    for (WORD channel = 0; channel < format_.nChannels; ++channel)
        histories_[channel].erase(histories_[channel].begin(), histories_[channel].begin() + unneeded);
    frame_ -= unneeded;
}
