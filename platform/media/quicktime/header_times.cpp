#include "platform/media/quicktime/header_times.h"

#include <algorithm>
#include <cmath>

#include "platform/media/quicktime/codes.h"

HeaderTimes TimesIn(Atoms& atoms, const Atom& header) {
    const bool isLong = atoms.Number(header.begin, 1) == 1;
    return isLong ? HeaderTimes{header.begin + 20, header.begin + 24, 8}
                  : HeaderTimes{header.begin + 12, header.begin + 16, 4};
}

double UnitOf(Atoms& atoms, const Atom& header) {
    return 1 / static_cast<double>(std::max<std::uint64_t>(atoms.Number(TimesIn(atoms, header).clock), 1));
}

double LengthOf(Atoms& atoms, const Atom& header) {
    const HeaderTimes times = TimesIn(atoms, header);
    return static_cast<double>(atoms.Number(times.length, times.lengthBytes)) * UnitOf(atoms, header);
}

std::optional<double> StatedLength(Atoms& movie) {
    constexpr double longest = 1e8;  // damaged films have any number
    const std::optional<Atom> header = movie.Find(movie.Whole(), {MovieCode("moov"), MovieCode("mvhd")});
    if (!header || movie.Find(movie.Whole(), {MovieCode("moov"), MovieCode("mvex")})) return std::nullopt;
    const HeaderTimes times = TimesIn(movie, *header);
    const bool isOpen =
        movie.Number(times.length, times.lengthBytes) == (times.lengthBytes == 8 ? UINT64_MAX : UINT32_MAX);
    return isOpen ? 0 : std::min(LengthOf(movie, *header), longest);
}

FilePatches MendedClocks(Atoms& movie) {
    const double seconds = StatedLength(movie).value_or(0);
    if (seconds <= 0) return {};
    FilePatches mended;
    for (const Atom& track : movie.Tracks()) {
        const std::optional<Atom> header = movie.Find(track, {MovieCode("mdia"), MovieCode("mdhd")});
        if (!header) continue;
        const HeaderTimes times = TimesIn(movie, *header);
        const auto length = static_cast<double>(movie.Number(times.length, times.lengthBytes));
        const bool countsSeconds = static_cast<std::int32_t>(movie.Number(times.clock)) <= 1;
        if (!countsSeconds || length <= 10 * seconds) continue;
        const double clock = std::round(std::min<double>(length / seconds, INT32_MAX));
        mended.push_back({times.clock, StoredNumber(static_cast<std::uint64_t>(clock), 4)});
    }
    return mended;
}
