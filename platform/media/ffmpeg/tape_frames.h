#pragma once

#include <array>
#include <optional>
#include <span>
#include <vector>

#include "platform/base/file.h"

/// The frames of a DV tape are all of one size, and FFmpeg's reader goes by that: in a hole of the file, and behind a
/// piece that is missing or too much, it would lose its way for good. Here each frame lies where it should.
class TapeFrames {
public:
    /// `begin`: of the first frame in the file.
    TapeFrames(HANDLE file, std::int64_t begin);
    /// What is to be seen from there on, up to the end of a frame at most: nothing at the end of the tape. Frames that
    /// are lost are blank. Throws a MediaFailure when the file can't be read.
    std::size_t Read(std::int64_t place, std::span<BYTE> data);
    static bool IsBlank(std::span<const BYTE> frame);

private:
    static constexpr std::int64_t BlockBytes = 80;
    /// As many blocks as tell all about a frame.
    using Blocks = std::array<BYTE, 6 * BlockBytes>;

    std::size_t ReadAt(std::int64_t place, std::span<BYTE> data) const;
    bool IsBegin(std::int64_t place) const;
    bool IsEnd(std::int64_t place) const;
    bool IsFrame(std::int64_t place) const;
    std::optional<std::int64_t> Find(std::int64_t frame);
    void MakeBlank(std::int64_t offset, std::span<BYTE> data) const;

    HANDLE file_;
    const std::int64_t begin_;
    std::int64_t fileBytes_ = 0;
    std::int64_t frameBytes_ = 0;  ///< 0 where frames don't tell their beginnings: then all is as in the file
    int sequences_ = 0;            ///< in a frame, of each channel
    Blocks first_{};
    std::int64_t wanted_ = -1;           ///< the last frame that was looked for
    std::optional<std::int64_t> found_;  ///< and where it lies
    std::int64_t shift_ = 0;             ///< of frames behind the last damaged place
    std::vector<BYTE> around_;
};
