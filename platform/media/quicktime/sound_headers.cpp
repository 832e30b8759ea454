#include "platform/media/quicktime/sound_headers.h"

#include <algorithm>
#include <iterator>

#include "platform/media/quicktime/atoms.h"
#include "platform/media/quicktime/codes.h"

namespace {

/// MPEG-4 files have one name for whole numbers and one for others, and tell their size elsewhere: up to its release 6
/// FFmpeg takes most for 16 bits. Movies have a name for each size.
FilePatches PlainSamples(Atoms& atoms, const Atom& coding) {
    constexpr struct {
        DWORD code;
        std::uint64_t bits;
        const char* name;
    } forms[] = {{MovieCode("ipcm"), 24, "in24"},
                 {MovieCode("ipcm"), 32, "in32"},
                 {MovieCode("fpcm"), 32, "fl32"},
                 {MovieCode("fpcm"), 64, "fl64"}};
    const std::optional<Atom> facts = atoms.FindInSound(coding, MovieCode("pcmC"));
    if (!facts) return {};
    const std::uint64_t order = atoms.Number(facts->begin + 4, 1), bits = atoms.Number(facts->begin + 5, 1);
    const auto form =
        std::ranges::find_if(forms, [&](const auto& form) { return form.code == coding.type && form.bits == bits; });
    if (form == std::end(forms)) return {};
    const bool isLowFirst = order & 1;
    return {{coding.begin - 4, {form->name, form->name + 4}}, {facts->begin - 4, {'e', 'n', 'd', 'a', 0, isLowFirst}}};
}

/// Some programs copy the header of Opus from files that have the low byte first. Most of a second would pass for what
/// the coder needs to begin.
FilePatches OpusDelay(Atoms& atoms, const Atom& coding) {
    constexpr std::uint64_t highestRate = 768'000;
    const std::optional<Atom> header = atoms.FindInSound(coding, MovieCode("dOps"));
    if (!header || atoms.Number(header->begin + 4) <= highestRate) return {};
    std::vector<BYTE> delay = atoms.Bytes(header->begin + 2, header->begin + 4);
    std::ranges::reverse(delay);
    return {{header->begin + 2, std::move(delay)}};
}

}  // namespace

FilePatches MendedSoundHeaders(const std::string& path) try {
    Atoms atoms(path);
    FilePatches patches;
    for (const Atom& track : atoms.Tracks())
        for (const Atom& coding : atoms.Codings(track)) {
            if (coding.type == MovieCode("Opus"))
                std::ranges::move(OpusDelay(atoms, coding), std::back_inserter(patches));
            if (coding.type == MovieCode("ipcm") || coding.type == MovieCode("fpcm"))
                std::ranges::move(PlainSamples(atoms, coding), std::back_inserter(patches));
        }
    return patches;
} catch (const MediaFailure&) {
    return {};  // FFmpeg judges damaged files
}
