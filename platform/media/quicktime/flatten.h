#pragma once

#include <functional>
#include <string>
#include <vector>

#include "platform/base/types.h"

// The finished film: sound and pictures of a movie that was written one track after the other, in the order in which
// players need them, and the header where the style wants it.

enum class MovieStyle { Plain, FastStart, CompressedHeader };  ///< with the header behind, in front, or small in front

struct MovieText {
    DWORD code;
    std::string text;
};

/// Whether every track has one beside it that tells servers how to send it. Throws a MediaFailure.
bool HasAllHints(HANDLE movie);

/// The bytes of each sample of the first track.
HRESULT ReadSampleSizes(HANDLE movie, std::vector<float>* sizes);

/// `goesOn` hears of each part that is done, from 0 to 1: S_FALSE when it says no. Both files belong to somebody else,
/// and what has come to the film may be gone from the movie.
HRESULT FlattenMovie(HANDLE movie, HANDLE film, MovieStyle style, const std::vector<MovieText>& texts,
                     const std::function<bool(double done)>& goesOn);
