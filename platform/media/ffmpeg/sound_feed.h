#pragma once

#include <deque>
#include <vector>

#include "platform/media/ffmpeg/ffmpeg.h"
#include "platform/media/wave_format.h"

/// How many samples an encoder takes at once.
int FrameSizeOf(const AVCodecContext& encoder);

/// Of the kind and at the time of a frame.
FramePtr SilenceLike(const AVFrame& frame, int samples);
/// With silence behind it until it has whole frames of so many samples: some encoders know no others.
FramePtr FilledUp(FramePtr frame, int samples);
/// Some of a frame's samples, which stay where they are.
FramePtr PartOf(const AVFrame& frame, int first, int count);

/// Where nothing has to keep step with the sound, it travels in blocks of many frames.
constexpr int BlockFrames = 50;

/// Cuts sound into the frames of an encoder, or blocks of them, in its rate, channels and samples.
class SoundFeed {
public:
    SoundFeed(const WAVEFORMATEX& format, const AVCodecContext& encoder, int framesAtOnce = 1);

    void Add(const void* data, DWORD bytes);
    void End();  ///< nothing more comes
    /// NULL until there is enough for one. Behind the end the last one is shorter.
    FramePtr NextFrame();

private:
    void Convert(const BYTE* data, int samples);
    FramePtr NewSamples() const;

    WORD blockAlign_;
    bool isPacked24_;
    int size_;  ///< of what is handed out, in samples
    AVSampleFormat sampleFormat_;
    int rate_;
    AVChannelLayout channels_;
    ResamplerPtr converter_;
    BufferPoolPtr buffers_;
    FramePtr next_;
    int filled_ = 0;  ///< samples of that
    std::deque<FramePtr> ready_;
    std::vector<std::int32_t> widened_;
    std::int64_t position_ = 0;
    bool hasEnded_ = false;
};
