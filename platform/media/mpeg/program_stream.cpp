#include "platform/media/mpeg/program_stream.h"

#include <algorithm>

namespace {

constexpr BYTE ProgramEnd = 0xB9;
constexpr BYTE PackHeader = 0xBA;
constexpr std::size_t LongestPacket = 6 + 0xFFFF;
constexpr std::size_t CheckSumBytes = 4;
constexpr BYTE SectorMark[] = {0, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0};
constexpr std::size_t LookBytes = LongestPacket + CheckSumBytes + sizeof SectorMark;
constexpr std::size_t SearchBytes = 1 << 16;

using Bytes = std::span<const BYTE>;

bool HasStartCode(Bytes data) {
    return data.size() >= 4 && data[0] == 0 && data[1] == 0 && data[2] == 1 && data[3] >= ProgramEnd;
}

/// The first start code of this layer, or the end of the data. Those inside of pictures have smaller values.
std::size_t FindStartCode(Bytes data, std::size_t from) {
    for (std::size_t i = from; i + 4 <= data.size(); ++i) {
        if (data[i + 2] > 1)
            i += 2;
        else if (HasStartCode(data.subspan(i)))
            return i;
    }
    return data.size();
}

/// Whether a packet ends here. Films of Video CDs are copied with their sectors, which end with a check sum.
bool IsPacketEnd(Bytes behind) {
    if (behind.size() < 3 || (behind[0] == 0 && behind[1] == 0 && behind[2] <= 1)) return true;
    return behind.size() >= CheckSumBytes + sizeof SectorMark &&
           std::equal(std::begin(SectorMark), std::end(SectorMark), &behind[CheckSumBytes]);
}

std::int64_t ReadStamp(const BYTE* at) {
    return std::int64_t{at[0] & 0x0E} << 29 | std::int64_t{at[1]} << 22 | std::int64_t{at[2] & 0xFE} << 14 |
           std::int64_t{at[3]} << 7 | at[4] >> 1;
}

ProgramItem ReadPack(Bytes data, ProgramItem item) {
    item.kind = ProgramItem::Kind::Pack;
    if (data.size() >= 14 && (data[4] & 0xC0) == 0x40) {
        item.clock = std::int64_t{data[4] & 0x38} << 27 | std::int64_t{data[4] & 0x03} << 28 |
                     std::int64_t{data[5]} << 20 | std::int64_t{data[6] & 0xF8} << 12 |
                     std::int64_t{data[6] & 0x03} << 13 | std::int64_t{data[7]} << 5 | data[8] >> 3;
        item.bytesPerSecond = 50 * (std::int64_t{data[10]} << 14 | data[11] << 6 | data[12] >> 2);
        item.next += 14 + (data[13] & 0x07);
    } else if (data.size() >= 12 && (data[4] & 0xF0) == 0x20) {
        item.clock = ReadStamp(&data[4]);
        item.bytesPerSecond = 50 * (std::int64_t{data[9] & 0x7F} << 15 | data[10] << 7 | data[11] >> 1);
        item.next += 12;
    } else {
        item.kind = ProgramItem::Kind::Other;
        item.next += 4;
    }
    return item;
}

/// The length of the header in front of a packet's payload. `data` begins behind the length field.
std::size_t ReadPacketHeader(Bytes data, std::int64_t& stamp) {
    std::size_t at = 0;
    while (at < data.size() && at < 16 && data[at] == 0xFF) ++at;
    const auto has = [&](std::size_t bytes) { return at + bytes <= data.size(); };
    if (!has(1)) return data.size();
    if ((data[at] & 0xC0) == 0x80) {
        if (!has(3)) return data.size();
        const std::size_t length = data[at + 2];
        if ((data[at + 1] & 0x80) != 0 && length >= 5 && has(8)) stamp = ReadStamp(&data[at + 3]);
        return std::min(at + 3 + length, data.size());
    }
    if ((data[at] & 0xC0) == 0x40) at += 2;
    if (!has(1)) return data.size();
    const int kind = data[at] >> 4;
    if ((kind == 2 || kind == 3) && has(5)) stamp = ReadStamp(&data[at]);
    return std::min(at + (kind == 3 ? 10 : kind == 2 ? 5 : 1), data.size());
}

}  // namespace

ProgramItem ReadProgramItem(FileWindow& file, std::int64_t position) {
    Bytes data = file.At(position, LookBytes);
    while (!HasStartCode(data)) {
        const std::size_t found = FindStartCode(data, 0);
        if (found == data.size() && data.size() < SearchBytes) return {};
        // The last three bytes may begin a start code.
        position += static_cast<std::int64_t>(found == data.size() ? found - 3 : found);
        data = file.At(position, LookBytes);
    }

    ProgramItem item;
    item.kind = ProgramItem::Kind::Other;
    item.position = item.next = position;
    const BYTE code = data[3];
    if (code == PackHeader) return ReadPack(data, item);
    if (code == ProgramEnd || data.size() < 6) {
        item.next += 4;
        return item;
    }
    std::size_t end = std::min<std::size_t>(6 + (data[4] << 8 | data[5]), data.size());
    if (!IsPacketEnd(data.subspan(end))) {
        const std::size_t cut = FindStartCode(data.first(std::min(end + 3, data.size())), 6);
        end = std::min(cut, end);
    }
    item.next += static_cast<std::int64_t>(end);
    if (code != PrivateStream && !IsSoundStream(code) && !IsPictureStream(code)) return item;

    std::size_t begin = 6 + ReadPacketHeader(data.subspan(6, end - 6), item.stamp);
    item.stream = code;
    item.isScrambled = (data[6] & 0xC0) == 0x80 && (data[6] & 0x30) != 0;
    if (code == PrivateStream) {
        if (end - begin < 4) return item;
        // On discs one byte tells the kind, and three more where its frames begin. Recorders put AC-3 there as it is.
        const bool isPlainAc3 = data[begin] == 0x0B && data[begin + 1] == 0x77;
        item.stream = isPlainAc3 ? FirstAc3Stream : 0x100 | data[begin];
        if (!IsPrivateSound(item.stream)) return item;
        if (!isPlainAc3) begin += 4;
    }
    item.kind = ProgramItem::Kind::Packet;
    item.payload = position + static_cast<std::int64_t>(begin);
    item.size = static_cast<std::uint32_t>(end - begin);
    return item;
}
