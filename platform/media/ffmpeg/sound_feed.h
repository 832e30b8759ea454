#pragma once

#include <vector>

#include "platform/media/ffmpeg/ffmpeg.h"
#include "platform/media/wave_format.h"

/// Of the kind and at the time of a frame.
FramePtr SilenceLike(const AVFrame& frame, int samples);
/// With silence behind it until it has so many samples: some encoders know only whole frames.
FramePtr FilledUp(FramePtr frame, int samples);

/// Cuts sound into the frames of an encoder, in its rate, channels and samples.
class SoundFeed {
public:
    SoundFeed(const WAVEFORMATEX& format, const AVCodecContext& encoder);

    void Add(const void* data, DWORD bytes);
    void End();  ///< nothing more comes
    /// NULL until there is enough for one. Behind the end the last one is shorter.
    FramePtr NextFrame();

private:
    void Convert(const BYTE* data, int samples);
    FramePtr NewSamples(int count) const;

    WORD blockAlign_;
    bool isPacked24_;
    int frameSize_;
    AVSampleFormat sampleFormat_;
    int rate_;
    AVChannelLayout channels_;
    ResamplerPtr converter_;
    AudioFifoPtr samples_;
    std::vector<std::int32_t> widened_;
    std::int64_t position_ = 0;
    bool hasEnded_ = false;
};
