#pragma once

#include <array>
#include <vector>

#include "platform/media/wave_format.h"

struct DCOffsetParams {
    LONG mode;  ///< 1: what was measured is taken away; 0: the fixed offset is added
    LONG offset8;
    LONG offset16;  ///< this and the one before are only kept
    LONG offset;    ///< in steps of 1/32767 of full scale

    void Limit();
    bool operator==(const DCOffsetParams&) const = default;
};

/// Moves every channel up or down as a whole.
class DCOffsetCore {
public:
    using Params = DCOffsetParams;
    static constexpr WORD MostChannels = 8;
    using Measurement = std::array<float, MostChannels>;  ///< the mean of each channel

    void Start(const WAVEFORMATEX& format, const Params& params, const Measurement& known);
    void Change(const Params& params, const Measurement& known);
    void Process(std::vector<double>& sound);

    void Measure(const std::vector<double>& sound);
    Measurement Finish() const;

private:
    WAVEFORMATEX format_{};
    std::array<double, MostChannels> offsets_{};
    std::array<double, MostChannels> sums_{};
    LONGLONG framesMeasured_ = 0;
};
