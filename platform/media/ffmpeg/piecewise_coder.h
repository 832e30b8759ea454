#pragma once

#include <atomic>
#include <deque>
#include <functional>
#include <vector>

#include "platform/base/sync.h"
#include "platform/media/ffmpeg/track_coder.h"

/// Codes pieces of a song side by side, each with an encoder of its own. For encoders that give a packet for each frame
/// and remember no more than the one before: the packets are the same as those of a single one.
class PiecewiseCoder final : public CodecCoder {
public:
    using Open = std::function<CodecPtr()>;
    explicit PiecewiseCoder(Open open) : CodecCoder(open()), open_(std::move(open)) {}
    ~PiecewiseCoder() override;
    PiecewiseCoder(const PiecewiseCoder&) = delete;
    PiecewiseCoder& operator=(const PiecewiseCoder&) = delete;

    /// That of a piece.
    int FrameSize() const override;
    void Encode(FramePtr frames, const TakePacket& take) override;
    void GiveUp() override { isStopping_ = true; }

private:
    static constexpr int Uncoded = 1;
    struct Piece {
        std::vector<FramePtr> known;  ///< what the encoder has to remember
        FramePtr frames;              ///< NULL behind the last ones
        std::vector<PacketPtr> packets;
        std::atomic<int> result = Uncoded;  ///< then 0, or why it couldn't be
    };

    void Remember(const AVFrame& frames);
    void TakeFirst(const TakePacket& take);
    void Help();
    bool CodeNext();
    int Code(Piece& piece) const;

    const Open open_;
    std::vector<FramePtr> last_;                  ///< of all frames so far
    std::deque<std::shared_ptr<Piece>> pieces_;   ///< in their order
    std::deque<std::shared_ptr<Piece>> waiting_;  ///< those of them that nobody has begun
    Lock lock_;                                   ///< for these
    /// Pieces so far: helpers sleep until there are more. GCC's semaphores can let one sleep on when there are.
    std::atomic<int> given_ = 0;
    std::atomic<bool> isStopping_ = false;
    std::vector<UniqueHandle> helpers_;
};

/// For a song, on as many processors as there are.
std::unique_ptr<CodecCoder> NewSongCoder(const PiecewiseCoder::Open& open);
