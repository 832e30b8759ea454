#include "platform/media/mpeg/mpeg_index.h"

#include <algorithm>
#include <mutex>

#include "platform/media/ffmpeg/ffmpeg.h"

namespace {

constexpr std::int64_t StepBytes = 1 << 17;
constexpr std::size_t ElementaryBytes = 1 << 16;

// How far streams are looked for: when sound and pictures were found, and when not. A silent title may come first.
constexpr std::int64_t UsualHeadBytes = 1 << 20;
constexpr std::int64_t LongestHeadBytes = 1 << 24;

/// So much sound may lie in front of the first whole picture.
constexpr std::int64_t LongestWaitBytes = 1 << 23;

/// Damage can look like a packet of a stream that isn't there.
constexpr int FewestPackets = 3;

/// Packets of protected discs, which are clear at their beginning. Damage can look like a few of them.
constexpr int FewestScrambled = 64;
constexpr std::size_t ClearBytes = 128;

/// Sound may end up to so much later than the pictures just by the way in which a film was written.
constexpr std::int64_t LongestTail = TicksPerSecond;

/// The next picture is looked for so far behind a leap of the clock.
constexpr std::int64_t LongestSearchBytes = 1 << 20;

/// Films that are whole count from their beginning, but for the time that players get to load the first data.
constexpr std::int64_t LatestFirstClock = StampsPerSecond;

/// So many more time stamps of a stream were near the clock than far from it, at most.
constexpr int MostTrust = 8;

/// 300 hours of film; only damaged or hostile files have more.
constexpr std::size_t MostUnits = std::size_t{1} << 25;

std::int64_t StampDistance(std::int64_t from, std::int64_t to) {
    const std::int64_t distance = (to - from) & (StampCycle - 1);
    return distance >= StampCycle / 2 ? distance - StampCycle : distance;
}

}  // namespace

MpegIndex::MpegIndex(Kind kind, std::int64_t begin)
    : kind_(kind), begin_(begin), position_(begin), filmPosition_(begin) {
    if (kind == Kind::Pictures) AddTrack(FirstPictureStream);
    if (kind == Kind::Sound) AddTrack(FirstSoundStream);
}

template <typename Ready>
void MpegIndex::ReadUntil(FileWindow& file, Ready isReady) {
    const auto isDone = [&] {
        std::lock_guard guard(data_);
        return isComplete_ || isReady();
    };
    while (!isDone()) {
        std::lock_guard guard(scanning_);
        // Another reader may have been here meanwhile.
        if (!isDone()) Extend(file);
    }
}

void MpegIndex::Extend(FileWindow& file) {
    const std::int64_t end = position_ + StepBytes;
    while (position_ < end) {
        if (kind_ != Kind::Program) {
            const std::span<const BYTE> data = file.At(position_, ElementaryBytes);
            std::lock_guard guard(data_);
            if (data.empty()) return End();
            Track& track = *tracks_.front();
            track.pictures ? track.pictures->Add(data, position_, NoStamp) : track.sound->Add(data, position_, NoStamp);
            position_ += static_cast<std::int64_t>(data.size());
            continue;
        }
        ProgramItem item = ReadProgramItem(file, position_);
        if (item.kind == ProgramItem::Kind::Pack && IsClockDamaged(file, item)) item.clock = lastClock_;
        const bool isLeap = item.kind == ProgramItem::Kind::Pack && IsLeap(item.clock);
        const bool goesOn = isLeap && GoesOn(file, item.next);
        const bool standsIn = StandsIn(file, item);
        const std::span<const BYTE> payload =
            item.size > 0 ? file.At(item.payload, item.size) : std::span<const BYTE>();
        std::lock_guard guard(data_);
        if (item.kind == ProgramItem::Kind::End) return End();
        if (isLeap) goesOn ? BeginCount() : BeginFilm();
        AddProgramItem(item, payload.first(std::min<std::size_t>(payload.size(), item.size)), standsIn);
        position_ = item.next;
    }
    std::lock_guard guard(data_);
    Settle();
}

void MpegIndex::AddProgramItem(const ProgramItem& item, std::span<const BYTE> payload, bool standsIn) {
    if (item.kind == ProgramItem::Kind::Pack) {
        if (lastClock_ == NoStamp) awaitsSoundBegin_ = item.clock < LatestFirstClock;
        lastClock_ = item.clock;
        return axis_.SetClock(item.clock);
    }
    if (item.kind != ProgramItem::Kind::Packet) return;
    Track* track = standsIn ? FirstSound() : FindTrack(item.stream);
    if (!track) {
        // What only a later recording has isn't the film's own.
        if (areStreamsKnown_ || (axis_.FilmNumber() > 0 && FirstSound() && HasPictures())) return;
        track = &AddTrack(item.stream);
    }
    if (track->pictures && item.isScrambled) CheckProtection(payload);
    if (track->sound && track->sound->Stream() != item.stream) track->sound->ChangeTo(item.stream);
    if (track->sound && awaitsSoundBegin_ && item.stamp != NoStamp) {
        axis_.SetSoundBegin(item.stamp);
        awaitsSoundBegin_ = false;  // it was asked for once
    }
    const bool hasStartCode = payload.size() > 3 && payload[0] == 0 && payload[1] == 0 && payload[2] <= 1;
    track->isSure |= ++track->packets >= FewestPackets || (track->pictures && hasStartCode);
    if (track->table.units.size() > MostUnits) throw MediaFailure{AVERROR(ENOMEM)};
    // Stamps that stand still, as some recorders and repairs leave them, tell no time.
    std::int64_t stamp = item.stamp == track->lastStamp ? NoStamp : item.stamp;
    if (stamp != NoStamp) track->lastStamp = stamp;
    // Nor do those far from the clock, where most are near it.
    if (stamp != NoStamp) {
        const bool agrees = axis_.Agrees(stamp);
        track->trust = std::clamp(track->trust + (agrees ? 1 : -1), 0, MostTrust);
        if (!agrees && track->trust > 0) stamp = NoStamp;
    }
    track->pictures ? track->pictures->Add(payload, item.position, stamp)
                    : track->sound->Add(payload, item.position, stamp);
}

/// Copying programs make pictures readable and may leave the marks. Most packets of readable ones have a start code.
void MpegIndex::CheckProtection(std::span<const BYTE> pictures) {
    constexpr BYTE startCode[] = {0, 0, 1};
    const bool isReadable =
        !std::ranges::search(pictures.subspan(std::min(ClearBytes, pictures.size())), startCode).empty();
    scrambled_ = std::max(scrambled_ + (isReadable ? -1 : 1), 0);
    if (scrambled_ >= FewestScrambled) throw MediaFailure{AVERROR(ENOKEY)};
}

/// A clock that goes back or leaps belongs to another film, or to a recorder that set it anew.
bool MpegIndex::IsLeap(std::int64_t clock) const {
    constexpr std::int64_t slack = StampsPerSecond / 20;
    const std::int64_t distance = lastClock_ == NoStamp ? 0 : StampDistance(lastClock_, clock);
    return distance < -slack || distance * TicksPerStamp > LongestGap;
}

/// A clock that leaps away is damaged where one of the next goes on from before.
bool MpegIndex::IsClockDamaged(FileWindow& file, const ProgramItem& pack) const {
    constexpr int mostDamaged = 8;
    if (lastClock_ == NoStamp || std::abs(StampDistance(lastClock_, pack.clock)) * TicksPerStamp <= LongestGap)
        return false;
    int packs = 0;
    for (ProgramItem next = pack; packs < mostDamaged && next.next < pack.next + LongestSearchBytes;) {
        next = ReadProgramItem(file, next.next);
        if (next.kind == ProgramItem::Kind::End) break;
        if (next.kind != ProgramItem::Kind::Pack) continue;
        if (!IsLeap(next.clock)) return true;
        ++packs;
    }
    return false;
}

/// Whether the next picture belongs to the group of the last one, whatever the clock says.
bool MpegIndex::GoesOn(FileWindow& file, std::int64_t position) {
    const auto track =
        std::find_if(tracks_.begin(), tracks_.end(), [](const auto& t) { return t->pictures && t->IsKnown(); });
    if (track == tracks_.end()) return false;
    if (position > picturePosition_) FindPicture(file, position, (*track)->number);
    return nextPicture_ && (*track)->pictures->IsFollowedBy(*nextPicture_);
}

/// Finds the headers of a stream's next picture.
void MpegIndex::FindPicture(FileWindow& file, std::int64_t position, int stream) {
    const std::int64_t end = position + LongestSearchBytes;
    std::vector<BYTE> bytes;
    std::size_t searched = 0;
    nextPicture_.reset();
    for (picturePosition_ = position; picturePosition_ < end && !nextPicture_;) {
        const ProgramItem item = ReadProgramItem(file, picturePosition_);
        if (item.kind == ProgramItem::Kind::End) return;
        picturePosition_ = item.next;
        if (item.kind != ProgramItem::Kind::Packet || item.stream != stream || item.size == 0) continue;
        const std::span<const BYTE> payload = file.At(item.payload, item.size);
        bytes.insert(bytes.end(), payload.begin(), payload.begin() + std::min<std::size_t>(payload.size(), item.size));
        nextPicture_ = FindPictureHeaders(bytes, searched);
    }
}

/// The recordings of a disc can have their sound in different codings. Where the first sound of the film is missing,
/// one that wasn't there before takes its place.
bool MpegIndex::StandsIn(FileWindow& file, const ProgramItem& item) {
    const bool isFirstRecording = !areStreamsKnown_ && axis_.FilmNumber() == 0;
    if (item.kind != ProgramItem::Kind::Packet || isFirstRecording || item.position < soundPosition_) return false;
    if (!IsReadableSound(item.stream) || FindTrack(item.stream)) return false;
    const Track* first = FirstSound();
    if (!first) return false;
    for (ProgramItem next = item; next.next < item.next + LongestSearchBytes;) {
        next = ReadProgramItem(file, next.next);
        if (next.kind == ProgramItem::Kind::End) break;
        const std::int64_t time = next.kind == ProgramItem::Kind::Pack ? StampDistance(lastClock_, next.clock) : 0;
        if (time < 0 || time > StampsPerSecond) break;
        if (next.kind != ProgramItem::Kind::Packet || FindTrack(next.stream) != first) continue;
        soundPosition_ = next.position;
        return false;
    }
    return true;
}

void MpegIndex::BeginFilm() {
    for (const auto& track : tracks_) {
        if (track->pictures) track->pictures->BeginFilm();
        if (track->sound) track->sound->BeginFilm();
    }
    for (const auto& track : tracks_)
        if (track->sound) track->sound->PlaceWaiting(false);
    AwaitSound();
    Settle();
    axis_.BeginFilm();
    for (const auto& track : tracks_) {
        track->ownAxis.BeginFilm();
        track->lastStamp = NoStamp;
    }
    filmPosition_ = position_;
}

/// The last picture stays while a film is only heard, as slides do.
void MpegIndex::AwaitSound() {
    for (const auto& track : tracks_) {
        const std::int64_t end = track->sound ? track->sound->EndTicks() : 0;
        if (end > axis_.Now() + (HasPictures() ? LongestTail : 0)) axis_.MoveTo(end);
    }
    for (const auto& track : tracks_)
        if (track->pictures) track->pictures->StayUntilNow();
}

void MpegIndex::BeginCount() {
    Settle();
    axis_.BeginCount();
    for (const auto& track : tracks_) {
        track->ownAxis.BeginCount();
        track->lastStamp = NoStamp;
        if (track->pictures) track->pictures->BeginCount();
        if (track->sound) track->sound->BeginCount();
    }
}

void MpegIndex::End() {
    for (const auto& track : tracks_) {
        if (track->pictures) track->pictures->End();
        if (track->sound) track->sound->End();
    }
    isComplete_ = true;
    Settle();
    AwaitSound();
    for (const auto& track : tracks_) {
        if (track->sound) track->sound->LeaveOutPadding();
        track->table.units.shrink_to_fit();
    }
}

void MpegIndex::Settle() {
    const bool waits =
        !isComplete_ && position_ - filmPosition_ < LongestWaitBytes && (HasPictures() || !areStreamsKnown_);
    const std::int64_t settled = isComplete_ || (areStreamsKnown_ && !HasPictures()) ? NoStart : axis_.Now();
    for (const auto& track : tracks_) {
        if (!track->sound || !track->sound->Format()) continue;
        track->sound->PlaceWaiting(waits);
        track->sound->SettleBefore(settled);
    }
    if (!beginStamp_ && axis_.IsPlaced() && axis_.FilmNumber() == 0 && lastClock_ != NoStamp)
        beginStamp_ = axis_.StampOf(0);
}

MpegIndex::Track* MpegIndex::FindTrack(int number) {
    const auto found = std::find_if(tracks_.begin(), tracks_.end(), [&](const auto& track) {
        return track->number == number || (track->sound && track->sound->Stream() == number);
    });
    return found == tracks_.end() ? nullptr : found->get();
}

MpegIndex::Track* MpegIndex::FirstSound() {
    const auto found = std::find_if(tracks_.begin(), tracks_.end(),
                                    [](const auto& track) { return track->sound && track->IsKnown(); });
    return found == tracks_.end() ? nullptr : found->get();
}

MpegIndex::Track& MpegIndex::AddTrack(int number) {
    const bool isFurther =
        std::any_of(tracks_.begin(), tracks_.end(), [](const auto& track) { return track->pictures.has_value(); });
    Track& track = *tracks_.emplace_back(std::make_unique<Track>());
    track.number = number;
    if (IsPictureStream(number))
        track.pictures.emplace(track.table, isFurther ? track.ownAxis : axis_);
    else
        track.sound.emplace(track.table, axis_, number);
    return track;
}

bool MpegIndex::HasPictures() const {
    return std::any_of(tracks_.begin(), tracks_.end(),
                       [](const auto& track) { return track->pictures && track->IsKnown(); });
}

bool MpegIndex::AreStreamsFound() const {
    const bool hasKnown =
        std::any_of(tracks_.begin(), tracks_.end(), [](const auto& track) { return track->IsKnown(); });
    const bool hasSound =
        std::any_of(tracks_.begin(), tracks_.end(), [](const auto& track) { return track->sound.has_value(); });
    const bool hasBoth = hasSound && HasPictures();
    return position_ - begin_ >= (hasBoth ? UsualHeadBytes : LongestHeadBytes) || (kind_ != Kind::Program && hasKnown);
}

std::vector<MpegIndex::Stream> MpegIndex::ReadStreams(FileWindow& file) {
    ReadUntil(file, [this] { return areStreamsKnown_ || AreStreamsFound(); });
    std::lock_guard guard(data_);
    if (!areStreamsKnown_) {
        hasUnreadablePictures_ = AreUnreadable(true);
        hasUnreadableSound_ = AreUnreadable(false);
        std::erase_if(tracks_, [](const auto& track) { return !track->IsKnown(); });
        // The film's own sound has the lowest number. Any may come first, above all where a disc's film goes on in
        // another file. Those of one number stay in the order of the file.
        const auto place = [](const auto& track) { return track->pictures ? -1 : SoundNumber(track->number); };
        std::ranges::stable_sort(tracks_, {}, place);
        areStreamsKnown_ = true;
        Settle();
    }
    std::vector<Stream> streams;
    for (const auto& track : tracks_)
        streams.push_back({track->number, track->pictures ? track->pictures->Format() : SequenceHeader{},
                           track->sound ? track->sound->Format() : std::nullopt});
    return streams;
}

bool MpegIndex::AreUnreadable(bool arePictures) const {
    bool areThere = false;
    for (const auto& track : tracks_) {
        if (track->pictures.has_value() != arePictures) continue;
        if (track->IsKnown()) return false;
        areThere |= track->isSure;
    }
    return areThere;
}

bool MpegIndex::HasUnreadable(bool arePictures) {
    std::lock_guard guard(data_);
    return arePictures ? hasUnreadablePictures_ : hasUnreadableSound_;
}

std::optional<Unit> MpegIndex::UnitAt(std::size_t stream, std::uint32_t unit, FileWindow& file) {
    const UnitTable& table = tracks_[stream]->table;
    ReadUntil(file, [&] { return unit < table.settled; });
    std::lock_guard guard(data_);
    if (unit >= table.units.size()) return std::nullopt;
    return table.units[unit];
}

std::optional<UnitEntry> MpegIndex::EntryFor(std::size_t stream, std::int64_t position, FileWindow& file) {
    const Track& track = *tracks_[stream];
    const UnitTable& table = track.table;
    ReadUntil(file, [&] {
        if (track.pictures) return table.length > position;
        return table.settled > 0 && table.units[table.settled - 1].start > position;
    });
    std::lock_guard guard(data_);
    if (table.entries.empty() || position >= table.length) return std::nullopt;
    const auto behind =
        std::upper_bound(table.entries.begin(), table.entries.end(), position,
                         [](std::int64_t wanted, const UnitEntry& entry) { return wanted < entry.start; });
    return behind == table.entries.begin() ? *behind : *std::prev(behind);
}

UnitEntry MpegIndex::EntryBefore(std::size_t stream, std::uint32_t unit) {
    std::lock_guard guard(data_);
    const std::vector<UnitEntry>& entries = tracks_[stream]->table.entries;
    const auto behind =
        std::upper_bound(entries.begin(), entries.end(), unit,
                         [](std::uint32_t wanted, const UnitEntry& entry) { return wanted < entry.unit; });
    return behind == entries.begin() ? *behind : *std::prev(behind);
}

std::vector<BYTE> MpegIndex::Sequence(std::size_t stream, std::int32_t number) {
    std::lock_guard guard(data_);
    return number < 0 ? std::vector<BYTE>() : tracks_[stream]->table.sequences[static_cast<std::size_t>(number)];
}

int MpegIndex::PacketsOf(std::size_t stream, std::uint32_t unit) {
    std::lock_guard guard(data_);
    const Track& track = *tracks_[stream];
    const std::vector<UnitTable::Change>& changes = track.table.changes;
    const auto next = std::ranges::upper_bound(changes, unit, {}, &UnitTable::Change::unit);
    return next == changes.begin() ? track.number : std::prev(next)->stream;
}

void MpegIndex::ReadSample(FileWindow& file) {
    ReadUntil(file, [this] { return position_ - begin_ >= UsualHeadBytes; });
}

void MpegIndex::ReadWhole(FileWindow& file) {
    ReadUntil(file, [] { return false; });
}

std::int64_t MpegIndex::Length(std::size_t stream) {
    std::lock_guard guard(data_);
    return tracks_[stream]->table.length;
}

std::optional<NotedSong> MpegIndex::Noted(std::size_t stream, std::int64_t filmSize) {
    std::lock_guard guard(data_);
    const std::optional<SoundTrack>& sound = tracks_[stream]->sound;
    return sound && kind_ == Kind::Sound ? sound->Noted(filmSize) : std::nullopt;
}

bool MpegIndex::IsComplete() {
    std::lock_guard guard(data_);
    return isComplete_;
}

std::int64_t MpegIndex::BytesRead() {
    std::lock_guard guard(data_);
    return position_ - begin_;
}

std::optional<std::int64_t> MpegIndex::BeginStamp(FileWindow& file) {
    ReadUntil(file, [this] { return beginStamp_ || position_ > LongestWaitBytes || kind_ != Kind::Program; });
    std::lock_guard guard(data_);
    return beginStamp_;
}

std::optional<std::int64_t> MpegIndex::EndStamp(int number) {
    std::lock_guard guard(data_);
    const Track* track = FindTrack(number);
    if (!track && !IsPictureStream(number)) track = FirstSound();
    if (!track || !track->IsKnown() || !axis_.IsPlaced() || track->table.length == 0) return std::nullopt;
    if (track->pictures) return axis_.StampOf(axis_.Now());
    return axis_.StampOf(track->table.length * TicksPerSecond / track->sound->Format()->rate);
}

std::optional<std::int64_t> MpegIndex::FirstNumber() {
    std::lock_guard guard(data_);
    return tracks_.empty() || !tracks_.front()->pictures ? std::nullopt : tracks_.front()->pictures->FirstNumber();
}

std::size_t MpegIndex::MemoryBytes() {
    std::lock_guard guard(data_);
    std::size_t bytes = sizeof(*this);
    for (const auto& track : tracks_) {
        bytes += sizeof(*track) + track->table.units.capacity() * sizeof(Unit) +
                 track->table.entries.capacity() * sizeof(UnitEntry);
        for (const std::vector<BYTE>& sequence : track->table.sequences) bytes += sequence.capacity();
    }
    return bytes;
}
