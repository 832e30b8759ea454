#pragma once

#include <vector>

#include "platform/media/wave_format.h"
#include "plugins/effects/random.h"

enum DITHER : LONG {
    DITHER_NONE,
    DITHER_RECTANGULAR1,
    DITHER_RECTANGULAR2,
    DITHER_TRIANGULAR,
    DITHER_HIGHPASS,
    DITHER_GAUSSIAN,
};

enum NOISESHAPING : LONG { SHAPING_OFF, SHAPING_HIGHPASS, SHAPING_LOUDNESS };

struct BitDepthParams {
    LONG sampleType;  ///< one of QVSAMPLETYPE
    LONG dither;
    LONG noiseShaping;

    void Limit();
    bool operator==(const BitDepthParams&) const = default;
};

/// Rounds sound to what samples of another depth can hold, with noise that hides the error.
class BitDepthCore {
public:
    using Params = BitDepthParams;

    /// What comes out for an input of this format, and the room that a block of it needs there.
    static WAVEFORMATEX OutputFormat(const WAVEFORMATEX& input, const Params& params);
    static LONG OutputBytes(LONG inputBytes, const WAVEFORMATEX& input, const Params& params);

    void Start(const WAVEFORMATEX& format, const Params& params);
    void Change(const Params& params);
    void Process(std::vector<double>& sound);

private:
    struct Errors {
        double last = 0;
        double older = 0;
    };
    double Noise();
    double CentredDraw() { return static_cast<double>(random_.Draw()) - 2147483648.0; }
    double GaussianDraw();
    double Round(double sample, double noise, Errors& errors) const;

    WAVEFORMATEX format_{};
    Params params_{};
    Random random_{0};
    double steps_ = 0;  ///< to full scale; 0 leaves the samples alone
    double amplitude_ = 0;
    double lastNoise_ = 0;
    std::vector<Errors> errors_;  ///< for each channel
};
