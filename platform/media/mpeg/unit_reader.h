#pragma once

#include "platform/media/ffmpeg/ffmpeg.h"
#include "platform/media/mpeg/mpeg_film.h"
#include "platform/media/mpeg/mpeg_index.h"

/// Hands out the coded units of a stream one after the other, from any entry on.
class UnitReader {
public:
    UnitReader(std::shared_ptr<MpegFilm> film, std::size_t stream);

    void SeekTo(const UnitEntry& entry);
    std::uint32_t NextNumber() const { return next_; }
    /// The number of the packets that hold the next unit.
    int NextPackets() const { return index_.PacketsOf(stream_, next_); }
    /// What the index says about a unit; nothing behind the last.
    std::optional<Unit> Look(std::uint32_t unit) { return index_.UnitAt(stream_, unit, scan_); }
    std::optional<UnitEntry> EntryFor(std::int64_t position) { return index_.EntryFor(stream_, position, scan_); }
    /// Frames or samples, and more than any film has until its end was read.
    std::int64_t KnownLength() const { return index_.IsComplete() ? index_.Length(stream_) : NoStart; }
    UnitEntry EntryBefore(std::uint32_t unit) { return index_.EntryBefore(stream_, unit); }

    /// The next unit's bytes, with its number as time stamp. NULL for one that isn't decoded.
    PacketPtr Read(const Unit& unit);
    void Skip(const Unit& unit);

private:
    void Copy(std::uint64_t bytes, BYTE* out);

    std::shared_ptr<MpegFilm> film_;
    MpegIndex& index_;
    std::size_t stream_;
    UniqueFile file_;
    FileWindow data_;
    FileWindow scan_;  ///< of the index when it reads on

    std::uint32_t next_ = 0;
    std::vector<BYTE> sequence_;  ///< goes in front of the next unit
    std::int64_t packet_ = 0;     ///< behind the one that is being read
    std::int64_t payload_ = 0;
    std::uint64_t left_ = 0;  ///< bytes of its payload
};
