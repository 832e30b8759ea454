#include "platform/media/mpeg/unit_reader.h"

#include <algorithm>
#include <cstring>

UnitReader::UnitReader(std::shared_ptr<MpegFilm> film, std::size_t stream)
    : film_(std::move(film)),
      index_(film_->Index()),
      stream_(stream),
      file_(film_->OpenFile()),
      data_(file_.get()),
      scan_(file_.get()) {}

void UnitReader::SeekTo(const UnitEntry& entry) {
    next_ = entry.unit;
    sequence_ = index_.Sequence(stream_, entry.sequence);
    packet_ = entry.packet;
    left_ = 0;
    Copy(entry.skip, nullptr);
}

PacketPtr UnitReader::Read(const Unit& unit) {
    if (unit.use == UnitUse::None) {
        Skip(unit);
        return nullptr;
    }
    PacketPtr packet = NewPacket();
    CheckMedia(av_new_packet(packet.get(), static_cast<int>(sequence_.size() + unit.size)));
    std::copy(sequence_.begin(), sequence_.end(), packet->data);
    Copy(unit.size, packet->data + sequence_.size());
    sequence_.clear();
    packet->pts = next_++;
    return packet;
}

void UnitReader::Skip(const Unit& unit) {
    Copy(unit.size, nullptr);
    ++next_;
}

/// The next bytes of the stream, out of as many packets as it takes. Without `out` they are left out.
void UnitReader::Copy(std::uint64_t bytes, BYTE* out) {
    const int number = NextPackets();
    while (bytes > 0) {
        while (left_ == 0) {
            if (!index_.IsProgram()) {
                payload_ = packet_;
                left_ = std::numeric_limits<std::int32_t>::max();
                packet_ += static_cast<std::int64_t>(left_);
                break;
            }
            const ProgramItem item = ReadProgramItem(data_, packet_);
            if (item.kind == ProgramItem::Kind::End) throw MediaFailure{AVERROR_INVALIDDATA};
            packet_ = item.next;
            if (item.kind != ProgramItem::Kind::Packet || item.stream != number) continue;
            payload_ = item.payload;
            left_ = item.size;
        }
        std::uint64_t count = std::min(bytes, left_);
        if (out) {
            const std::span<const BYTE> data =
                data_.At(payload_, static_cast<std::size_t>(std::min<std::uint64_t>(count, 1 << 16)));
            if (data.empty()) throw MediaFailure{AVERROR_INVALIDDATA};
            count = std::min<std::uint64_t>(count, data.size());
            std::memcpy(out, data.data(), count);
            out += count;
        }
        payload_ += static_cast<std::int64_t>(count);
        left_ -= count;
        bytes -= count;
    }
}
