#include "platform/media/ffmpeg/piecewise_coder.h"

extern "C" {
#include <libavutil/cpu.h>
}

#include <algorithm>
#include <mutex>
#include <utility>

#include "platform/base/fault.h"
#include "platform/base/thread.h"
#include "platform/media/ffmpeg/sound_feed.h"

namespace {

constexpr int Remembered = 2;  ///< frames

std::size_t Processors() {
    static const auto count = static_cast<std::size_t>(av_cpu_count());
    return count;
}

}  // namespace

PiecewiseCoder::~PiecewiseCoder() {
    isStopping_ = true;
    ++given_;
    given_.notify_all();
    for (const UniqueHandle& helper : helpers_) WaitForSingleObject(helper.get(), INFINITE);
}

int PiecewiseCoder::FrameSize() const { return CodecCoder::FrameSize() * BlockFrames; }

void PiecewiseCoder::Encode(FramePtr frames, const TakePacket& take) {
    const bool isLast = !frames;
    const auto piece = pieces_.emplace_back(std::make_shared<Piece>());
    for (const FramePtr& frame : last_) piece->known.push_back(PartOf(*frame, 0, frame->nb_samples));
    if (frames) Remember(*frames);
    piece->frames = std::move(frames);
    {
        std::lock_guard guard(lock_);
        waiting_.push_back(piece);
    }
    ++given_;
    given_.notify_one();
    // The caller helps while it waits. Where there is no room for another thread, it codes all of them.
    if (helpers_.size() + 1 < Processors())
        if (UniqueHandle helper{CreateThread(
                nullptr, 0,
                [](void* self) -> DWORD {
                    static_cast<PiecewiseCoder*>(self)->Help();
                    return 0;
                },
                this, 0, nullptr)})
            helpers_.push_back(std::move(helper));

    while (!pieces_.empty() && (isLast || pieces_.size() > Processors() || pieces_.front()->result != Uncoded))
        TakeFirst(take);
}

void PiecewiseCoder::Remember(const AVFrame& frames) {
    const int size = CodecCoder::FrameSize(), count = (frames.nb_samples + size - 1) / size;
    for (int i = std::max(count - Remembered, 0); i < count; ++i)
        last_.push_back(PartOf(frames, i * size, std::min(size, frames.nb_samples - i * size)));
    last_.erase(last_.begin(), last_.end() - std::min<std::ptrdiff_t>(std::ssize(last_), Remembered));
}

void PiecewiseCoder::TakeFirst(const TakePacket& take) {
    const std::shared_ptr<Piece> piece = std::move(pieces_.front());
    pieces_.pop_front();
    while (piece->result == Uncoded && CodeNext()) continue;
    piece->result.wait(Uncoded);
    if (piece->result != 0) throw MediaFailure{piece->result};
    for (PacketPtr& packet : piece->packets) take(std::move(packet));
}

void PiecewiseCoder::Help() {
    for (int given = given_; !isStopping_; given = given_)
        if (!CodeNext()) given_.wait(given);
}

/// False when nothing waits.
bool PiecewiseCoder::CodeNext() {
    std::shared_ptr<Piece> piece;
    {
        std::lock_guard guard(lock_);
        if (waiting_.empty()) return false;
        piece = std::move(waiting_.front());
        waiting_.pop_front();
    }
    piece->result = guarded(
        "Sound Encoder", [&] { return Code(*piece); }, AVERROR_BUG);
    piece->result.notify_one();
    return true;
}

int PiecewiseCoder::Code(Piece& piece) const try {
    CodecCoder coder(open_());
    std::size_t known = piece.known.size();
    const TakePacket take = [&](PacketPtr packet) {
        if (isStopping_) throw MediaFailure{AVERROR_EXIT};
        if (known > 0)
            --known;
        else
            piece.packets.push_back(std::move(packet));
    };
    for (FramePtr& frame : piece.known) coder.Encode(std::move(frame), take);
    EncodeBlock(coder, std::move(piece.frames), take);
    return 0;
} catch (const MediaFailure& failure) {
    return failure.code;
}

std::unique_ptr<CodecCoder> NewSongCoder(const PiecewiseCoder::Open& open) {
    if (Processors() == 1) return std::make_unique<CodecCoder>(open());
    return std::make_unique<PiecewiseCoder>(open);
}
