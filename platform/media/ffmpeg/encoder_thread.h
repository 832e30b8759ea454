#pragma once

#include <deque>

#include "platform/base/sync.h"
#include "platform/media/ffmpeg/track_coder.h"

/// An encoder that works on a thread of its own, so that pictures, sound and the caller go on side by side. Packets
/// come out in the order of their decoding.
class EncoderThread {
public:
    explicit EncoderThread(std::unique_ptr<TrackCoder> coder);
    ~EncoderThread();  ///< gives up what is still queued
    EncoderThread(const EncoderThread&) = delete;
    EncoderThread& operator=(const EncoderThread&) = delete;

    /// Waits while the encoder has enough to do. NULL ends the stream.
    void Push(FramePtr frame);
    /// NULL when nothing is ready.
    PacketPtr TakeReady();
    /// NULL behind the last packet of an ended stream.
    PacketPtr Await();

private:
    void Run();
    FramePtr NextFrame();
    void AwaitProgress();

    std::unique_ptr<TrackCoder> coder_;
    Lock lock_;
    std::deque<FramePtr> frames_;
    std::deque<PacketPtr> packets_;
    int failure_ = 0;  ///< AVERROR_EOF when the stream has ended
    bool isStopping_ = false;
    UniqueHandle work_;
    UniqueHandle progress_;
    UniqueHandle thread_;
};
