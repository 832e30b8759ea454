#include "platform/media/mpeg/film_length.h"

#include <algorithm>

#include "platform/media/mpeg/mpeg_index.h"

namespace {

// Where films end: so much is read first, and so much at most when no whole picture lies in it.
constexpr std::int64_t EndingBytes = 1 << 18;
constexpr std::int64_t LongestEndingBytes = 1 << 23;

/// So many bytes tell how fast the clock goes at their place.
constexpr std::int64_t NearBytes = 1 << 17;

/// Places of a file at which its clocks are looked at.
constexpr int Parts = 32;

/// Rests that are read at once: they give exact lengths.
constexpr std::int64_t ShortRestBytes = 1 << 21;

/// Frames or samples in the time of so many stamps.
std::int64_t LengthOf(std::int64_t stamps, const Fraction& rate) {
    const std::int64_t divisor = StampsPerSecond * rate.denominator;
    return (stamps * rate.numerator + divisor / 2) / divisor;
}

std::int64_t StampsBetween(std::int64_t begin, std::int64_t end) { return (end - begin) & (StampCycle - 1); }

/// The first pack from a place on, or else the end.
ProgramItem PackAt(std::int64_t position, FileWindow& file) {
    ProgramItem item = ReadProgramItem(file, position);
    while (item.kind != ProgramItem::Kind::Pack && item.kind != ProgramItem::Kind::End)
        item = ReadProgramItem(file, item.next);
    return item;
}

/// The first pack from a place on whose clock isn't damaged: the next one goes on with it.
ProgramItem ClockAt(std::int64_t position, FileWindow& file) {
    constexpr int mostDamaged = 8;
    ProgramItem pack = PackAt(position, file);
    for (int i = 0; i < mostDamaged && pack.kind == ProgramItem::Kind::Pack; ++i) {
        const ProgramItem next = PackAt(pack.next, file);
        const bool goesOn = StampsBetween(pack.clock, next.clock) * TicksPerStamp <= LongestGap;
        if (next.kind == ProgramItem::Kind::End || goesOn) break;
        pack = next;
    }
    return pack;
}

/// Of a song that was joined to another one.
std::int64_t SamplesFrom(std::int64_t position, const Fraction& rate, FileWindow& file) {
    MpegIndex rest(MpegIndex::Kind::Sound, position);
    rest.ReadWhole(file);
    const std::vector<MpegIndex::Stream> streams = rest.ReadStreams(file);
    return streams.empty() ? 0 : rest.Length(0) * rate.numerator / streams[0].sound->rate;
}

}  // namespace

std::int64_t FilmLengths::Find(std::size_t stream, const MpegFilm::Stream& facts, FileWindow& file) {
    const std::int64_t size = fileSize_ - begin_;
    if (size - index_.BytesRead() <= ShortRestBytes) {
        index_.ReadWhole(file);
        return index_.Length(stream);
    }
    if (const std::optional<NotedSong> song = index_.Noted(stream, size))
        return song->samples + SamplesFrom(begin_ + song->bytes, facts.rate, file);
    index_.ReadSample(file);
    const Fraction& rate = facts.rate;
    const auto estimated =
        static_cast<std::int64_t>(static_cast<double>(index_.Length(stream)) * static_cast<double>(size) /
                                  static_cast<double>(index_.BytesRead()));
    if (const std::optional<std::int64_t> stamps = StampsBetweenEnds(facts.number, file)) {
        const std::int64_t expected = estimated * rate.denominator * StampsPerSecond / rate.numerator;
        return LengthOf(std::max(*stamps, StampsAcrossJoints(*stamps, expected, file)), rate);
    }
    // Streams without time stamps go on as they began, or say themselves where they are.
    const std::int64_t counted = facts.isPictures ? LengthFromNumbers(file).value_or(0) : 0;
    const bool isPlausible = counted > estimated / 4 && counted / 4 < estimated;
    return isPlausible ? counted : estimated;
}

/// The end of the file may belong to another film than its begin. Where the time between the two doesn't suit the
/// bytes, the clocks at some places in the file tell more. A part in which the clock leaps lasts as long as its bytes
/// do elsewhere; `expected` is what the whole lasts if it goes on as it begins. 0 where all is one film.
std::int64_t FilmLengths::StampsAcrossJoints(std::int64_t stamps, std::int64_t expected, FileWindow& file) const {
    const ProgramItem first = ClockAt(0, file);
    if (first.bytesPerSecond == 0) return 0;
    const std::int64_t least = fileSize_ / first.bytesPerSecond * StampsPerSecond * 9 / 10;
    const std::int64_t before = StampsBetween(first.clock, ClockAt(fileSize_ / 2, file).clock);
    const bool isEven = before < (stamps - before) * 2 && stamps - before < before * 2;
    if (stamps >= least && stamps * 4 / 3 >= expected && isEven) return 0;

    int leaps = 0;
    std::int64_t sum = 0, usual = expected / Parts, last = first.clock;
    for (int i = 1; i <= Parts; ++i) {
        const ProgramItem next = ClockAt((fileSize_ - EndingBytes) / Parts * i, file);
        if (next.kind == ProgramItem::Kind::End) return 0;
        const std::int64_t length = StampsBetween(last, next.clock);
        last = next.clock;
        const bool isOneFilm = length >= least / Parts && length <= std::max(usual, least / Parts) * 8;
        if (isOneFilm)
            usual = length;
        else
            ++leaps;
        sum += isOneFilm ? length : usual;
    }
    // Between many short films the clock also goes on by chance, and not as far as the bytes do.
    return leaps <= Parts / 8 ? sum : StampsBySpeed(file).value_or(sum);
}

/// What the whole lasts at the speeds that the clock has at some places.
std::optional<std::int64_t> FilmLengths::StampsBySpeed(FileWindow& file) const {
    double time = 0, bytes = 0;
    for (int i = 0; i < Parts; ++i) {
        const ProgramItem begin = ClockAt((fileSize_ - NearBytes) / Parts * i, file);
        const ProgramItem end = ClockAt(begin.position + NearBytes, file);
        const std::int64_t length = StampsBetween(begin.clock, end.clock);
        if (end.kind == ProgramItem::Kind::End || length > StampCycle / 2) continue;
        time += static_cast<double>(length);
        bytes += static_cast<double>(end.position - begin.position);
    }
    if (bytes <= 0) return std::nullopt;
    return static_cast<std::int64_t>(time / bytes * static_cast<double>(fileSize_));
}

/// What the last bytes of the file hold.
MpegIndex& FilmLengths::Ending(std::int64_t bytes, FileWindow& file) {
    if (!ending_ || bytes > EndingBytes) {
        const auto kind = index_.IsProgram() ? MpegIndex::Kind::Program : MpegIndex::Kind::Pictures;
        ending_ = std::make_unique<MpegIndex>(kind, fileSize_ - bytes);
        ending_->ReadWhole(file);
    }
    return *ending_;
}

/// Groups of pictures tell the time at which they show.
std::optional<std::int64_t> FilmLengths::LengthFromNumbers(FileWindow& file) {
    const std::optional<std::int64_t> begin = index_.FirstNumber();
    std::optional<std::int64_t> end;
    for (std::int64_t bytes = EndingBytes; begin && !end && bytes <= std::min(LongestEndingBytes, fileSize_);
         bytes *= 2)
        end = Ending(bytes, file).FirstNumber();
    if (!end) return std::nullopt;
    return *end - *begin + ending_->Length(0);
}

std::optional<std::int64_t> FilmLengths::StampsBetweenEnds(int number, FileWindow& file) {
    const std::optional<std::int64_t> begin = index_.BeginStamp(file);
    std::optional<std::int64_t> end;
    for (std::int64_t bytes = EndingBytes; begin && !end && bytes <= std::min(LongestEndingBytes, fileSize_);
         bytes *= 2)
        end = Ending(bytes, file).EndStamp(number);
    if (!end) return std::nullopt;
    // The end of another film may have smaller stamps than the begin of this.
    const std::int64_t stamps = StampsBetween(*begin, *end);
    return stamps > StampCycle / 2 ? 0 : stamps;
}
