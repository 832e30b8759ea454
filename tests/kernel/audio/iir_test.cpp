#include "kernel/audio/iir.h"

#include <gtest/gtest.h>

#include <cmath>
#include <complex>
#include <numbers>
#include <vector>

namespace {

constexpr double Pi = std::numbers::pi;

/// What a filter does to a sine of this frequency, computed from its coefficients.
double GainAt(const tQVIIRFILTER& filter, double frequency) {
    const std::complex<double> delay = std::polar(1.0, -2 * Pi * frequency);
    std::complex<double> numerator = filter.feedforward0, denominator = 1, power = 1;
    for (int k = 0; k < filter.count; ++k) {
        power *= delay;
        numerator += filter.feedforward[k] * power;
        denominator -= filter.feedback[k] * power;
    }
    return std::abs(filter.direct + filter.gain * numerator / denominator);
}

double Decibels(double gain) { return 20 * std::log10(gain); }

std::vector<double> Sine(double frequency, int frames, int channels) {
    std::vector<double> samples;
    for (int i = 0; i < frames; ++i)
        for (int c = 0; c < channels; ++c) samples.push_back((c + 1) * std::sin(2 * Pi * frequency * i));
    return samples;
}

}  // namespace

TEST(IirDesign, ResponsesHaveTheirShape) {
    struct Case {
        tQVIIRPARAM param;
        double frequency, decibels, tolerance;
    };
    const double lowEdge = 0.1 / std::sqrt(2.0), highEdge = 0.1 * std::sqrt(2.0);
    const Case cases[] = {
        {{QVIIR_LOWPASS, QVIIR_BUTTERWORTH, 4, 0.1}, 0.0, 0, 0.001},
        {{QVIIR_LOWPASS, QVIIR_BUTTERWORTH, 4, 0.1}, 0.1, -3.01, 0.01},
        {{QVIIR_LOWPASS, QVIIR_BUTTERWORTH, 4, 0.1}, 0.2, -28, 2},
        {{QVIIR_LOWPASS, QVIIR_CHEBYSHEV, 3, 0.1}, 0.1, -1.0, 0.001},  // the ripple's lower bound
        {{QVIIR_LOWPASS, QVIIR_BESSEL, 5, 0.1}, 0.0, 0, 0.001},
        {{QVIIR_LOWPASS, QVIIR_BESSEL, 5, 0.1}, 0.3, -62.7, 0.5},
        {{QVIIR_HIGHPASS, QVIIR_BUTTERWORTH, 3, 0.1}, 0.1, -3.01, 0.01},
        {{QVIIR_HIGHPASS, QVIIR_BUTTERWORTH, 3, 0.1}, 0.5, 0, 0.001},
        {{QVIIR_BANDPASS, QVIIR_BUTTERWORTH, 2, 0.1, 1.0}, lowEdge, -3.01, 0.01},
        {{QVIIR_BANDPASS, QVIIR_BUTTERWORTH, 2, 0.1, 1.0}, highEdge, -3.01, 0.01},
        {{QVIIR_BANDSTOP, QVIIR_BUTTERWORTH, 2, 0.1, 1.0}, lowEdge, -3.01, 0.01},
        {{QVIIR_BANDSTOP, QVIIR_BUTTERWORTH, 2, 0.1, 1.0}, 0.0, 0, 0.001},
        {{QVIIR_BANDPASS, QVIIR_BUTTERWORTH, 2, 0.4, 2.0}, 0.2, -3.01, 0.1},  // on to the end of the spectrum
        {{QVIIR_BANDSTOP, QVIIR_BUTTERWORTH, 2, 0.4, 2.0}, 0.2, -3.01, 0.1},
        {{QVIIR_BANDSTOP, QVIIR_BUTTERWORTH, 2, 0.25, 2 - 1e-11}, 0.125, -3.01, 0.1},  // almost
        {{QVIIR_BANDPASS, QVIIR_BUTTERWORTH, 2, 0.4995, 0.001}, 0.4995, 0, 0.1},
        {{QVIIR_RESONATOR, QVIIR_BUTTERWORTH, 77, 0.1, 1.0, 0.0}, highEdge, -3.01, 0.1},
        {{QVIIR_RESONATOR, QVIIR_BUTTERWORTH, 77, 0.1, 1.0, QVIIR_NOTCHLEVEL}, 0.5, 0, 0.001},
        {{QVIIR_LOWSHELF, QVIIR_BUTTERWORTH, 1, 0.1, 0, 6.0}, 0.0, 6.0, 0.001},
        {{QVIIR_LOWSHELF, QVIIR_BUTTERWORTH, 1, 0.1, 0, 6.0}, 0.5, 0, 0.001},
        {{QVIIR_HIGHSHELF, QVIIR_BUTTERWORTH, 1, 0.1, 0, -12.0}, 0.5, -12.0, 0.001},
    };
    for (const Case& c : cases) {
        tQVIIRFILTER filter{};
        ASSERT_EQ(QvIIR_Design(&c.param, &filter), 0);
        EXPECT_NEAR(Decibels(GainAt(filter, c.frequency)), c.decibels, c.tolerance)
            << "kind " << c.param.kind << ", prototype " << c.param.prototype << " at " << c.frequency;
    }
}

TEST(IirDesign, RefusesWhatDoesNotFitTheRecord) {
    const tQVIIRPARAM refused[] = {{QVIIR_LOWPASS, 0, 0, 0.1},
                                   {QVIIR_HIGHPASS, 0, 9, 0.1},
                                   {QVIIR_LOWPASS, 0, 11, 0.1},
                                   {QVIIR_BANDPASS, 0, 5, 0.1, 1}};
    for (const tQVIIRPARAM& param : refused) {
        tQVIIRFILTER filter{};
        filter.gain = 7;
        EXPECT_EQ(QvIIR_Design(&param, &filter), -1);
        EXPECT_EQ(filter.gain, 7);
        EXPECT_EQ(filter.count, 0);
    }
}

TEST(IirProcess, FollowsTheRecurrenceForAnyChannelsAndBlocks) {
    constexpr int Frames = 300, Channels = 3;
    for (int order = 1; order <= 8; ++order) {
        const tQVIIRPARAM param{QVIIR_HIGHSHELF, QVIIR_CHEBYSHEV, order, 0.15, 0, 3.0};
        tQVIIRFILTER designed{};
        ASSERT_EQ(QvIIR_Design(&param, &designed), 0);
        const std::vector<double> source = Sine(0.02, Frames, Channels);

        std::vector<double> expected(source.size());
        for (int c = 0; c < Channels; ++c) {
            double state[QVIIR_MAXPOLES]{};
            for (int i = 0; i < Frames; ++i) {
                const double x = source[i * Channels + c];
                double w = designed.gain * x, y = designed.direct * x;
                for (int k = 0; k < order; ++k) w += designed.feedback[k] * state[k];
                for (int k = 0; k < order; ++k) y += designed.feedforward[k] * state[k];
                for (int k = order - 1; k > 0; --k) state[k] = state[k - 1];
                state[0] = w;
                expected[i * Channels + c] = y + designed.feedforward0 * w;
            }
        }

        tQVIIRFILTER whole[Channels] = {designed, designed, designed},
                     blocks[Channels] = {designed, designed, designed};
        std::vector<double> once(source.size()), inPlace = source;
        QvIIR_ProcessDouble(once.data(), source.data(), Frames, Channels, whole);
        for (int done = 0; done < Frames; done += 50)
            QvIIR_ProcessDouble(&inPlace[done * Channels], &inPlace[done * Channels], 50, Channels, blocks);
        EXPECT_EQ(once, inPlace) << "order " << order;
        for (std::size_t i = 0; i < expected.size(); ++i) ASSERT_NEAR(once[i], expected[i], 1e-9) << "order " << order;
    }
}
