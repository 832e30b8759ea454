#include "platform/media/ffmpeg/piecewise_coder.h"

extern "C" {
#include <libavutil/cpu.h>
}

#include <algorithm>
#include <utility>

namespace {
constexpr std::size_t Remembered = 2;  ///< frames
constexpr std::size_t PieceFrames = 100;
}  // namespace

void PiecewiseCoder::Encode(FramePtr frame, const TakePacket& take) {
    static const auto processors = static_cast<std::size_t>(av_cpu_count());
    if (processors == 1) return CodecCoder::Encode(std::move(frame), take);
    const bool isLast = !frame;
    if (frame) frames_.push_back(std::move(frame));
    if (!isLast && frames_.size() < known_ + PieceFrames) return;
    BeginPiece(isLast);
    while (pieces_.size() > (isLast ? 0 : processors)) {
        for (PacketPtr& packet : pieces_.front().get()) take(std::move(packet));
        pieces_.pop_front();
    }
}

void PiecewiseCoder::BeginPiece(bool isLast) {
    std::vector<FramePtr> next;
    for (std::size_t i = frames_.size() - std::min(frames_.size(), Remembered); i < frames_.size(); ++i)
        CheckMedia(av_frame_ref(next.emplace_back(NewFrame()).get(), frames_[i].get()));
    const std::size_t known = std::exchange(known_, next.size());
    auto code = [this, isLast, known, frames = std::exchange(frames_, std::move(next))]() mutable {
        CodecCoder coder(open_());
        std::vector<PacketPtr> packets;
        const auto take = [&](PacketPtr packet) { packets.push_back(std::move(packet)); };
        for (FramePtr& frame : frames) coder.Encode(std::move(frame), take);
        if (isLast) coder.Encode(nullptr, take);
        packets.erase(packets.begin(), packets.begin() + static_cast<std::ptrdiff_t>(known));
        return packets;
    };
    // Where there is no room for another thread, it is coded when it is taken.
    pieces_.push_back(std::async(std::launch::async | std::launch::deferred, std::move(code)));
}
