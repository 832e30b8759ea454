#include "platform/media/quicktime/edits.h"

#include <algorithm>
#include <cmath>

#include "platform/media/quicktime/codes.h"
#include "platform/media/quicktime/header_times.h"

namespace {

// What goes beyond is damage.
constexpr double FastestRate = 100;
constexpr double LongestTime = 1e8;  ///< in seconds

/// Whether each picture stays long enough that one is missed which begins before the film does. FFmpeg hides it.
bool HasSlides(Atoms& atoms, const Atom& track, const Atom& header) {
    constexpr double shortest = 0.5;  // in seconds
    const std::optional<Atom> sizes =
        atoms.Find(track, {MovieCode("mdia"), MovieCode("minf"), MovieCode("stbl"), MovieCode("stsz")});
    if (!sizes) return false;
    const auto pictures = static_cast<double>(atoms.Number(sizes->begin + 8));
    return pictures > 0 && LengthOf(atoms, header) / pictures > shortest;
}

/// On the track's own clock. Where pictures are stored in another order, the first one comes later than at zero.
std::uint64_t FirstPicture(Atoms& atoms, const Atom& track) {
    const std::optional<Atom> delays =
        atoms.Find(track, {MovieCode("mdia"), MovieCode("minf"), MovieCode("stbl"), MovieCode("ctts")});
    return delays ? atoms.Number(delays->begin + TableHeader + 4) : 0;
}

std::shared_ptr<const TrackEdits> EditsOf(Atoms& atoms, const Atom& track, const Atom& film) {
    constexpr double moment = 0.001;
    const std::optional<Atom> list = atoms.Find(track, {MovieCode("edts"), MovieCode("elst")});
    const std::optional<Atom> header = atoms.Find(track, {MovieCode("mdia"), MovieCode("mdhd")});
    if (!list || !header || atoms.Number(list->begin - 4) != list->type) return nullptr;
    const double unit = UnitOf(atoms, *header), filmUnit = UnitOf(atoms, film);
    const std::size_t bytes = atoms.Number(list->begin, 1) == 1 ? 8 : 4;
    const auto row = static_cast<std::int64_t>(bytes * 2 + 4);
    // Some writers leave room for more behind the last one.
    const std::int64_t rows = list->begin + TableHeader;
    const std::int64_t end = std::min(rows + row * static_cast<std::int64_t>(atoms.Number(list->begin + 4)), list->end);

    auto found = std::make_shared<TrackEdits>(TrackEdits{.place = list->begin - 4});
    const std::uint64_t first = FirstPicture(atoms, track);
    bool isStretched = false, hasPaused = false, pauses = false, moves = false, isCut = false, returns = false;
    for (std::int64_t place = rows; place + row <= end; place += row) {
        const double length = static_cast<double>(atoms.Number(place, bytes)) * filmUnit;
        const std::uint64_t media = atoms.Number(place + static_cast<std::int64_t>(bytes), bytes);
        const bool isPause = media == (bytes == 8 ? UINT64_MAX : UINT32_MAX);
        const double rate = static_cast<std::int32_t>(atoms.Number(place + row - 4)) / 65536.0;
        const double begin = found->parts.empty() ? 0 : found->Length();
        Edit edit{begin, begin + length, isPause ? 0 : static_cast<double>(media) * unit, rate};
        if (rate < 0 || rate > FastestRate || std::max(edit.end, edit.media) > LongestTime) return nullptr;
        if (length <= 0) continue;
        if (isPause) {
            // What was there stays, and what comes first is there from the beginning.
            if (!found->parts.empty()) edit.media = std::max(found->parts.back().MediaAt(begin) - moment, 0.0);
            edit.rate = 0;
            hasPaused = moves;
        } else {
            if (!moves && !found->parts.empty()) found->parts.front().media = edit.media;
            returns |= moves && edit.media < found->parts.back().MediaAt(begin) - moment;
            isStretched |= rate != 1;
            isCut |= media > first;
            pauses |= hasPaused;
            moves |= rate > 0;
        }
        found->parts.push_back(edit);
    }
    // What lasts longer than the film is damage.
    const bool repeats = returns && found->Length() > LengthOf(atoms, *header) + moment &&
                         found->Length() < LengthOf(atoms, film) + 1;
    // Some writers leave the rate out.
    const bool isMisread = isStretched || pauses || repeats || (isCut && HasSlides(atoms, track, *header));
    return moves && isMisread ? found : nullptr;
}

RoundedEnd RoundedEndOf(Atoms& atoms, const Atom& track, const Atom& film) {
    const std::optional<Atom> list = atoms.Find(track, {MovieCode("edts"), MovieCode("elst")});
    const std::optional<Atom> header = atoms.Find(track, {MovieCode("mdia"), MovieCode("mdhd")});
    const bool isSound = atoms.Find(track, {MovieCode("mdia"), MovieCode("minf"), MovieCode("smhd")}).has_value();
    if (!isSound || !list || !header || atoms.Number(list->begin + 4) != 1) return {};
    const std::size_t bytes = atoms.Number(list->begin, 1) == 1 ? 8 : 4;
    const std::int64_t row = list->begin + TableHeader;
    const std::uint64_t length = atoms.Number(row, bytes);
    const std::uint64_t media = atoms.Number(row + static_cast<std::int64_t>(bytes), bytes);
    const double unit = UnitOf(atoms, film);
    const double end = LengthOf(atoms, *header) - static_cast<double>(media) * UnitOf(atoms, *header);
    if (end <= 0 || end > LongestTime || std::abs(end - static_cast<double>(length) * unit) >= unit) return {};
    return {end, {row, StoredNumber(length + 1, bytes)}};
}

}  // namespace

std::vector<Edit>::const_iterator TrackEdits::At(double time) const {
    const auto next = std::ranges::upper_bound(parts, time, {}, &Edit::begin);
    return next == parts.begin() ? next : std::prev(next);
}

std::vector<std::int64_t> TrackEdits::InFilm(const std::vector<std::int64_t>& times, double unit) const {
    constexpr std::size_t most = 10'000'000;  // damaged lists can show a long film thousands of times
    std::vector<std::int64_t> shown;
    for (const Edit& part : parts) {
        shown.push_back(std::llround(part.begin / unit));
        if (part.rate == 0) continue;
        const auto first = std::ranges::upper_bound(times, std::llround(part.media / unit));
        const auto last = std::lower_bound(first, times.end(), std::llround(part.MediaAt(part.end) / unit));
        for (auto time = first; time < last && shown.size() < most; ++time)
            shown.push_back(
                std::llround((part.begin + (static_cast<double>(*time) * unit - part.media) / part.rate) / unit));
    }
    return shown;
}

std::vector<std::shared_ptr<const TrackEdits>> FindEdits(Atoms& movie) {
    const std::optional<Atom> header = movie.Find(movie.Whole(), {MovieCode("moov"), MovieCode("mvhd")});
    if (!header) return {};
    std::vector<std::shared_ptr<const TrackEdits>> edits;
    for (const Atom& track : movie.Tracks()) edits.push_back(EditsOf(movie, track, *header));
    return edits;
}

std::vector<RoundedEnd> FindRoundedEnds(Atoms& movie) {
    const std::optional<Atom> header = movie.Find(movie.Whole(), {MovieCode("moov"), MovieCode("mvhd")});
    // Fragments go on behind what the header says.
    if (!header || movie.Find(movie.Whole(), {MovieCode("moov"), MovieCode("mvex")})) return {};
    std::vector<RoundedEnd> ends;
    for (const Atom& track : movie.Tracks()) ends.push_back(RoundedEndOf(movie, track, *header));
    return ends;
}
