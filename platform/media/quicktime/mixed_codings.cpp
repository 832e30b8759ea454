#include "platform/media/quicktime/mixed_codings.h"

#include <algorithm>

#include "platform/media/ffmpeg/track_reader.h"
#include "platform/media/quicktime/codes.h"

namespace {

/// Chunks of samples with the same coding.
struct Run {
    std::int64_t begin = 0;
    std::int64_t end = 0;
    std::size_t coding = 0;
};
constexpr int RunBytes = 12;  ///< the first chunk, its samples, and the coding's number

/// Nothing where the table is damaged.
std::vector<Run> RunsOf(Atoms& atoms, const Atom& table, std::int64_t chunks, std::size_t codings) {
    std::vector<Run> runs;
    for (std::int64_t row = table.begin + TableHeader; row + RunBytes <= table.end; row += RunBytes) {
        const bool isLast = row + 2 * RunBytes > table.end;
        const std::int64_t next = isLast ? chunks : static_cast<std::int64_t>(atoms.Number(row + RunBytes)) - 1;
        const Run run{static_cast<std::int64_t>(atoms.Number(row)) - 1, std::min(next, chunks),
                      static_cast<std::size_t>(atoms.Number(row + 8)) - 1};
        if (run.begin < 0 || run.end < run.begin || run.coding >= codings) return {};
        runs.push_back(run);
    }
    return runs;
}

/// The same runs, all in the first coding.
FilePatch WithFirstCoding(Atoms& atoms, const Atom& runs) {
    FilePatch patch{runs.begin, atoms.Bytes(runs.begin, runs.end)};
    for (std::size_t row = TableHeader; row + RunBytes <= patch.bytes.size(); row += RunBytes) {
        const auto number = patch.bytes.begin() + static_cast<std::ptrdiff_t>(row) + 8;
        std::fill_n(number, 3, BYTE{0});
        number[3] = 1;
    }
    return patch;
}

/// The table of codings with a single one. Behind that, its rest is passed over.
FilePatch WithOnly(Atoms& atoms, const Atom& form, const Atom& codings) {
    FilePatch patch{codings.begin + 4, {0, 0, 0, 1}};
    const std::vector<BYTE> bytes = atoms.Bytes(form.begin - 8, form.end);
    patch.bytes.insert(patch.bytes.end(), bytes.begin(), bytes.end());
    return patch;
}

std::shared_ptr<const TrackCodings> CodingsOf(Atoms& atoms, const Atom& track) {
    const std::optional<Atom> tables = atoms.Find(track, {MovieCode("mdia"), MovieCode("minf"), MovieCode("stbl")});
    const std::optional<Atom> codings = tables ? atoms.Find(*tables, {MovieCode("stsd")}) : std::nullopt;
    if (!codings || codings->end - codings->begin < TableHeader || atoms.Number(codings->begin + 4) < 2) return nullptr;
    const std::vector<Atom> forms = atoms.In({.begin = codings->begin + TableHeader, .end = codings->end});
    const auto isOther = [&](const Atom& form) { return form.type != forms.front().type; };
    if (std::ranges::none_of(forms, isOther)) return nullptr;

    const std::optional<Atom> runTable = atoms.Find(*tables, {MovieCode("stsc")});
    std::optional<Atom> places = atoms.Find(*tables, {MovieCode("stco")});
    const std::int64_t placeBytes = places ? 4 : 8;
    if (!places) places = atoms.Find(*tables, {MovieCode("co64")});
    if (!runTable || !places) return nullptr;
    const std::int64_t chunks = (places->end - places->begin - TableHeader) / placeBytes;
    const std::vector<Run> runs = RunsOf(atoms, *runTable, chunks, forms.size());
    if (std::ranges::none_of(runs, [&](const Run& run) { return isOther(forms[run.coding]); })) return nullptr;

    const auto found = std::make_shared<TrackCodings>();
    for (const Run& run : runs)
        for (std::int64_t chunk = run.begin; chunk < run.end; ++chunk) {
            const std::int64_t place = places->begin + TableHeader + chunk * placeBytes;
            found->places.emplace_back(atoms.Number(place, static_cast<std::size_t>(placeBytes)), run.coding);
        }
    std::ranges::sort(found->places);

    // FFmpeg keeps a record of each sample here, which takes gigabytes for long plain sound.
    constexpr std::uint64_t most = 1 << 24;
    const std::optional<Atom> sizes = atoms.Find(*tables, {MovieCode("stsz")});
    if (sizes && atoms.Number(sizes->begin + 8) > most) return found;
    const FilePatch firstAlone = WithFirstCoding(atoms, *runTable);
    for (std::size_t i = 0; i < forms.size(); ++i) {
        const bool isUsed = i == 0 || std::ranges::find(runs, i, &Run::coding) != runs.end();
        found->views.push_back(isUsed ? FilePatches{WithOnly(atoms, forms[i], *codings), firstAlone} : FilePatches());
    }
    return found;
}

}  // namespace

std::vector<std::shared_ptr<const TrackCodings>> FindMixedCodings(Atoms& movie) {
    std::vector<std::shared_ptr<const TrackCodings>> codings;
    for (const Atom& track : movie.Tracks()) codings.push_back(CodingsOf(movie, track));
    return codings;
}
