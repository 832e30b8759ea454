#include "platform/media/quicktime/protection.h"

#include <algorithm>

#include "platform/media/quicktime/codes.h"

namespace {

/// They stand in place of the codecs. Programs that make a movie readable put those back.
bool IsForProtected(const Atom& coding) {
    constexpr DWORD codes[] = {MovieCode("encv"), MovieCode("enca"), MovieCode("drmi"), MovieCode("drms")};
    return std::ranges::find(codes, coding.type) != std::end(codes);
}

}  // namespace

bool IsProtected(Atoms& movie) {
    return std::ranges::any_of(movie.Tracks(), [&](const Atom& track) {
        // Some begin in a coding that anyone can read, and may end there.
        const std::vector<Atom> codings = movie.Codings(track);
        return !codings.empty() && std::ranges::all_of(codings, IsForProtected);
    });
}
