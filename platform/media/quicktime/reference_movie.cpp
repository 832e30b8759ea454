#include "platform/media/quicktime/reference_movie.h"

#include <algorithm>

#include "platform/base/native.h"
#include "platform/media/ffmpeg/media_file.h"
#include "platform/media/quicktime/atoms.h"
#include "platform/media/quicktime/codes.h"

namespace {

/// Either an address or the way in which a Mac finds its files again, which has their name.
std::string NameIn(DWORD type, const std::vector<BYTE>& reference) {
    constexpr std::size_t aliasName = 50;
    const std::string_view data(reinterpret_cast<const char*>(reference.data()), reference.size());
    if (type == MovieCode("url ")) return WithoutEscapes(data.substr(0, data.find('\0')));
    if (type != MovieCode("alis") || data.size() <= aliasName) return {};
    return std::string(data.substr(aliasName + 1, reference[aliasName]));
}

/// What the movie can lead to, with the bytes that it takes a second.
struct Reference {
    std::string name;
    std::uint64_t rate;
};

std::vector<Reference> ReferencesOf(Atoms& atoms) {
    constexpr std::int64_t typePlace = 4, namePlace = 12;
    const std::optional<Atom> films = atoms.Find(atoms.Whole(), {MovieCode("moov"), MovieCode("rmra")});
    std::vector<Reference> references;
    if (!films) return references;
    for (const Atom& film : atoms.In(*films)) {
        const std::optional<Atom> reference = atoms.Find(film, {MovieCode("rdrf")});
        const std::optional<Atom> rate = atoms.Find(film, {MovieCode("rmdr")});
        if (!reference) continue;
        const auto type = static_cast<DWORD>(atoms.Number(reference->begin + typePlace));
        references.push_back({NameIn(type, atoms.Bytes(reference->begin + namePlace, reference->end)),
                              rate ? atoms.Number(rate->begin + 4) : 0});
    }
    return references;
}

/// Names of an unknown kind lead to the folder, and what isn't there has all attributes.
bool IsFile(const std::string& path) { return !(GetFileAttributes(path.c_str()) & FILE_ATTRIBUTE_DIRECTORY); }

}  // namespace

std::string FollowReference(const std::string& path) {
    Atoms atoms(path);
    std::string best = path;
    std::uint64_t bestRate = 0;
    for (const auto& [name, rate] : ReferencesOf(atoms)) {
        const std::string found = PathFrom(path, name);
        if (!IsFile(found) || (best != path && rate <= bestRate)) continue;
        best = found;
        bestRate = rate;
    }
    return best;
}

std::string MissingFileOf(const std::string& path) {
    constexpr DWORD media = MovieCode("mdia"), data = MovieCode("minf");
    constexpr std::uint64_t isInMovie = 1;
    Atoms atoms(path);
    std::vector<std::string> needed;
    for (const Reference& film : ReferencesOf(atoms)) needed.push_back(film.name);
    for (const Atom& track : atoms.Tracks()) {
        const std::optional<Atom> places = atoms.Find(track, {media, data, MovieCode("dinf"), MovieCode("dref")});
        const bool isShown =
            atoms.Find(track, {media, data, MovieCode("vmhd")}) || atoms.Find(track, {media, data, MovieCode("smhd")});
        if (!places || !isShown) continue;
        for (const Atom& place : atoms.In({.begin = places->begin + TableHeader, .end = places->end}))
            if (!(atoms.Number(place.begin) & isInMovie))
                needed.push_back(NameIn(place.type, atoms.Bytes(place.begin + 4, place.end)));
    }
    const auto missing = std::ranges::find_if(
        needed, [&](const std::string& name) { return !name.empty() && !IsFile(PathFrom(path, name)); });
    return missing == needed.end() ? std::string() : missing->substr(missing->rfind('/') + 1);
}
