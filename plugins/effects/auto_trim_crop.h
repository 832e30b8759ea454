#pragma once

#include <atomic>
#include <vector>

#include "platform/media/wave_format.h"

enum TRIMFUNCTION : LONG { TRIM_ENDS, TRIM_PAUSES, TRIM_LENGTH };

struct AutoTrimCropParams {
    LONG function;
    LONG fadeIn;  ///< in ms
    LONG fadeOut;
    LONG attack;  ///< in hundredths of a dB: where sound begins and ends
    LONG release;
    LONG silence;  ///< in tenths of a second: the shortest pause, or what is cut from the start
    LONG length;   ///< in seconds

    void Limit();
    bool operator==(const AutoTrimCropParams&) const = default;
};

/// A piece of the sound that stays, with both of its ends.
struct TrimRegion {
    LONGLONG first;
    LONGLONG last;
};

struct TrimRegions {
    std::vector<TrimRegion> list;  ///< without any, all of the sound stays
    LONGLONG frames = 0;           ///< of the sound
};

/// Cuts silence, or all but a piece, and fades what is left at its ends.
class AutoTrimCropCore {
public:
    using Params = AutoTrimCropParams;
    using Measurement = TrimRegions;

    /// What comes out for an input of this format, and the room that a block of it needs there.
    static WAVEFORMATEX OutputFormat(const WAVEFORMATEX& input, const Params& params);
    static LONG OutputBytes(LONG inputBytes, const WAVEFORMATEX& input, const Params& params);

    void Start(const WAVEFORMATEX& format, const Params& params, const Measurement& known);
    void Change(const Params& params, const Measurement& known);
    void Process(std::vector<double>& sound);
    /// What is cut becomes silent instead.
    void KeepLength(bool keep) { keepsLength_ = keep; }

    void Measure(const std::vector<double>& sound);
    Measurement Finish() const;

private:
    void MeasureFrame(double peak);
    void EndWindow();
    std::vector<TrimRegion> AudiblePart() const;
    std::vector<TrimRegion> Phrases() const;
    std::vector<TrimRegion> Excerpt() const;
    double GainAt(LONGLONG frame, const TrimRegion& region) const;

    WAVEFORMATEX format_{};
    Params params_{};
    LONGLONG fadeIn_ = 1;  ///< in frames, as all that follows
    LONGLONG fadeOut_ = 1;
    double attack_ = 0;
    double release_ = 0;

    std::atomic<bool> keepsLength_ = false;
    Measurement known_;
    std::size_t region_ = 0;
    LONGLONG frame_ = 0;

    LONGLONG measured_ = 0;
    LONGLONG firstLoud_ = -1;
    LONGLONG lastLoud_ = -1;
    std::vector<TrimRegion> phrases_;
    bool isInPhrase_ = false;
    LONGLONG windowStart_ = 0;
    double windowPeak_ = 0;
};
