#include "platform/media/mpeg/sound_track.h"

#include <algorithm>

namespace {
constexpr std::uint32_t UnitsBetweenEntries = 64;

/// Of packets of the largest size, with sound of the lowest bit rates.
constexpr std::int64_t RarestStamps = 1000;  ///< in frames

/// What may follow the sound in a file: texts, and pictures of covers.
constexpr std::int64_t MostBytesBehind = 1 << 21;

/// For sound in codings that nobody here can read.
std::optional<SoundHeader> ReadNoHeader(std::span<const BYTE>) { return std::nullopt; }

auto HeaderReaderFor(int stream) {
    return IsAc3Stream(stream) ? ReadAc3Header : IsPrivateSound(stream) ? ReadNoHeader : ReadMpegSoundHeader;
}
}  // namespace

SoundTrack::SoundTrack(UnitTable& table, TimeAxis& axis, int stream)
    : table_(table), axis_(axis), stream_(stream), read_(HeaderReaderFor(stream)) {}

void SoundTrack::ChangeTo(int stream) {
    End();
    last_.reset();
    rest_ = {};
    stream_ = stream;
    read_ = HeaderReaderFor(stream);
    table_.changes.push_back({static_cast<std::uint32_t>(table_.units.size()), stream});
    sinceEntry_ = UnitsBetweenEntries;
}

void SoundTrack::Add(std::span<const BYTE> data, std::int64_t packet, std::int64_t stamp) {
    trail_.Add(offset_ + static_cast<std::int64_t>(bytes_.size()), packet, stamp);
    if (IsPcmStream(stream_)) return TakePacket(data);
    bytes_.insert(bytes_.end(), data.begin(), data.end());
    TakeFrames(false);
}

/// Uncompressed sound has no frames but its packets.
void SoundTrack::TakePacket(std::span<const BYTE> data) {
    const bool beginsGroup = rest_.bytes == 0;
    if (const std::optional<SoundHeader> header = ReadPcmHeader(data, rest_))
        AddUnit(*header, beginsGroup);
    else
        TakeWaste(data.size());
    taken_ = 0;
    trail_.Forget(offset_);
}

void SoundTrack::TakeFrames(bool isLast) {
    while (TakeFrame(std::span(bytes_).subspan(taken_), isLast)) {
    }
    bytes_.erase(bytes_.begin(), bytes_.begin() + static_cast<std::ptrdiff_t>(taken_));
    taken_ = 0;
    trail_.Forget(offset_);
}

/// Takes one frame, or what lies in front of the next. False when that needs more bytes.
bool SoundTrack::TakeFrame(std::span<const BYTE> data, bool isLast) {
    if (data.empty() || (data.size() < SoundHeaderBytes && !isLast)) return false;
    const std::optional<SoundHeader> header = read_(data);
    if (!header) {
        const std::size_t found = FindHeader(data, std::nullopt);
        // The last bytes may begin a header.
        TakeWaste(found == data.size() && !isLast ? found - (SoundHeaderBytes - 1) : found);
        return true;
    }
    const auto bytes = static_cast<std::size_t>(header->bytes);
    if (data.size() < bytes + SoundHeaderBytes && !isLast) return false;
    if (data.size() < bytes) {
        TakeWaste(data.size());
        return true;
    }
    const std::span<const BYTE> behind = data.subspan(bytes);
    const std::optional<SoundHeader> next = read_(behind);
    const bool isFollowed = behind.size() < 4 || (next && next->Matches(*header));
    if (!isFollowed) {
        // In a known stream a piece of the frame may be missing, and the next begins inside of it. Else this may be no
        // frame at all.
        const bool isKnown = last_ && last_->Matches(*header);
        const std::size_t found = FindHeader(data.first(bytes), isKnown ? header : std::nullopt);
        if (found < bytes || !isKnown) {
            TakeWaste(found);
            return true;
        }
    }
    if (!format_ && !notes_ && (notes_ = ReadSoundNotes(data.first(bytes)))) {
        notesOffset_ = offset_;
        TakeWaste(bytes);
        return true;
    }
    AddUnit(*header);
    return true;
}

/// The next header behind the first byte, or the end of the data.
std::size_t SoundTrack::FindHeader(std::span<const BYTE> data, const std::optional<SoundHeader>& like) const {
    for (std::size_t i = 1; i + 4 <= data.size(); ++i) {
        const std::optional<SoundHeader> header = read_(data.subspan(i));
        if (header && (!like || header->Matches(*like))) return i;
    }
    return data.size();
}

void SoundTrack::Take(std::size_t bytes) {
    taken_ += bytes;
    offset_ += static_cast<std::int64_t>(bytes);
}

void SoundTrack::TakeWaste(std::size_t bytes) {
    table_.AddWaste(bytes);
    Take(bytes);
    last_.reset();
}

void SoundTrack::AddUnit(const SoundHeader& header, bool canBegin) {
    if (!format_) {
        format_ = header;
        // Most songs begin with silence, which takes hardly any bits.
        if (notes_ && notes_->bitRate > 0) format_->bitRate = notes_->bitRate;
    }
    last_ = header;
    const auto unit = static_cast<std::uint32_t>(table_.units.size());
    if ((++sinceEntry_ >= UnitsBetweenEntries && canBegin) || table_.entries.empty()) {
        UnitEntry entry{NoStart, 0, 0, unit, -1};
        if (trail_.Locate(offset_, entry)) table_.entries.push_back(entry);
        sinceEntry_ = 0;
    }
    const std::int64_t stamp = trail_.TakeStamp(offset_);
    const Frame frame{unit, header.samples, header.rate, stamp, axis_.Agrees(stamp)};
    table_.units.emplace_back(0, UnitUse::Hidden, static_cast<std::uint64_t>(header.bytes));
    Take(static_cast<std::size_t>(header.bytes));
    if (axis_.IsPlaced() && waiting_.empty())
        Place(frame);
    else
        waiting_.push_back(frame);
}

void SoundTrack::PlaceWaiting(bool hasPictures) {
    if (waiting_.empty()) return;
    if (!axis_.IsPlaced()) {
        if (hasPictures) return;
        const auto stamped =
            std::find_if(waiting_.begin(), waiting_.end(), [](const Frame& f) { return f.stamp != NoStamp; });
        const bool hasStamp = stamped != waiting_.end();
        const bool goesOn = hasBegun_ && filmNumber_ == axis_.FilmNumber();
        axis_.Place(hasStamp ? stamped->stamp : 0, goesOn ? EndTicks() : axis_.FilmBegin(),
                    hasStamp && stamped->agrees);
    }
    for (const Frame& frame : std::exchange(waiting_, {})) Place(frame);
}

void SoundTrack::Place(const Frame& frame) {
    const std::int64_t rate = format_->rate;
    const std::int64_t begin = SampleAt(axis_.FilmBegin());
    const std::int64_t length = frame.samples * rate / frame.rate;
    std::vector<Unit>& units = table_.units;
    if (filmNumber_ != axis_.FilmNumber()) {
        // The last film's sound ends where this one begins.
        filmNumber_ = axis_.FilmNumber();
        hasBegun_ = false;
        stretch_ = 0;
        for (std::uint32_t i = frame.unit; i-- > table_.settled && (!units[i].IsShown() || units[i].start >= begin);)
            if (units[i].IsShown()) units[i].use = UnitUse::Hidden;
        lastStart_ = std::min(lastStart_, begin - 1);
        next_ = begin;
    }
    if (frame.stamp != NoStamp) {
        // Without pictures the axis stands still until the film ends.
        const std::int64_t stamped = SampleAt(axis_.TimeOf(frame.stamp, std::max(axis_.Now(), EndTicks())));
        const std::int64_t distance = stamped - next_;
        const bool isOtherCount = std::abs(distance) > SampleAt(LongestGap) && !axis_.HasGapBefore(frame.agrees);
        // Stamps are never exact. Lost frames leave a gap of a whole one at least. Those of uncompressed sound can mean
        // any sample of their packet.
        const std::int64_t slack = length * (IsPcmStream(stream_) ? 3 : 1) / 2;
        const std::int64_t beyond = std::max<std::int64_t>(std::abs(distance) - slack, 0);
        if (!isOtherCount && (!hasBegun_ || std::abs(distance) >= std::max(length, slack))) {
            next_ = stamped;
            remainder_ = 0;
            stretch_ = 0;
        } else if (!isOtherCount) {
            // Less than a frame isn't lost: a recorder had two clocks. Silence in between would be heard as ticking.
            // The further the stamps go, the longer the frames, until both keep the same pace. Where stamps are rare,
            // that takes as many frames as lay between the last two.
            stretch_ = (distance < 0 ? -beyond : beyond) / std::max(StretchParts / 2, sinceStamp_);
        }
        sinceStamp_ = 0;
    }
    next_ += stretch_;
    // Where no more stamps come, the sound goes at its own pace.
    if (++sinceStamp_ > RarestStamps) stretch_ = 0;
    if (!hasBegun_ && notes_ && frame.stamp == NoStamp) next_ -= notes_->delay;
    hasBegun_ = true;
    ++frames_;
    Unit& unit = units[frame.unit];
    unit.start = next_;
    const std::int64_t parts = frame.samples * rate + remainder_;
    next_ += parts / frame.rate;
    remainder_ = parts % frame.rate;
    if (next_ > begin && unit.start > lastStart_) {
        unit.use = UnitUse::Shown;
        lastStart_ = unit.start;
    }
    table_.length = std::max(table_.length, next_);
    for (auto entry = table_.entries.rbegin(); entry != table_.entries.rend() && entry->start == NoStart; ++entry)
        if (entry->unit == frame.unit) entry->start = std::max<std::int64_t>(unit.start, begin);
}

void SoundTrack::LeaveOutPadding() {
    if (notes_ && notes_->frames == frames_) table_.length = std::min(table_.length, next_ - notes_->padding);
}

std::optional<NotedSong> SoundTrack::Noted(std::int64_t filmSize) const {
    if (!notes_ || !format_ || notes_->frames == 0 || notes_->bytes == 0) return std::nullopt;
    const std::int64_t end = notesOffset_ + notes_->bytes;
    if (end > filmSize || filmSize - end > MostBytesBehind) return std::nullopt;
    const std::int64_t samples = notes_->frames * format_->samples - notes_->delay - notes_->padding;
    return NotedSong{std::max<std::int64_t>(samples, 0), end};
}

std::int64_t SoundTrack::SampleAt(std::int64_t ticks) const {
    const std::int64_t rate = format_->rate;
    const std::int64_t seconds = ticks / TicksPerSecond, rest = ticks % TicksPerSecond;
    return seconds * rate + (rest * rate + (rest < 0 ? -1 : 1) * TicksPerSecond / 2) / TicksPerSecond;
}

std::int64_t SoundTrack::EndTicks() const {
    const std::int64_t rate = format_ ? format_->rate : 1;
    return next_ / rate * TicksPerSecond + next_ % rate * TicksPerSecond / rate;
}

void SoundTrack::BeginFilm() {
    End();
    last_.reset();
}

void SoundTrack::End() { TakeFrames(true); }

void SoundTrack::SettleBefore(std::int64_t ticks) {
    const std::uint32_t placed =
        waiting_.empty() ? static_cast<std::uint32_t>(table_.units.size()) : waiting_.front().unit;
    const std::int64_t limit = ticks == NoStart ? NoStart : format_ ? SampleAt(ticks) : 0;
    while (table_.settled < placed && table_.units[table_.settled].start < limit) ++table_.settled;
}
