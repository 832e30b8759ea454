#include "platform/media/quicktime/fragments.h"

#include <algorithm>
#include <utility>

#include "platform/media/ffmpeg/ffmpeg.h"
#include "platform/media/quicktime/codes.h"
#include "platform/media/quicktime/header_times.h"

namespace {

FilePatch WithoutLength(Atoms& atoms, const Atom& header) {
    const HeaderTimes times = TimesIn(atoms, header);
    return {times.length, std::vector<BYTE>(times.lengthBytes)};
}

FilePatch WithoutName(const Atom& atom) { return {atom.begin - 4, {'f', 'r', 'e', 'e'}}; }

/// Whether an index of fragments names some that aren't there.
bool LeadsBeyond(Atoms& atoms, const Atom& index, std::int64_t end) {
    constexpr std::int64_t rowBytes = 12;
    const bool isLong = atoms.Number(index.begin, 1) == 1;
    const std::int64_t distance = index.begin + (isLong ? 20 : 16), rows = distance + (isLong ? 12 : 8);
    std::uint64_t place = static_cast<std::uint64_t>(index.end) + atoms.Number(distance, isLong ? 8 : 4);
    for (std::int64_t row = rows; row + rowBytes <= index.end; row += rowBytes) place += atoms.Number(row) & INT32_MAX;
    return std::cmp_greater(place, end);
}

/// Those of a movie that has nothing but fragments.
FilePatches StatedLengths(Atoms& atoms, const Atom& movie) {
    FilePatches hidden;
    if (const std::optional<Atom> header = atoms.Find(movie, {MovieCode("mvhd")}))
        hidden.push_back(WithoutLength(atoms, *header));
    for (const Atom& track : atoms.Tracks()) {
        const std::optional<Atom> header = atoms.Find(track, {MovieCode("mdia"), MovieCode("mdhd")});
        const std::optional<Atom> times =
            atoms.Find(track, {MovieCode("mdia"), MovieCode("minf"), MovieCode("stbl"), MovieCode("stts")});
        if (!header || !times || atoms.Number(times->begin + 4) > 0) return {};
        hidden.push_back(WithoutLength(atoms, *header));
    }
    return hidden;
}

/// The numbers from which the tracks of a fragment count the places of their data, in bytes from the file's beginning.
struct Bases {
    std::vector<std::int64_t> places;    ///< of the numbers
    std::int64_t firstData = INT64_MAX;  ///< where the first data are by them
};

/// None where a track counts from the fragment itself.
Bases BasesOf(Atoms& atoms, const Atom& fragment) {
    constexpr std::uint64_t hasOwnPlace = 1;  // in the headers of tracks, and of the runs in them
    Bases bases;
    for (const Atom& track : atoms.In(fragment)) {
        if (track.type != MovieCode("traf")) continue;
        const std::optional<Atom> header = atoms.Find(track, {MovieCode("tfhd")});
        const std::optional<Atom> run = atoms.Find(track, {MovieCode("trun")});
        if (!header || !run || !(atoms.Number(header->begin) & hasOwnPlace)) return {};
        const bool isFurther = atoms.Number(run->begin) & hasOwnPlace;
        const auto distance = static_cast<std::int32_t>(isFurther ? atoms.Number(run->begin + TableHeader) : 0);
        bases.places.push_back(header->begin + 8);
        const auto base = static_cast<std::int64_t>(atoms.Number(bases.places.back(), 8));
        bases.firstData = std::min(bases.firstData, av_sat_add64(base, distance));
    }
    return bases;
}

/// Whether the first fragment leads in front of its own data, and not to any others.
bool LeadsAstray(Atoms& atoms) {
    const std::vector<Atom> begin = atoms.In(atoms.Whole(), MovieCode("moof"));
    if (begin.empty() || begin.back().type != MovieCode("moof")) return false;
    const std::int64_t place = BasesOf(atoms, begin.back()).firstData;
    return place < begin.back().end && std::ranges::none_of(begin, [&](const Atom& atom) {
               return atom.type == MovieCode("mdat") && place >= atom.begin && place < atom.end;
           });
}

}  // namespace

FilePatches HiddenLengths(Atoms& movie) {
    const std::optional<Atom> header = movie.Find(movie.Whole(), {MovieCode("moov")});
    const bool hasFragments = header && movie.Find(*header, {MovieCode("mvex")});
    FilePatches hidden = hasFragments ? StatedLengths(movie, *header) : FilePatches();
    std::vector<Atom> last;
    bool isBehindFragment = false, isNext = false;
    for (const Atom& atom : movie.In(movie.Whole())) {
        if (atom.type == MovieCode("moof")) isBehindFragment = isNext = true;
        if (atom.type != MovieCode("sidx")) continue;
        // Behind a film without fragments lies what is left of another one.
        if (!hasFragments || LeadsBeyond(movie, atom, movie.Whole().end)) {
            hidden.push_back(WithoutName(atom));
        } else if (isBehindFragment) {
            if (std::exchange(isNext, false)) last.clear();
            last.push_back(atom);
        }
    }
    // Where each fragment has its own for each track, FFmpeg takes the first one that leads to the end for the last.
    for (const Atom& index : last) hidden.push_back(WithoutName(index));
    return hidden;
}

FilePatches MendedPlaces(Atoms& movie) {
    if (!LeadsAstray(movie)) return {};
    FilePatches mended;
    Bases bases;
    for (const Atom& atom : movie.In(movie.Whole())) {
        if (atom.type == MovieCode("moof")) bases = BasesOf(movie, atom);
        if (atom.type != MovieCode("mdat")) continue;
        const auto distance = static_cast<std::uint64_t>(atom.begin) - static_cast<std::uint64_t>(bases.firstData);
        for (const std::int64_t place : std::exchange(bases, {}).places)
            mended.push_back({place, StoredNumber(movie.Number(place, 8) + distance, 8)});
    }
    return mended;
}
