#pragma once

#include <deque>
#include <limits>
#include <utility>
#include <vector>

#include "platform/media/mpeg/program_stream.h"

// What the index of a film remembers of a stream: its coded pictures or frames of sound, in the order of the file.

enum class UnitUse : std::uint64_t {
    None,    ///< damage, or pictures that can't be decoded
    Hidden,  ///< decoded for what follows only
    Shown,
    First,  ///< shown, and the first of another film: nothing before it matters any more
};

struct Unit {
    Unit(std::int64_t first, UnitUse kind, std::uint64_t bytes) : start(first), use(kind), size(bytes) {}

    std::int64_t start : 38;  ///< the frame or sample from which it is there
    UnitUse use : 2;
    std::uint64_t size : 24;  ///< bytes of the stream

    bool IsShown() const { return use == UnitUse::Shown || use == UnitUse::First; }
};
static_assert(sizeof(Unit) == 8);
constexpr std::uint64_t LargestUnit = (1 << 24) - 1;

/// Frames of sound last longer or shorter than their samples by no more than this part, so that nobody hears it.
constexpr std::int64_t StretchParts = 32;

/// A place where decoding can begin.
struct UnitEntry {
    std::int64_t start;     ///< the first frame or sample that can be had from here
    std::int64_t packet;    ///< where the packet with the unit's first byte begins in the file
    std::uint32_t skip;     ///< bytes of the stream in it before the unit
    std::uint32_t unit;     ///< its number
    std::int32_t sequence;  ///< the header to decode first; -1 when the unit has one
};
constexpr std::int64_t NoStart = std::numeric_limits<std::int64_t>::max();

struct UnitTable {
    /// From this unit on, they lie in other packets.
    struct Change {
        std::uint32_t unit;
        int stream;
    };

    std::vector<Unit> units;
    std::vector<UnitEntry> entries;
    std::vector<std::vector<BYTE>> sequences;
    std::vector<Change> changes;
    std::uint32_t settled = 0;  ///< units that don't change any more
    std::int64_t length = 0;    ///< frames or samples up to here

    /// Adds bytes that nobody decodes.
    void AddWaste(std::uint64_t bytes) {
        const bool isChange = !changes.empty() && changes.back().unit == units.size();
        if (!units.empty() && units.back().use == UnitUse::None && units.back().size + bytes <= LargestUnit &&
            settled < units.size() && !isChange) {
            units.back().size += bytes;
            return;
        }
        for (; bytes > 0; bytes -= std::min(bytes, LargestUnit))
            units.emplace_back(length, UnitUse::None, std::min(bytes, LargestUnit));
    }
};

/// Where the last packets of a stream lie, for the units that begin in them.
class PacketTrail {
public:
    void Add(std::int64_t offset, std::int64_t packet, std::int64_t stamp) {
        packets_.push_back({offset, packet, stamp});
    }
    /// The stamp belongs to the first unit that begins in a packet.
    std::int64_t TakeStamp(std::int64_t offset) {
        Packet* packet = Find(offset);
        return packet ? std::exchange(packet->stamp, NoStamp) : NoStamp;
    }
    /// Sets the place of an entry that begins at this offset of the stream; false when it is too long ago.
    bool Locate(std::int64_t offset, UnitEntry& entry) {
        const Packet* packet = Find(offset);
        if (!packet) return false;
        entry.packet = packet->position;
        entry.skip = static_cast<std::uint32_t>(offset - packet->offset);
        return true;
    }
    /// They belong to another count than those that come.
    void ForgetStamps() {
        for (Packet& packet : packets_) packet.stamp = NoStamp;
    }
    /// Packets that end before this offset aren't asked for any more.
    void Forget(std::int64_t offset) {
        while (packets_.size() > 1 && packets_[1].offset <= offset) packets_.pop_front();
    }

private:
    struct Packet {
        std::int64_t offset;  ///< in the stream
        std::int64_t position;
        std::int64_t stamp;
    };
    Packet* Find(std::int64_t offset) {
        for (auto packet = packets_.rbegin(); packet != packets_.rend(); ++packet)
            if (packet->offset <= offset) return &*packet;
        return nullptr;
    }

    std::deque<Packet> packets_;
};
