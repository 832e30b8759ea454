#include "platform/media/quicktime/fragments.h"

#include <utility>

#include "platform/media/quicktime/atoms.h"
#include "platform/media/quicktime/codes.h"

namespace {

/// The times in the header of a film or a track have 64 bits in the newer form.
FilePatch WithoutLength(Atoms& atoms, const Atom& header) {
    const bool isLong = atoms.Number(header.begin, 1) == 1;
    return {header.begin + (isLong ? 24 : 16), std::vector<BYTE>(isLong ? 8 : 4)};
}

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

}  // namespace

FilePatches HiddenLengths(const std::string& path) try {
    Atoms atoms(path);
    const std::optional<Atom> movie = atoms.Find(atoms.Whole(), {MovieCode("moov")});
    const bool hasFragments = movie && atoms.Find(*movie, {MovieCode("mvex")});
    FilePatches hidden = hasFragments ? StatedLengths(atoms, *movie) : FilePatches();
    // Behind a film without fragments lies what is left of another one.
    for (const Atom& atom : atoms.In(atoms.Whole(), MovieCode("moof")))
        if (atom.type == MovieCode("sidx") && (!hasFragments || LeadsBeyond(atoms, atom, atoms.Whole().end)))
            hidden.push_back({atom.begin - 4, {'f', 'r', 'e', 'e'}});
    return hidden;
} catch (const MediaFailure&) {
    return {};  // FFmpeg judges damaged files
}
