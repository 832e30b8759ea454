#pragma once

#include <vector>

#include "kernel/audio/iir.h"
#include "platform/base/vector_clones.h"
#include "platform/media/wave_format.h"

struct ResampleParams {
    LONG rate;
    LONG accuracy;   ///< from 1, a straight line between two frames, to 4, a curve through 77
    LONG antiAlias;  ///< what a lower rate can't hold is filtered out first
    LONG rateOnly;   ///< the same frames at another speed

    void Limit();
    bool operator==(const ResampleParams&) const = default;
};

/// Brings sound to another rate.
class ResampleCore {
public:
    using Params = ResampleParams;

    /// What comes out for an input of this format, and the room that a block of it needs there.
    static WAVEFORMATEX OutputFormat(const WAVEFORMATEX& input, const Params& params);
    static LONG OutputBytes(LONG inputBytes, const WAVEFORMATEX& input, const Params& params);

    void Start(const WAVEFORMATEX& format, const Params& params);
    void Change(const Params& params);
    void Process(std::vector<double>& sound);
    /// The last frames, which wait for what comes after them.
    void Drain(std::vector<double>& sound);

private:
    void PrepareWeights();
    void PrepareFilter();
    void FillWeights(double* weights, double fraction) const;
    void Keep(const std::vector<double>& sound);
    LONGLONG FramesKept() const;
    void ForgetOldFrames();
    template <LONG Taps>
    QV_VECTOR_CLONES void MakeFrames(std::vector<double>& sound);

    WAVEFORMATEX format_{};
    Params params_{};

    // Time is counted in whole parts of a source frame, so that nothing drifts.
    LONGLONG unit_ = 1;   ///< parts of a source frame
    LONGLONG step_ = 1;   ///< from one output frame to the next
    LONGLONG part_ = 0;   ///< of the next output frame, behind the source frame `frame_`
    LONGLONG frame_ = 0;  ///< place in the histories

    std::vector<double> histories_[2];  ///< the frames around the place, for each channel
    std::vector<double> table_;         ///< weights by distance, up to the last frame that takes part
    std::vector<double> phaseWeights_;  ///< for each part of a source frame, where there are few
    tQVIIRFILTER filters_[2]{};
    bool isFiltered_ = false;
};
