#pragma once

#include <deque>
#include <functional>
#include <future>
#include <vector>

#include "platform/media/ffmpeg/track_coder.h"

/// Codes pieces of a song side by side, each with an encoder of its own. For encoders that give a packet for each frame
/// and remember no more than the one before: the packets are the same as those of a single one.
class PiecewiseCoder final : public CodecCoder {
public:
    using Open = std::function<CodecPtr()>;
    explicit PiecewiseCoder(Open open) : CodecCoder(open()), open_(std::move(open)) {}
    void Encode(FramePtr frame, const TakePacket& take) override;

private:
    void BeginPiece(bool isLast);

    const Open open_;
    std::vector<FramePtr> frames_;  ///< of the next piece
    std::size_t known_ = 0;         ///< of these, that the piece before it has coded
    std::deque<std::future<std::vector<PacketPtr>>> pieces_;
};
