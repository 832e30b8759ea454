#pragma once

#include "platform/media/ffmpeg/track_coder.h"

/// Codes pictures in blocks of 4 by 4 pixels with 5 bits a colour, as all players of movies know them. Frames are
/// RGB24.
class RpzaCoder final : public TrackCoder {
public:
    /// `tolerance`: the squared error that a block may have, in steps of 5 bits.
    RpzaCoder(int width, int height, double pixelAspect, AVRational rate, int keyFrameRate, int tolerance);

    void Describe(AVStream& stream) const override;
    AVRational Unit() const override { return av_inv_q(rate_); }
    void Encode(FramePtr frame, const TakePacket& take) override;

private:
    const int width_;
    const int height_;
    const double pixelAspect_;
    const AVRational rate_;
    const int keyFrameRate_;
    const int tolerance_;
    std::int64_t count_ = 0;
    std::vector<std::uint16_t> shown_;  ///< what players have, block by block
};
