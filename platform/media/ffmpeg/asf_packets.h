#pragma once

#include <cstdint>
#include <span>

#include "platform/base/types.h"

struct AVIOContext;

/// The packets of a Windows Media file are all of one size and begin alike. FFmpeg's reader goes by what each one says
/// of itself, and would take the rest of the file for a single packet where a byte of that is damaged.
class AsfPackets {
public:
    /// `file` stands at the first packet.
    AsfPackets(AVIOContext* file, std::int64_t packetBytes);
    /// How much to read at once from there on, so that it doesn't end inside of a packet's beginning.
    std::size_t WithWholeHeads(std::int64_t place, std::size_t bytes) const;
    /// `data` are those from this place of the file on.
    void Mend(std::int64_t place, std::span<BYTE> data) const;

private:
    static constexpr std::int64_t HeadBytes = 9;  ///< up to the end of the longest length

    void MendHead(std::span<BYTE> head) const;

    std::int64_t packetBytes_ = 0;  ///< 0 where packets don't begin alike: then all is as in the file
    const std::int64_t begin_;
    std::int64_t end_ = 0;
};
