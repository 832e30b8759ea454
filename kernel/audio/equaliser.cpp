#include "kernel/audio/equaliser.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <memory>
#include <new>
#include <numbers>
#include <vector>

namespace {

constexpr LONG FadeFrames = 32;
constexpr double Pi = std::numbers::pi;

/// One band of one channel: a first- or second-order section that is added to the sound.
struct Section {
    bool isActive = false;
    LONG kind = QVEQ_LOWSHELF;
    double feedback[2]{};
    double gain = 0;
    double state[2]{};
};

void DesignShelf(Section& section, double frequency, double level, LONG kind) {
    const double slope = std::tan(Pi * frequency);
    section.feedback[0] = (1 - slope) / (1 + slope);
    section.feedback[1] = 0;
    const double reference = (kind == QVEQ_LOWSHELF ? 1 - section.feedback[0] : 1 + section.feedback[0]) / 2;
    section.gain = level * reference;
}

// A first-order band-pass around the frequency.
void DesignPeak(Section& section, double frequency, double width, double level) {
    using Complex = std::complex<double>;
    const double ratio = std::sqrt(std::exp2(width));
    const double low = frequency / ratio, high = std::min(frequency * ratio, 0.49);
    const double lowEdge = 2 * std::tan(Pi * low), highEdge = 2 * std::tan(Pi * high);
    const double half = -0.5 * (highEdge - lowEdge);
    const Complex offset = std::sqrt(Complex(1 - lowEdge * highEdge / (half * half)));
    const Complex first = half * (1.0 + offset), second = half * (1.0 - offset);
    const Complex firstPole = (2.0 + first) / (2.0 - first), secondPole = (2.0 + second) / (2.0 - second);
    const Complex sum = firstPole + secondPole, product = firstPole * secondPole;
    section.feedback[0] = sum.real();
    section.feedback[1] = -product.real();

    const Complex z = std::polar(1.0, Pi * (low + high));
    const double response = std::abs((z * z - 1.0) / (z * z - sum * z + product));
    section.gain = level * (response == 0 ? 1 : 1 / response);
}

// A band that does nothing keeps what its section held.
void Design(Section& section, const tQVEQBAND& band, double sampleRate) {
    section.isActive = band.enabled && band.level != 0;
    if (!section.isActive) return;
    section.kind = band.kind;
    const double level = band.level > -100 ? std::pow(10.0, band.level / 20) - 1 : -1;
    if (band.kind == QVEQ_PEAK)
        DesignPeak(section, band.freq / sampleRate, band.width, level);
    else
        DesignShelf(section, band.freq / sampleRate, level, band.kind);
}

void Clamp(tQVEQBAND& band, LONG sampleRate) {
    band.freq = std::clamp(band.freq, 1.0, std::max(1.0, sampleRate / 2 - 1.0));
    band.width = std::clamp(band.width, static_cast<double>(0.1f), 5.0);
    band.level = std::clamp(band.level, -100.0, 25.0);
    band.kind = std::clamp(band.kind, QVEQ_LOWSHELF, QVEQ_HIGHSHELF);
}

/// One channel through one band, in place.
template <typename Sample>
void RunSection(Section& section, Sample* samples, std::size_t frames, LONG channels) {
    constexpr double Silence = 0x1p-32;
    double newer = std::abs(section.state[0]) < Silence ? 0 : section.state[0];
    double older = std::abs(section.state[1]) < Silence ? 0 : section.state[1];
    for (std::size_t i = 0; i < frames; ++i, samples += channels) {
        const double input = *samples;
        const double current = section.gain * input + section.feedback[1] * older + section.feedback[0] * newer;
        const double delayed = section.kind == QVEQ_LOWSHELF ? newer : section.kind == QVEQ_PEAK ? -older : -newer;
        *samples = static_cast<Sample>(input + current + delayed);
        older = newer;  // also for a shelf: a peak that takes its place would begin with a bang
        newer = current;
    }
    section.state[0] = newer;
    section.state[1] = older;
}

}  // namespace

struct tQVEQ {
    LONG sampleRate = 0;
    LONG channels = 0;
    LONG bandCount = 0;
    bool crossFades = false;
    bool isFadePending = false;
    // Band after band within each channel.
    std::vector<Section> current, previous;
    std::vector<float> fade;  ///< the start of a block as the previous settings make it

    template <typename Sample>
    void Run(std::vector<Section>& sections, Sample* samples, std::size_t frames) {
        for (std::size_t i = 0; i < sections.size(); ++i)
            if (sections[i].isActive) RunSection(sections[i], samples + i / bandCount, frames, channels);
    }

    template <typename Sample>
    void Process(Sample* dst, const Sample* src, std::size_t frames) {
        // A block that is too short for the fade leaves it to a later one.
        const bool fades = isFadePending && frames >= FadeFrames;
        if (fades) {
            std::copy_n(src, fade.size(), fade.begin());
            Run(previous, fade.data(), FadeFrames);
        }
        if (dst != src) std::copy_n(src, frames * channels, dst);
        Run(current, dst, frames);
        if (!fades) return;
        for (std::size_t i = 0; i < fade.size(); ++i) {
            const float weight = static_cast<float>(i / channels) / FadeFrames;
            dst[i] = (1 - weight) * fade[i] + weight * dst[i];
        }
        isFadePending = false;
    }
};

HRESULT QvEq_Init(HQVEQ* out, const WAVEFORMATEX* format, const tQVEQBAND* bands, LONG bandCount, BOOL crossFade) {
    const WORD bits = format->wBitsPerSample;
    if (format->wFormatTag != WAVE_FORMAT_IEEE_FLOAT || (bits != 32 && bits != 64)) return E_NOTIMPL;
    *out = nullptr;
    try {
        auto equaliser = std::make_unique<tQVEQ>();
        equaliser->sampleRate = static_cast<LONG>(format->nSamplesPerSec);
        equaliser->channels = format->nChannels;
        equaliser->bandCount = std::max(bandCount, 0);
        equaliser->crossFades = crossFade;
        equaliser->current.resize(static_cast<std::size_t>(equaliser->bandCount) * equaliser->channels);
        if (crossFade) equaliser->fade.resize(FadeFrames * equaliser->channels);
        std::vector<tQVEQBAND> own(bands, bands + equaliser->bandCount);
        QvEq_Reset(equaliser.get(), own.data(), TRUE);
        *out = equaliser.release();
        return S_OK;
    } catch (const std::bad_alloc&) {
        return E_OUTOFMEMORY;
    }
}

void QvEq_Reset(HQVEQ equaliser, tQVEQBAND* bands, BOOL clearState) {
    if (clearState)
        for (Section& section : equaliser->current) section.state[0] = section.state[1] = 0;
    if (equaliser->crossFades) {
        equaliser->isFadePending = true;
        equaliser->previous = equaliser->current;
    }
    for (LONG i = 0; i < equaliser->bandCount; ++i) {
        Clamp(bands[i], equaliser->sampleRate);
        for (std::size_t place = i; place < equaliser->current.size(); place += equaliser->bandCount)
            Design(equaliser->current[place], bands[i], equaliser->sampleRate);
    }
}

void QvEq_ProcessFloat(HQVEQ equaliser, float* dst, const float* src, DWORD frames) {
    equaliser->Process(dst, src, frames);
}

void QvEq_ProcessDouble(HQVEQ equaliser, double* dst, const double* src, DWORD frames) {
    equaliser->Process(dst, src, frames);
}

void QvEq_Close(HQVEQ equaliser) { delete equaliser; }
