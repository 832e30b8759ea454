#pragma once

#include "platform/media/ffmpeg/file_patch.h"
#include "platform/media/quicktime/atoms.h"

/// Where the header of a film or a track tells how long that is. The newer form has more bytes for it.
struct HeaderTimes {
    std::int64_t clock;   ///< has the units in a second
    std::int64_t length;  ///< in these units
    std::size_t lengthBytes;
};
HeaderTimes TimesIn(Atoms& atoms, const Atom& header);

/// The unit of such a header, in seconds.
double UnitOf(Atoms& atoms, const Atom& header);
/// By such a header, in seconds.
double LengthOf(Atoms& atoms, const Atom& header);

/// By the film's own header, in seconds. 0 where the program that wrote it didn't know; nothing where fragments go on
/// behind it.
std::optional<double> StatedLength(Atoms& movie);

/// A damaged clock makes days of a track, and all films behind it would wait: FFmpeg counts in seconds then. The film's
/// header tells how long all of it is.
FilePatches MendedClocks(Atoms& movie);
