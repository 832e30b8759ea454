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
    /// In which its frames and packets count their times.
    virtual AVRational Unit() const = 0;
    /// How many samples of sound it takes at once. 0 for pictures.
    virtual int FrameSize() const { return 0; }
    /// Hands out what is finished, in the order of decoding. NULL ends the stream.
    virtual void Encode(FramePtr frame, const TakePacket& take) = 0;

    // From any thread, while an Encode takes long.

    /// Nobody wants the rest: the Encode ends soon, also where it has no packet to hand out.
    virtual void GiveUp() {}
    /// Up to which second the stream is coded, where much of it is held back. Else the packets tell.
    virtual double Reached() const { return 0; }
};

/// Sound may come in blocks of many frames.
void EncodeBlock(TrackCoder& coder, FramePtr frames, const TrackCoder::TakePacket& take);

/// An encoder of FFmpeg that needs no help.
class CodecCoder : public TrackCoder {
public:
    explicit CodecCoder(CodecPtr codec) : codec_(std::move(codec)) {}
    void Describe(AVStream& stream) const override;
    AVRational Unit() const override { return codec_->time_base; }
    int FrameSize() const override;
    void Encode(FramePtr frame, const TakePacket& take) override;
    AVCodecContext& Codec() const { return *codec_; }

protected:
    CodecPtr codec_;
};
