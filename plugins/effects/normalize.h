#pragma once

#include <vector>

#include "platform/media/wave_format.h"
#include "plugins/effects/peak_limiter.h"

struct NormalizeParams {
    LONG mode;   ///< 0: the peak reaches the level; 1: the average loudness does
    LONG level;  ///< in hundredths of a dB

    void Limit();
    bool operator==(const NormalizeParams&) const = default;
};

/// Brings sound to a level. By loudness, peaks may go beyond full scale: a limiter takes care of them.
class NormalizeCore {
public:
    using Params = NormalizeParams;
    using Measurement = float;  ///< the peak, or the average power

    void Start(const WAVEFORMATEX& format, const Params& params, Measurement known);
    void Change(const Params& params, Measurement known);
    void Process(std::vector<double>& sound);
    /// What is still on its way through the limiter.
    void Drain(std::vector<double>& sound);

    void Measure(const std::vector<double>& sound);
    Measurement Finish() const;

private:
    bool IsByLoudness() const { return params_.mode == 1; }

    WAVEFORMATEX format_{};
    Params params_{};
    double gain_ = 1;
    PeakLimiter limiter_;
    unsigned silentFrames_ = 0;  ///< that the limiter still gives before the sound

    double inertia_ = 0;  ///< of the power
    double power_ = 0;
    double peak_ = 0;
    double powerSum_ = 0;
    LONGLONG powerCount_ = 0;
};
