#pragma once

#include <memory>
#include <optional>

#include "platform/media/mpeg/mpeg_film.h"

/// How long a film is that nobody has read whole yet: what stands at its ends tells, and at some places between.
class FilmLengths {
public:
    /// `begin`: of the film in its file, which has that size.
    FilmLengths(MpegIndex& index, std::int64_t begin, std::int64_t fileSize)
        : index_(index), begin_(begin), fileSize_(fileSize) {}

    /// Frames or samples of one of the index's streams. All calls come from one thread at a time.
    std::int64_t Find(std::size_t stream, const MpegFilm::Stream& facts, FileWindow& file);

private:
    MpegIndex& Ending(std::int64_t bytes, FileWindow& file);
    std::optional<std::int64_t> StampsBetweenEnds(int number, FileWindow& file);
    std::optional<std::int64_t> LengthFromNumbers(FileWindow& file);
    std::int64_t StampsAcrossJoints(std::int64_t stamps, std::int64_t expected, FileWindow& file) const;
    std::optional<std::int64_t> StampsBySpeed(FileWindow& file) const;

    MpegIndex& index_;
    const std::int64_t begin_;
    const std::int64_t fileSize_;
    std::unique_ptr<MpegIndex> ending_;  ///< of the last part of the file only
};
