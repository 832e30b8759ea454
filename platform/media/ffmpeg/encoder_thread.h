#pragma once

#include <deque>
#include <functional>

#include "platform/base/sync.h"
#include "platform/media/ffmpeg/track_coder.h"

/// An encoder that works on a thread of its own, so that pictures, sound and the caller go on side by side. Packets
/// come out in the order of their decoding.
class EncoderThread {
public:
    /// Asked on the caller's thread with every frame, and again and again while that waits. False gives the stream up:
    /// the call fails.
    using GoesOn = std::function<bool()>;
    EncoderThread(std::unique_ptr<TrackCoder> coder, GoesOn goesOn);
    ~EncoderThread();  ///< gives up what isn't coded yet
    EncoderThread(const EncoderThread&) = delete;
    EncoderThread& operator=(const EncoderThread&) = delete;

    /// Waits while the encoder has enough to do. Sound may come in blocks of many frames. NULL ends the stream.
    void Push(FramePtr frame);
    /// NULL when nothing is ready.
    PacketPtr TakeReady();
    /// NULL behind the last packet of an ended stream.
    PacketPtr Await();
    /// The second up to which the stream is coded. What the encoder only has yet is counted in part.
    double Reached();
    /// What isn't coded yet never will be.
    void GiveUp();

private:
    void Run();
    FramePtr NextFrame();
    void Take(PacketPtr packet);
    void Ask() const;
    void AwaitProgress();

    std::unique_ptr<TrackCoder> coder_;
    const GoesOn goesOn_;
    const double unit_;  ///< of its times, in seconds
    Lock lock_;
    std::deque<FramePtr> frames_;
    std::deque<PacketPtr> packets_;
    double given_ = 0;  ///< seconds of the stream
    double coded_ = 0;
    int failure_ = 0;  ///< AVERROR_EOF when the stream has ended
    bool isStopping_ = false;
    UniqueHandle work_;
    UniqueHandle progress_;
    UniqueHandle thread_;
};
