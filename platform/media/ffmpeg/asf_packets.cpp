#include "platform/media/ffmpeg/asf_packets.h"

#include <algorithm>
#include <cstring>

#include "platform/media/ffmpeg/ffmpeg.h"

namespace {

/// What all packets begin with: empty error-correction data, and behind the flags how wide the fields of payloads are.
constexpr struct {
    std::size_t place;
    BYTE value;
} CommonBytes[] = {{0, 0x82}, {1, 0}, {2, 0}, {4, 0x5D}};
constexpr std::size_t FlagsAt = 3, LengthAt = 5;

auto CountDamaged(std::span<const BYTE> head) {
    return std::ranges::count_if(CommonBytes, [&](const auto& byte) { return head[byte.place] != byte.value; });
}

}  // namespace

AsfPackets::AsfPackets(AVIOContext* file, std::int64_t packetBytes) : begin_(avio_tell(file)) {
    constexpr int objectBytes = 50, sizeAt = 16;  // of the data, which begin with their id and size
    constexpr int enough = 8;
    if (packetBytes < HeadBytes) return;
    avio_seek(file, begin_ - objectBytes + sizeAt, SEEK_SET);
    const auto size = static_cast<std::int64_t>(avio_rl64(file));
    const std::int64_t rest = avio_size(file) - begin_;
    // Recordings that were never finished don't know their size. Behind the packets lies the index.
    end_ = begin_ + (size > objectBytes ? std::min(size - objectBytes, rest) : rest);
    int count = 0, right = 0;
    for (std::int64_t at = begin_; count < enough && at + packetBytes <= end_; at += packetBytes, ++count) {
        BYTE head[HeadBytes]{};
        avio_seek(file, at, SEEK_SET);
        avio_read(file, head, HeadBytes);
        right += CountDamaged(head) == 0;
    }
    avio_seek(file, begin_, SEEK_SET);
    if (right * 2 > count) packetBytes_ = packetBytes;
}

std::size_t AsfPackets::WithWholeHeads(std::int64_t place, std::size_t bytes) const {
    const std::int64_t end = place + static_cast<std::int64_t>(bytes);
    if (packetBytes_ == 0 || end <= begin_) return bytes;
    const auto cut = static_cast<std::size_t>((end - begin_) % packetBytes_);
    return cut < HeadBytes && cut < bytes ? bytes - cut : bytes;
}

void AsfPackets::Mend(std::int64_t place, std::span<BYTE> data) const {
    if (packetBytes_ == 0) return;
    const std::int64_t before = (std::max<std::int64_t>(place - begin_, 0) + packetBytes_ - 1) / packetBytes_;
    const std::int64_t end = std::min(place + std::ssize(data), end_);
    for (std::int64_t at = begin_ + before * packetBytes_; at + HeadBytes <= end; at += packetBytes_)
        MendHead(data.subspan(static_cast<std::size_t>(at - place), HeadBytes));
}

void AsfPackets::MendHead(std::span<BYTE> head) const {
    // Where more is damaged there may be no packet at all, and FFmpeg looks for the next one.
    if (CountDamaged(head) > 1) return;
    for (const auto& [place, value] : CommonBytes) head[place] = value;
    // Hardly any packet has a length of its own, and none a longer one than all have.
    constexpr std::size_t widths[] = {0, 1, 2, 4};
    constexpr BYTE otherFlags = 0x19;  // several payloads, and the width of the padding's length
    DWORD length = 0;
    std::memcpy(&length, &head[LengthAt], widths[head[FlagsAt] >> 5 & 3]);
    if (length > packetBytes_) head[FlagsAt] &= otherFlags;
}
