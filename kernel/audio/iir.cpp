#include "kernel/audio/iir.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <numbers>
#include <vector>

namespace {

using Complex = std::complex<double>;
using Roots = std::vector<Complex>;
using Polynomial = std::vector<Complex>;  ///< the constant term first

constexpr double Pi = std::numbers::pi;

enum class Response { LowPass, HighPass, BandPass, BandStop };

Response ResponseOf(const tQVIIRPARAM& param) {
    switch (param.kind) {
        case QVIIR_HIGHPASS:
        case QVIIR_HIGHSHELF:
            return Response::HighPass;
        case QVIIR_BANDSTOP:
            return Response::BandStop;
        case QVIIR_BANDPASS:
            return Response::BandPass;
        case QVIIR_RESONATOR:
            return param.level == QVIIR_NOTCHLEVEL ? Response::BandStop : Response::BandPass;
        default:
            return Response::LowPass;
    }
}

bool IsBand(Response response) { return response == Response::BandPass || response == Response::BandStop; }

/// Corner frequencies as fractions of the sample rate. Both are the same unless the response is a band.
struct Edges {
    double low, high;
};

/// Bands that go on to the end of the spectrum end just before it: it has no place in the analogue plane.
constexpr double HighestEdge = 0.499;

Edges EdgesOf(const tQVIIRPARAM& param, Response response) {
    if (!IsBand(response)) return {param.freq, param.freq};
    const double ratio = std::sqrt(std::exp2(param.width));
    const double low = param.freq / ratio;
    // Those that begin behind that edge have half of the way to the end.
    return {low, std::min(param.freq * ratio, std::max(HighestEdge, (low + 0.5) / 2))};
}

// Poles at unit frequency, one of each conjugate pair. An odd order begins with its real pole.
const std::vector<Complex> BesselPoles[] = {
    {-1.0},
    {{-0.8660254, -0.5}},
    {-0.9416, {-0.7456404, -0.7113666}},
    {{-0.9047588, -0.2709187}, {-0.6572112, -0.8301614}},
    {-0.9264421, {-0.8515536, -0.4427175}, {-0.5905759, -0.9072068}},
    {{-0.9093907, -0.1856964}, {-0.7996542, -0.5621717}, {-0.5385527, -0.9616877}},
    {-0.9194872, {-0.8800029, -0.3216653}, {-0.7527355, -0.6504696}, {-0.4966917, -1.002509}},
    {{-0.9096832, -0.1412438}, {-0.8473251, -0.4259018}, {-0.7111382, -0.7186517}, {-0.462174, -1.034389}},
};
static_assert(std::size(BesselPoles) == QVIIR_MAXPOLES);

Roots BesselPrototype(LONG order) {
    Roots poles;
    for (const Complex& pole : BesselPoles[order - 1]) {
        poles.push_back(pole);
        if (pole.imag() != 0) poles.push_back(std::conj(pole));
    }
    return poles;
}

Roots ButterworthPrototype(LONG order) {
    Roots poles;
    for (LONG i = 0; i < 2 * order; ++i) {
        const double angle = (order % 2 ? i : i + 0.5) * Pi / order;
        const Complex pole(std::cos(angle), std::sin(angle));
        if (pole.real() < 0) poles.push_back(pole);
    }
    return poles;
}

Roots ChebyshevPrototype(LONG order) {
    constexpr double RippleDb = 1.0;
    const double epsilon = std::sqrt(std::pow(10.0, RippleDb / 10) - 1);
    const double widening = std::asinh(1 / epsilon) / order;
    Roots poles = ButterworthPrototype(order);
    for (Complex& pole : poles) pole = {pole.real() * std::sinh(widening), pole.imag() * std::cosh(widening)};
    return poles;
}

Roots PrototypeOf(LONG prototype, LONG order) {
    switch (prototype) {
        case QVIIR_CHEBYSHEV:
            return ChebyshevPrototype(order);
        case QVIIR_BESSEL:
            return BesselPrototype(order);
        default:
            return ButterworthPrototype(order);
    }
}

struct Plane {
    Roots poles, zeros;
};

// Each pole of a prototype becomes two around the centre of the band.
Plane ToBand(const Roots& prototype, double low, double high, bool stop) {
    const double centre = std::sqrt(low * high), width = high - low;
    const std::size_t count = prototype.size();
    Plane plane{Roots(2 * count), Roots(stop ? 2 * count : count)};
    for (std::size_t i = 0; i < count; ++i) {
        const Complex half = stop ? 0.5 * width / prototype[i] : 0.5 * prototype[i] * width;
        const Complex offset = std::sqrt(1.0 - (centre / half) * (centre / half));
        plane.poles[i] = half * (1.0 + offset);
        plane.poles[count + i] = half * (1.0 - offset);
        if (!stop) continue;
        plane.zeros[i] = {0, centre};
        plane.zeros[count + i] = {0, -centre};
    }
    return plane;
}

Plane ToResponse(const Roots& prototype, Response response, Edges edges) {
    const double low = 2 * std::tan(Pi * edges.low), high = 2 * std::tan(Pi * edges.high);
    if (IsBand(response)) return ToBand(prototype, low, high, response == Response::BandStop);
    Plane plane{prototype, {}};
    if (response == Response::HighPass) {
        for (Complex& pole : plane.poles) pole = low / pole;
        plane.zeros.resize(prototype.size());
    } else {
        for (Complex& pole : plane.poles) pole *= low;
    }
    return plane;
}

// From the analogue plane to the digital one.
void TransformBilinearly(Plane& plane) {
    for (Roots* roots : {&plane.poles, &plane.zeros})
        for (Complex& root : *roots) root = (2.0 + root) / (2.0 - root);
    plane.zeros.resize(plane.poles.size(), -1.0);
}

Polynomial Expand(const Roots& roots) {
    Polynomial coefficients(roots.size() + 1);
    coefficients[0] = 1;
    for (const Complex& root : roots) {
        for (std::size_t i = roots.size(); i > 0; --i) coefficients[i] = coefficients[i - 1] - root * coefficients[i];
        coefficients[0] *= -root;
    }
    return coefficients;
}

Complex Evaluate(const Polynomial& coefficients, Complex z) {
    Complex sum = 0;
    for (auto term = coefficients.rbegin(); term != coefficients.rend(); ++term) sum = sum * z + *term;
    return sum;
}

// The gain where the response is to be 1.
double ReferenceGain(const Polynomial& numerator, const Polynomial& denominator, Response response, Edges edges) {
    const auto gainAt = [&](Complex z) { return Evaluate(numerator, z) / Evaluate(denominator, z); };
    switch (response) {
        case Response::HighPass:
            return std::abs(gainAt(-1));
        case Response::BandPass:
            return std::abs(gainAt(std::polar(1.0, Pi * (edges.low + edges.high))));
        case Response::BandStop:
            return std::sqrt(std::abs(gainAt(1) * gainAt(-1)));
        default:
            return std::abs(gainAt(1));
    }
}

// States below this are silence. Left alone they decay into numbers that processors handle a hundred times slower.
constexpr double SilentState = 1e-100;
constexpr LONG RunFrames = 4096;

// `Lanes` neighbouring channels side by side, since each one alone waits for its own last result.
template <int Poles, int Lanes, typename Sample>
[[gnu::always_inline]] inline void RunFilters(Sample* dst, const Sample* src, LONG frames, LONG channels,
                                              tQVIIRFILTER* filters) {
    double feedback[Poles][Lanes], feedforward[Poles][Lanes], state[Poles][Lanes];
    double feedforward0[Lanes], gain[Lanes], direct[Lanes];
    for (int lane = 0; lane < Lanes; ++lane) {
        const tQVIIRFILTER& filter = filters[lane];
        for (int k = 0; k < Poles; ++k) {
            const bool isUsed = k < filter.count;
            feedback[k][lane] = isUsed ? filter.feedback[k] : 0;
            feedforward[k][lane] = isUsed ? filter.feedforward[k] : 0;
            state[k][lane] = isUsed && std::abs(filter.state[k]) >= SilentState ? filter.state[k] : 0;
        }
        feedforward0[lane] = filter.feedforward0;
        gain[lane] = filter.gain;
        direct[lane] = filter.direct;
    }

    for (LONG i = 0; i < frames; ++i, src += channels, dst += channels) {
        double input[Lanes], current[Lanes], output[Lanes];
        for (int lane = 0; lane < Lanes; ++lane) {
            input[lane] = src[lane];
            current[lane] = gain[lane] * input[lane];
            output[lane] = direct[lane] * input[lane];
        }
        // The newest state comes last: everything else is ready before it is.
        for (int k = Poles - 1; k >= 0; --k) {
            for (int lane = 0; lane < Lanes; ++lane) {
                current[lane] += feedback[k][lane] * state[k][lane];
                output[lane] += feedforward[k][lane] * state[k][lane];
            }
        }
        for (int lane = 0; lane < Lanes; ++lane) {
            for (int k = Poles - 1; k > 0; --k) state[k][lane] = state[k - 1][lane];
            state[0][lane] = current[lane];
            dst[lane] = static_cast<Sample>(output[lane] + feedforward0[lane] * current[lane]);
        }
    }

    for (int lane = 0; lane < Lanes; ++lane)
        for (int k = 0; k < filters[lane].count; ++k) filters[lane].state[k] = state[k][lane];
}

template <int Poles, typename Sample>
void FilterChannels(Sample* dst, const Sample* src, LONG frames, LONG channels, tQVIIRFILTER* filters) {
    LONG channel = 0;
    for (; channel + 2 <= channels; channel += 2)
        RunFilters<Poles, 2>(dst + channel, src + channel, frames, channels, filters + channel);
    if (channel < channels) RunFilters<Poles, 1>(dst + channel, src + channel, frames, channels, filters + channel);
}

template <typename Sample>
void Process(Sample* dst, const Sample* src, LONG frames, LONG channels, tQVIIRFILTER* filters) {
    LONG poles = 0;
    for (LONG c = 0; c < channels; ++c) poles = std::max(poles, filters[c].count);
    const auto run = poles <= 2   ? FilterChannels<2, Sample>
                     : poles <= 4 ? FilterChannels<4, Sample>
                     : poles <= 6 ? FilterChannels<6, Sample>
                                  : FilterChannels<QVIIR_MAXPOLES, Sample>;
    for (LONG done = 0; done < frames; done += RunFrames) {
        const std::ptrdiff_t offset = static_cast<std::ptrdiff_t>(done) * channels;
        run(dst + offset, src + offset, std::min(RunFrames, frames - done), channels, filters);
    }
}

}  // namespace

LONG QvIIR_Design(const tQVIIRPARAM* param, tQVIIRFILTER* filter) {
    const Response response = ResponseOf(*param);
    const LONG order = param->kind == QVIIR_RESONATOR ? 1 : param->order;
    const LONG mostPoles = IsBand(response) ? QVIIR_MAXPOLES / 2 : QVIIR_MAXPOLES;
    if (order < 1 || order > mostPoles) return -1;

    const Edges edges = EdgesOf(*param, response);
    Plane plane = ToResponse(PrototypeOf(param->prototype, order), response, edges);
    TransformBilinearly(plane);
    const Polynomial numerator = Expand(plane.zeros), denominator = Expand(plane.poles);

    const LONG count = static_cast<LONG>(plane.poles.size());
    const double leading = denominator[count].real();
    for (LONG k = 0; k < count; ++k) {
        filter->feedback[k] = -denominator[count - 1 - k].real() / leading;
        filter->feedforward[k] = numerator[count - 1 - k].real() / leading;
    }
    filter->feedforward0 = numerator[count].real() / leading;
    filter->count = count;
    filter->gain = 1 / ReferenceGain(numerator, denominator, response, edges);
    filter->direct = 0;
    if (param->kind == QVIIR_LOWSHELF || param->kind == QVIIR_HIGHSHELF) {
        const double level = param->level > -100 ? std::pow(10.0, param->level / 20) : 0;
        filter->gain *= level - 1;
        filter->direct = 1;
    }
    return 0;
}

void QvIIR_ProcessFloat(float* dst, const float* src, LONG frames, LONG channels, tQVIIRFILTER* filters) {
    Process(dst, src, frames, channels, filters);
}

void QvIIR_ProcessDouble(double* dst, const double* src, LONG frames, LONG channels, tQVIIRFILTER* filters) {
    Process(dst, src, frames, channels, filters);
}

void SettleFilter(tQVIIRFILTER& filter, double value) {
    double returned = 0;
    for (LONG k = 0; k < filter.count; ++k) returned += filter.feedback[k];
    std::fill_n(filter.state, filter.count, filter.gain * value / (1 - returned));
}
