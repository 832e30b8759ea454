#include "platform/media/quicktime/reference_movie.h"

#include <algorithm>

#include "platform/base/native.h"
#include "platform/media/ffmpeg/media_file.h"
#include "platform/media/quicktime/atoms.h"
#include "platform/media/quicktime/codes.h"

namespace {

/// Either an address or the way in which a Mac finds its files again, which has their name.
std::string NameIn(const std::vector<BYTE>& reference) {
    constexpr std::size_t header = 12, aliasName = header + 50;
    if (reference.size() < header) return {};
    const std::string_view data(reinterpret_cast<const char*>(reference.data()), reference.size());
    const std::string_view type = data.substr(4, 4);
    if (type == "url ") return WithoutEscapes(data.substr(header, data.find('\0', header) - header));
    if (type != "alis" || data.size() <= aliasName) return {};
    return std::string(data.substr(aliasName + 1, reference[aliasName]));
}

}  // namespace

std::string FollowReference(const std::string& path) try {
    Atoms atoms(path);
    const std::optional<Atom> films = atoms.Find(atoms.Whole(), {MovieCode("moov"), MovieCode("rmra")});
    if (!films) return path;
    std::string best = path;
    std::uint64_t bestRate = 0;
    for (const Atom& film : atoms.In(*films)) {
        const std::optional<Atom> reference = atoms.Find(film, {MovieCode("rdrf")});
        const std::optional<Atom> rate = atoms.Find(film, {MovieCode("rmdr")});
        if (!reference) continue;
        const std::string found = PathFrom(path, NameIn(atoms.Bytes(reference->begin, reference->end)));
        const std::uint64_t bytes = rate ? atoms.Number(rate->begin + 4) : 0;
        // References of an unknown kind lead to the folder, and what isn't there has all attributes.
        const bool isThere = !(GetFileAttributes(found.c_str()) & FILE_ATTRIBUTE_DIRECTORY);
        if (!isThere || (best != path && bytes <= bestRate)) continue;
        best = found;
        bestRate = bytes;
    }
    return best;
} catch (const MediaFailure&) {
    return path;  // FFmpeg judges damaged files
}
