#include "platform/media/quicktime/sound_headers.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "platform/media/quicktime/codes.h"
#include "platform/media/quicktime/header_times.h"
#include "platform/media/quicktime/track_facts.h"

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

/// Packets of Enhanced AC-3 have six blocks. Where frames are shorter, some programs store each alone and still give it
/// the time of six. Players let the sound follow on, as if the track's clock ran faster.
FilePatches ShortFrames(Atoms& atoms, const Atom& track, int number) try {
    constexpr std::uint64_t mark = 0x0B77;
    constexpr int packetBlocks = 6, blockSamples = 256, blocks[] = {1, 2, 3, packetBlocks};
    const std::optional<Atom> header = atoms.Find(track, {MovieCode("mdia"), MovieCode("mdhd")});
    const MediaContainer container(atoms.Path().c_str(), MovieReaders);
    if (std::cmp_greater_equal(number, container->nb_streams)) return {};
    AVStream* const stream = container->streams[number];
    const AVIndexEntry* const first = avformat_index_get_entry(stream, 0);
    const AVIndexEntry* const second = avformat_index_get_entry(stream, 1);
    if (!header || !second || atoms.Number(first->pos, 2) != mark) return {};
    const std::uint64_t frameBytes = ((atoms.Number(first->pos + 2, 2) & 0x7FF) + 1) * 2;
    const std::uint64_t form = atoms.Number(first->pos + 4, 1) >> 4;
    const bool hasLowRate = form >> 2 == 3;  // those frames are always full
    const int count = hasLowRate ? packetBlocks : blocks[form & 3];
    const std::int64_t samples = av_rescale_q(av_sat_sub64(second->timestamp, first->timestamp), stream->time_base,
                                              {1, stream->codecpar->sample_rate});
    if (!std::cmp_equal(first->size, frameBytes) || samples != packetBlocks * blockSamples) return {};
    const std::int64_t clock = TimesIn(atoms, *header).clock;
    return {{clock, StoredNumber(atoms.Number(clock) * packetBlocks / count, 4)}};
} catch (const MediaFailure&) {
    return {};
}

}  // namespace

FilePatches MendedSoundHeaders(Atoms& movie) {
    FilePatches patches;
    int number = 0;
    for (const Atom& track : movie.Tracks()) {
        for (const Atom& coding : movie.Codings(track)) {
            if (coding.type == MovieCode("Opus"))
                std::ranges::move(OpusDelay(movie, coding), std::back_inserter(patches));
            if (coding.type == MovieCode("ipcm") || coding.type == MovieCode("fpcm"))
                std::ranges::move(PlainSamples(movie, coding), std::back_inserter(patches));
            if (coding.type == MovieCode("ec-3"))
                std::ranges::move(ShortFrames(movie, track, number), std::back_inserter(patches));
        }
        ++number;
    }
    return patches;
}
