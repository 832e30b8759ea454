#include "platform/media/quicktime/damaged_numbers.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>

#include "platform/media/quicktime/atoms.h"
#include "platform/media/quicktime/codes.h"

namespace {

/// Tables go back and forth by less, and so do the ends of tracks.
constexpr double Tolerance = 1;  ///< in seconds
constexpr std::int64_t MostRows = 1 << 20;
constexpr double MostTicks = 1e18;  ///< of a track: damaged tables have any sum

struct Number {
    std::int64_t place = 0;
    std::size_t bytes = 0;
    std::uint64_t value = 0;
};

Number NumberAt(Atoms& atoms, std::int64_t place, std::size_t bytes = 4) {
    return {place, bytes, atoms.Number(place, bytes)};
}

/// The nearest that one other byte makes of it.
std::uint64_t WithOneOtherByte(const Number& number, double wanted) {
    std::uint64_t best = number.value;
    for (std::size_t i = 0; i < number.bytes; ++i) {
        const std::uint64_t unit = std::uint64_t{1} << (8 * i), others = number.value & ~(unit * 0xFF);
        const double byte = (wanted - static_cast<double>(others)) / static_cast<double>(unit);
        const std::uint64_t made = others + unit * static_cast<std::uint64_t>(std::clamp(std::round(byte), 0.0, 255.0));
        const auto error = [&](std::uint64_t value) { return std::abs(static_cast<double>(value) - wanted); };
        if (error(made) < error(best)) best = made;
    }
    return best;
}

/// Film, tracks and their data have headers of one form: a clock, and a length that it counts.
struct Clock {
    Number rate;
    Number length;

    double Seconds() const {
        return static_cast<double>(length.value) / static_cast<double>(std::max<std::uint64_t>(rate.value, 1));
    }
};

class Mending {
public:
    explicit Mending(const std::string& path) : atoms_(path) {}

    FilePatches Patches() {
        const std::optional<Atom> header = atoms_.Find(atoms_.Whole(), {MovieCode("moov"), MovieCode("mvhd")});
        if (!header) return {};
        film_ = ClockOf(*header);
        if (film_.rate.value == 0) return std::move(patches_);
        const std::vector<Atom> tracks = atoms_.Tracks();
        for (const Atom& track : tracks) ReadTrack(track);
        MendFilmRate();
        for (Track& track : tracks_) MendTrack(track);
        std::uint64_t longest = 0;
        for (const Track& track : tracks_) longest = std::max(longest, ShownLength(track));
        if (longest > 0 && tracks_.size() == tracks.size())
            MendLength(film_.length, static_cast<double>(longest), film_);
        return std::move(patches_);
    }

    /// The data of a fragment lie behind it, and its samples fill them.
    FilePatches PatchesOfSizes() {
        std::vector<Row> sizes;
        for (const Atom& atom : atoms_.In(atoms_.Whole())) {
            if (atom.type == MovieCode("moof")) sizes = SizesIn(atom);
            if (atom.type != MovieCode("mdat") || sizes.empty()) continue;
            MendRow(sizes, static_cast<double>(atom.end - atom.begin) - Total(sizes));
            sizes.clear();
        }
        return std::move(patches_);
    }

private:
    struct Row {
        Number count;
        Number length;
    };
    struct Track {
        Clock data;
        Number shown;                ///< how long, on the film's clock
        Number editLength;           ///< the same, where the track has a single edit
        Number begin;                ///< of what that shows
        std::vector<Row> rows;       ///< of its table of times
        std::vector<Number> delays;  ///< of pictures that are stored in another order
        std::uint64_t soundRate = 0;
    };

    static double Total(const std::vector<Row>& rows) {
        double total = 0;
        for (const Row& row : rows)
            total += static_cast<double>(row.count.value) * static_cast<double>(row.length.value);
        return total;
    }

    /// None where the fragment doesn't tell each.
    std::vector<Row> SizesIn(const Atom& fragment) {
        constexpr DWORD hasPlace = 1, hasFirstFlags = 4, hasLength = 0x100, hasSize = 0x200, eachRow = 0xF00;
        std::vector<Row> sizes;
        for (const Atom& track : atoms_.In(fragment)) {
            if (track.type != MovieCode("traf")) continue;
            for (const Atom& run : atoms_.In(track)) {
                if (run.type != MovieCode("trun")) continue;
                const auto flags = static_cast<DWORD>(atoms_.Number(run.begin));
                if (!(flags & hasSize)) return {};
                const std::int64_t rowBytes = std::popcount(flags & eachRow) * 4;
                std::int64_t size = run.begin + TableHeader + (flags & hasLength ? 4 : 0);
                size += (flags & hasPlace ? 4 : 0) + (flags & hasFirstFlags ? 4 : 0);
                if (std::cmp_greater((run.end - run.begin) / rowBytes + std::ssize(sizes), MostRows)) return {};
                for (; size + 4 <= run.end; size += rowBytes) sizes.push_back({{.value = 1}, NumberAt(atoms_, size)});
            }
        }
        return sizes;
    }

    /// The newer form has times of 64 bits. Its size tells it, too.
    bool IsLong(const Atom& header, std::int64_t shortBytes, std::int64_t longBytes) {
        const std::uint64_t version = atoms_.Number(header.begin, 1);
        const std::int64_t bytes = header.end - header.begin;
        if (bytes != shortBytes && bytes != longBytes) return version == 1;
        const bool isLong = bytes == longBytes;
        if (version != isLong) patches_.push_back({header.begin, {BYTE{isLong}}});
        return isLong;
    }

    Clock ClockOf(const Atom& header) {
        const bool isLong = header.type == MovieCode("mvhd") ? IsLong(header, 100, 112) : IsLong(header, 24, 36);
        return {NumberAt(atoms_, header.begin + (isLong ? 20 : 12)),
                NumberAt(atoms_, header.begin + (isLong ? 24 : 16), isLong ? 8 : 4)};
    }

    /// A table has room for all its rows, and seldom for more.
    std::int64_t RowsOf(const Atom& table, std::int64_t rowBytes) {
        const std::int64_t room = (table.end - table.begin - TableHeader) / rowBytes;
        Number rows = NumberAt(atoms_, table.begin + 4);
        if (rows.value == 0 || std::cmp_greater(rows.value, room)) Mend(rows, static_cast<double>(room), 0);
        return static_cast<std::int64_t>(rows.value);
    }

    void ReadTrack(const Atom& atom) {
        constexpr DWORD media = MovieCode("mdia"), data = MovieCode("minf"), tables = MovieCode("stbl");
        constexpr std::int64_t rowBytes = 8, soundRatePlace = 32;
        const std::optional<Atom> header = atoms_.Find(atom, {MovieCode("tkhd")});
        const std::optional<Atom> clock = atoms_.Find(atom, {media, MovieCode("mdhd")});
        const std::optional<Atom> times = atoms_.Find(atom, {media, data, tables, MovieCode("stts")});
        const std::optional<Atom> codings = atoms_.Find(atom, {media, data, tables, MovieCode("stsd")});
        if (!header || !clock || !times || !codings) return;
        const bool isLong = IsLong(*header, 84, 96);
        Track track{.data = ClockOf(*clock),
                    .shown = NumberAt(atoms_, header->begin + (isLong ? 28 : 20), isLong ? 8 : 4)};
        if (atoms_.Find(atom, {media, data, MovieCode("smhd")}))
            track.soundRate = atoms_.Number(codings->begin + TableHeader + soundRatePlace, 2);
        const std::int64_t rows = RowsOf(*times, rowBytes);
        // Movies in fragments have none.
        if (rows == 0 || rows > MostRows || times->begin + TableHeader + rows * rowBytes > times->end) return;
        for (std::int64_t i = 0; i < rows; ++i) {
            const std::int64_t row = times->begin + TableHeader + i * rowBytes;
            track.rows.push_back({NumberAt(atoms_, row), NumberAt(atoms_, row + 4)});
        }
        const std::optional<Atom> sizes = atoms_.Find(atom, {media, data, tables, MovieCode("stsz")});
        if (sizes && rows == 1) Mend(track.rows[0].count, static_cast<double>(atoms_.Number(sizes->begin + 8)), 0);
        // Some recorders leave it out.
        if (track.data.length.value == 0)
            track.data.length.value = static_cast<std::uint64_t>(std::min(Total(track.rows), MostTicks));
        if (const std::optional<Atom> delays = atoms_.Find(atom, {media, data, tables, MovieCode("ctts")})) {
            const std::int64_t end =
                delays->begin + TableHeader + std::min(RowsOf(*delays, rowBytes), MostRows) * rowBytes;
            for (std::int64_t row = delays->begin + TableHeader; row < std::min(end, delays->end); row += rowBytes)
                track.delays.push_back(NumberAt(atoms_, row + 4));
        }
        const std::optional<Atom> edits = atoms_.Find(atom, {MovieCode("edts"), MovieCode("elst")});
        const std::uint64_t editCount = edits ? atoms_.Number(edits->begin + 4) : 0;
        // Those with pauses, cuts and slow motion have lengths of their own.
        if (editCount > 1) return;
        if (editCount == 1) {
            constexpr std::uint64_t asRecorded = 1 << 16;
            const std::size_t bytes = IsLong(*edits, 20, 28) ? 8 : 4;
            const std::int64_t begin = edits->begin + TableHeader + static_cast<std::int64_t>(bytes);
            if (atoms_.Number(begin + static_cast<std::int64_t>(bytes)) != asRecorded) return;
            track.editLength = NumberAt(atoms_, edits->begin + TableHeader, bytes);
            track.begin = NumberAt(atoms_, begin, bytes);
        }
        tracks_.push_back(std::move(track));
    }

    bool Mend(Number& number, double wanted, double tolerance) {
        const std::uint64_t mended = WithOneOtherByte(number, wanted);
        if (mended == number.value || std::abs(static_cast<double>(mended) - wanted) > tolerance) return false;
        patches_.push_back({number.place, StoredNumber(mended, number.bytes)});
        number.value = mended;
        return true;
    }

    void MendLength(Number& length, double wanted, const Clock& clock) {
        const double error = std::abs(static_cast<double>(length.value) - wanted);
        if (error > Tolerance * static_cast<double>(clock.rate.value)) Mend(length, wanted, 0);
    }

    static bool IsInTime(const Track& track, std::uint64_t filmRate) {
        const double shown = static_cast<double>(track.shown.value) / static_cast<double>(filmRate);
        return std::abs(shown - track.data.Seconds()) < Tolerance / 10;
    }

    /// Films have few clocks, and parts of tracks may be cut off: both must speak for another one.
    void MendFilmRate() {
        const auto fits = [&](std::uint64_t rate) {
            return std::ranges::any_of(tracks_, [&](const Track& track) { return IsInTime(track, rate); });
        };
        if (film_.rate.value > 0 && fits(film_.rate.value)) return;
        for (const std::uint64_t usual : {600, 1000, 90000})
            if (fits(usual) && Mend(film_.rate, static_cast<double>(usual), 0)) return;
    }

    double OnFilmClock(std::uint64_t length) const {
        return static_cast<double>(length) / static_cast<double>(std::max<std::uint64_t>(film_.rate.value, 1));
    }

    /// The film, the track and its edit say how long that shows, and it can't be for longer than there is something.
    std::uint64_t ShownLength(const Track& track) const {
        const std::uint64_t shown = track.shown.value, film = film_.length.value;
        const std::uint64_t edit = track.editLength.bytes ? track.editLength.value : shown;
        for (const std::uint64_t length : {shown == film ? film : edit, edit, shown, film})
            if (length > 0 && OnFilmClock(length) <= track.data.Seconds() + Tolerance) return length;
        return shown;
    }

    void MendTrack(Track& track) {
        MendSoundRate(track);
        if (!MendTable(track)) MendLength(track.data.length, Total(track.rows), track.data);
        const double longestDelay = MendDelays(track);
        const std::uint64_t shownLength = ShownLength(track);
        const double shown = OnFilmClock(shownLength), length = static_cast<double>(track.data.length.value);
        // Tracks can also end before the film, with the film's length in their header.
        const auto isTooShort = [&] { return shown > track.data.Seconds() + Tolerance; };
        if (isTooShort() && !HasUsualRate(track)) Mend(track.data.rate, length / shown, length / shown / 100);
        if (track.editLength.bytes == 0 || isTooShort()) return;
        MendLength(track.editLength, static_cast<double>(shownLength), film_);
        const double rate = static_cast<double>(track.data.rate.value);
        if (static_cast<double>(track.begin.value) > length + longestDelay)
            Mend(track.begin, std::max(length - shown * rate, 0.0), Tolerance * rate);
    }

    /// Sound has its own, and films mostly a whole number of pictures a second.
    static bool HasUsualRate(const Track& track) {
        constexpr double highest = 240, tolerance = 0.01;
        if (track.soundRate > 0) return true;
        const Row& most = *std::ranges::max_element(track.rows, {}, [](const Row& row) { return row.count.value; });
        const double length = static_cast<double>(std::max<std::uint64_t>(most.length.value, 1));
        const double rate = static_cast<double>(track.data.rate.value) / length;
        const double whole = std::max(rate, 1 / rate);  // slides stay for whole seconds
        const auto isWhole = [](double number) { return std::abs(number - std::round(number)) < tolerance; };
        return whole < highest && (isWhole(whole) || isWhole(whole * 1.001));
    }

    /// Codings have 16 bits for it, and many writers cut off the others.
    void MendSoundRate(Track& track) {
        const bool isCutOff = (track.data.rate.value & 0xFFFF) == track.soundRate;
        if (track.soundRate == 0 || (isCutOff && IsInTime(track, film_.rate.value))) return;
        Mend(track.data.rate, static_cast<double>(track.soundRate), 0);
    }

    /// No picture waits until more than a few that are stored behind it have shown, though all can have the same delay
    /// beside that. Gives the longest one.
    double MendDelays(Track& track) {
        constexpr double mostPictures = 64;
        if (track.delays.empty()) return 0;
        std::uint64_t longestPicture = 0;
        for (const Row& row : track.rows) longestPicture = std::max(longestPicture, row.length.value);
        const double longest = mostPictures * static_cast<double>(longestPicture);
        std::vector<std::int32_t> delays;
        for (const Number& delay : track.delays) delays.push_back(static_cast<std::int32_t>(delay.value));
        const auto middle = delays.begin() + std::ssize(delays) / 2;
        std::ranges::nth_element(delays, middle);
        const double usual = *middle;
        const auto isDamaged = [&](const Number& delay) {
            return std::abs(static_cast<std::int32_t>(delay.value) - usual) > longest;
        };
        if (std::ranges::count_if(track.delays, isDamaged) == 1)
            Mend(*std::ranges::find_if(track.delays, isDamaged), usual, longest);
        double most = 0;
        for (const Number& delay : track.delays) most = std::max<double>(most, static_cast<std::int32_t>(delay.value));
        return most;
    }

    bool MendTable(Track& track) {
        const double missing = static_cast<double>(track.data.length.value) - Total(track.rows);
        // Where all have one length, even a little more of each is told.
        const bool isSteady = track.rows.size() == 1 && track.rows[0].count.value > 1;
        const double tolerance = isSteady ? 0 : Tolerance * static_cast<double>(track.data.rate.value);
        return std::abs(missing) <= tolerance || MendRow(track.rows, missing);
    }

    /// Where each of several rows could be the damaged one, nobody knows which.
    bool MendRow(std::vector<Row>& rows, double missing) {
        Row* damaged = nullptr;
        const auto wanted = [&](const Row& row) {
            return static_cast<double>(row.length.value) + missing / static_cast<double>(row.count.value);
        };
        for (Row& row : rows) {
            if (row.count.value == 0 || static_cast<double>(WithOneOtherByte(row.length, wanted(row))) != wanted(row))
                continue;
            if (damaged) return false;
            damaged = &row;
        }
        return damaged && Mend(damaged->length, wanted(*damaged), 0);
    }

    Atoms atoms_;
    Clock film_;
    std::vector<Track> tracks_;
    FilePatches patches_;
};

}  // namespace

FilePatches MendedNumbers(const std::string& path) try {
    Mending mending(path);
    FilePatches patches = mending.Patches();
    // Where several numbers would have to be others, the film is only unusual.
    return patches.size() == 1 ? patches : FilePatches();
} catch (const MediaFailure&) {
    return {};  // FFmpeg judges what is damaged worse
}

FilePatches MendedSizes(const std::string& path) try {
    Mending mending(path);
    return mending.PatchesOfSizes();
} catch (const MediaFailure&) {
    return {};
}
