#include "platform/media/quicktime/titles.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "platform/media/quicktime/codes.h"

namespace {

/// Phones have names and a form of their own for them. In that of movies, the text's length stands in front.
std::optional<FilePatch> PhoneText(Atoms& atoms, const Atom& text) {
    constexpr std::pair<DWORD, DWORD> names[] = {{MovieCode("titl"), MovieCode("\251nam")},
                                                 {MovieCode("perf"), MovieCode("\251ART")},
                                                 {MovieCode("albm"), MovieCode("\251alb")},
                                                 {MovieCode("gnre"), MovieCode("\251gen")},
                                                 {MovieCode("dscp"), MovieCode("\251cmt")}};
    constexpr std::int64_t language = 4, letters = 6, longest = INT16_MAX;
    const auto name = std::ranges::find(names, text.type, &std::pair<DWORD, DWORD>::first);
    const std::int64_t bytes = text.end - text.begin;
    if (name == std::end(names) || bytes <= letters || bytes > longest) return {};
    const std::vector<BYTE> stored = atoms.Bytes(text.begin, text.end);
    const auto begin = stored.begin() + letters, end = std::find(begin, stored.end(), BYTE{0});
    const bool isWide = *begin >= 0xFE;  // its letters have two bytes
    if (isWide) return {};
    FilePatch patch{text.begin - 4, StoredNumber(name->second, 4)};
    std::ranges::move(StoredNumber(static_cast<std::uint64_t>(end - begin), 2), std::back_inserter(patch.bytes));
    patch.bytes.insert(patch.bytes.end(), stored.begin() + language, end);
    return patch;
}

/// Some programs leave out the header that says whose form a list of them has. FFmpeg knows it outside of its atom.
std::optional<FilePatch> ListWithoutHeader(Atoms& atoms, const Atom& atom) {
    constexpr std::int64_t flags = 4;
    const Atom inside{.begin = atom.begin + flags, .end = atom.end};
    const std::optional<Atom> list = atoms.Find(inside, {MovieCode("ilst")});
    if (!list || atoms.Find(inside, {MovieCode("hdlr")})) return {};
    const auto bytes = static_cast<std::uint64_t>(list->begin - atom.begin);
    return FilePatch{atom.begin - 8, StoredNumber(bytes << 32 | MovieCode("free"), 8)};
}

}  // namespace

FilePatches MendedTitles(Atoms& movie) {
    const std::optional<Atom> texts = movie.Find(movie.Whole(), {MovieCode("moov"), MovieCode("udta")});
    if (!texts) return {};
    FilePatches patches;
    for (const Atom& atom : movie.In(*texts)) {
        const std::optional<FilePatch> patch =
            atom.type == MovieCode("meta") ? ListWithoutHeader(movie, atom) : PhoneText(movie, atom);
        if (patch) patches.push_back(*patch);
    }
    return patches;
}
