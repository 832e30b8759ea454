#pragma once

#include <memory>
#include <vector>

#include "platform/media/ffmpeg/file_patch.h"
#include "platform/media/quicktime/atoms.h"

/// A part of a film, and what a track shows there. All in seconds.
struct Edit {
    double begin = 0;
    double end = 0;
    double media = 0;  ///< where it begins on the track's own clock
    double rate = 1;   ///< of that clock: 0 for a picture that stands still, and where there is nothing

    double MediaAt(double time) const { return media + (time - begin) * rate; }
};

/// Of a track that editing programs have stretched, that pauses, that shows parts again and again, or that begins while
/// a slide stands. FFmpeg plays on through the first two, ends the third when all was shown once, and leaves out that
/// slide.
struct TrackEdits {
    std::vector<Edit> parts;  ///< at least one; each begins where the last one ended
    std::int64_t place = 0;   ///< of the name that FFmpeg finds them by

    double Length() const { return parts.back().end; }
    FilePatch Hidden() const { return {place, {'f', 'r', 'e', 'e'}}; }
    std::vector<Edit>::const_iterator At(double time) const;
    /// When the film shows the pictures that begin at these times of the track. Both count in the unit.
    std::vector<std::int64_t> InFilm(const std::vector<std::int64_t>& times, double unit) const;
};

/// For each track that has such edits: those; else nothing.
std::vector<std::shared_ptr<const TrackEdits>> FindEdits(Atoms& movie);

/// Edits count on the film's clock, which is often coarser than that of the sound: an album without pauses would click
/// between its songs.
struct RoundedEnd {
    double time = 0;   ///< where the sound really ends, in seconds; 0 where the edit cuts it, or there is none
    FilePatch longer;  ///< so that FFmpeg leaves nothing out
};

/// For each track.
std::vector<RoundedEnd> FindRoundedEnds(Atoms& movie);
