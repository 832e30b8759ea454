#pragma once

#include <array>
#include <span>

#include "platform/base/file.h"

/// The frames of a DV tape are all of one size. FFmpeg's reader takes that from each one anew, and in a hole of the
/// file it loses its way for good.
class TapeFrames {
public:
    /// Of a file that may be no tape: then nothing is mended.
    explicit TapeFrames(HANDLE file);
    /// Makes blank frames of those that lie in a hole. `data` comes from this place in the file.
    void Mend(std::int64_t place, std::span<BYTE> data) const;
    static bool IsBlank(std::span<const BYTE> frame);

private:
    static constexpr std::int64_t BlockBytes = 80;
    /// As many blocks as tell all about a frame, and as are lost together.
    using Blocks = std::array<BYTE, 6 * BlockBytes>;

    bool ReadBlocks(std::int64_t place, Blocks& blocks) const;
    bool IsFrame(std::int64_t place) const;

    HANDLE file_;
    std::int64_t fileBytes_ = 0;
    std::int64_t frameBytes_ = 0;
    Blocks first_{};
};
