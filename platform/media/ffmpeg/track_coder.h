#pragma once

#include <functional>

#include "platform/media/ffmpeg/ffmpeg.h"

/// Codes one stream of a film. All calls come from one thread, which needn't be the one that made it.
class TrackCoder {
public:
    using TakePacket = std::function<void(PacketPtr packet)>;
    virtual ~TrackCoder() = default;

    /// What a container writes down about the stream. Packets count their times in the stream's unit.
    virtual void Describe(AVStream& stream) const = 0;
    /// Hands out what is finished, in the order of decoding. NULL ends the stream.
    virtual void Encode(FramePtr frame, const TakePacket& take) = 0;
    /// Nobody wants the rest: an Encode that would take long ends. Comes from any thread.
    virtual void GiveUp() {}
};

/// An encoder of FFmpeg that needs no help.
class CodecCoder : public TrackCoder {
public:
    explicit CodecCoder(CodecPtr codec) : codec_(std::move(codec)) {}
    void Describe(AVStream& stream) const override;
    void Encode(FramePtr frame, const TakePacket& take) override;
    AVCodecContext& Codec() const { return *codec_; }

protected:
    CodecPtr codec_;
};
