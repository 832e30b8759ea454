#include "platform/media/quicktime/protection.h"

#include <algorithm>

#include "platform/media/ffmpeg/ffmpeg.h"
#include "platform/media/quicktime/atoms.h"
#include "platform/media/quicktime/codes.h"

namespace {

/// They stand in place of the codecs. Programs that make a movie readable put those back.
bool IsForProtected(const Atom& coding) {
    constexpr DWORD codes[] = {MovieCode("encv"), MovieCode("enca"), MovieCode("drmi"), MovieCode("drms")};
    return std::ranges::find(codes, coding.type) != std::end(codes);
}

}  // namespace

bool IsProtectedMovie(const std::string& path) try {
    Atoms atoms(path);
    return std::ranges::any_of(atoms.Tracks(), [&](const Atom& track) {
        // Some begin in a coding that anyone can read, and may end there.
        const std::vector<Atom> codings = atoms.Codings(track);
        return !codings.empty() && std::ranges::all_of(codings, IsForProtected);
    });
} catch (const MediaFailure&) {
    return false;  // FFmpeg judges damaged files
}
