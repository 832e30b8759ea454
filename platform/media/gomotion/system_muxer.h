#pragma once

#include <span>

#include "platform/media/gomotion/gomotion.h"
#include "platform/media/gomotion/mpeg_encoders.h"

/// Puts pictures and sound into one program stream, in step by their times.
class SystemMuxer {
public:
    /// `codecs` gives a stream each. Bytes go to `write` on the caller's thread.
    SystemMuxer(const GOMOTION_VIDEO_BLOCK& settings, std::span<const AVCodecContext* const> codecs,
                GoMotionWriter write, HANDLE file);
    ~SystemMuxer();
    SystemMuxer(const SystemMuxer&) = delete;
    SystemMuxer& operator=(const SystemMuxer&) = delete;

    void Write(int stream, PacketPtr packet);
    void Finish();

private:
    void AddStream(const AVCodecContext& codec, const StreamLimits& limits);

    GoMotionWriter write_;
    HANDLE file_;
    AVFormatContext* format_ = nullptr;
    std::int64_t highestRate_ = 0;
};
