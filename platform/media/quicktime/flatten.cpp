#include "platform/media/quicktime/flatten.h"

#include <zlib.h>

#include <algorithm>
#include <deque>
#include <optional>
#include <span>

#include "platform/base/file.h"
#include "platform/base/volume.h"
#include "platform/media/ffmpeg/media_file.h"
#include "platform/media/quicktime/codes.h"

namespace {

constexpr std::size_t HeaderBytes = 8;
constexpr std::size_t LongHeaderBytes = 16;
constexpr DWORD FileTypeBytes = 20;
constexpr DWORD FormatVersion = 0x20050300;  ///< a year and a month
constexpr int PiecesPerSecond = 2;
constexpr std::size_t MostPieces = 1 << 22;  ///< three weeks
constexpr std::size_t CopyBytes = 1 << 20;
constexpr WORD UnicodeText = 0x55C4;  ///< a language that is none, so that readers take the text as it is
constexpr std::size_t LongestText = 0xFFFF;

using Bytes = std::vector<BYTE>;

[[noreturn]] void Refuse() { throw MediaFailure{AVERROR_INVALIDDATA}; }

template <typename Number>
Number NumberAt(std::span<const BYTE> data, std::size_t place) {
    if (place > data.size() || data.size() - place < sizeof(Number)) Refuse();
    Number number = 0;
    for (std::size_t i = 0; i < sizeof number; ++i) number = static_cast<Number>(number << 8 | data[place + i]);
    return number;
}

template <typename Number>
void Put(Bytes& out, Number number) {
    for (std::size_t i = sizeof number; i-- > 0;) out.push_back(static_cast<BYTE>(number >> 8 * i));
}

// ---- Atoms

struct Atom {
    DWORD type = 0;
    Bytes data;
    std::vector<Atom> atoms;  ///< in place of data

    Atom* Find(DWORD wanted) {
        const auto found = std::ranges::find(atoms, wanted, &Atom::type);
        return found == atoms.end() ? nullptr : &*found;
    }
    Atom& Need(DWORD wanted) {
        Atom* const found = Find(wanted);
        if (!found) Refuse();
        return *found;
    }
    void Write(Bytes& out) const {
        const std::size_t start = out.size();
        Put(out, DWORD{0});
        Put(out, type);
        out.insert(out.end(), data.begin(), data.end());
        for (const Atom& atom : atoms) atom.Write(out);
        const std::size_t size = out.size() - start;
        if (size > UINT32_MAX) Refuse();
        for (std::size_t i = 0; i < 4; ++i) out[start + i] = static_cast<BYTE>(size >> (24 - 8 * i));
    }
};

bool HoldsAtoms(DWORD type) {
    constexpr DWORD types[] = {MovieCode("moov"), MovieCode("trak"), MovieCode("mdia"),
                               MovieCode("minf"), MovieCode("stbl"), MovieCode("tapt")};
    return std::ranges::find(types, type) != std::end(types);
}

std::vector<Atom> ParseAtoms(std::span<const BYTE> data) {
    std::vector<Atom> atoms;
    while (data.size() >= HeaderBytes) {
        const auto size = NumberAt<DWORD>(data, 0);
        if (size < HeaderBytes || size > data.size()) Refuse();
        Atom atom{.type = NumberAt<DWORD>(data, 4)};
        const std::span<const BYTE> body = data.subspan(HeaderBytes, size - HeaderBytes);
        if (HoldsAtoms(atom.type))
            atom.atoms = ParseAtoms(body);
        else
            atom.data.assign(body.begin(), body.end());
        atoms.push_back(std::move(atom));
        data = data.subspan(size);
    }
    return atoms;
}

Bytes ReadAt(HANDLE file, LONGLONG place, std::size_t bytes) {
    Bytes data(bytes);
    DWORD read = 0;
    if (SeekFile(file, place, FILE_BEGIN) < 0 ||
        !ReadFile(file, data.data(), static_cast<DWORD>(bytes), &read, nullptr) || read != bytes)
        throw MediaFailure{AVERROR(EIO)};
    return data;
}

/// The header of the whole movie, which follows the media data or comes before them.
Atom ReadMovieHeader(HANDLE file) {
    const LONGLONG end = GetFileSize64(file);
    for (LONGLONG place = 0; end - place >= static_cast<LONGLONG>(HeaderBytes);) {
        const Bytes header = ReadAt(file, place, HeaderBytes);
        ULONGLONG size = NumberAt<DWORD>(header, 0);
        const auto type = NumberAt<DWORD>(header, 4);
        if (size == 1) size = NumberAt<ULONGLONG>(ReadAt(file, place, LongHeaderBytes), HeaderBytes);
        if (size < HeaderBytes || size > static_cast<ULONGLONG>(end - place)) Refuse();
        if (type == MovieCode("moov") && size <= INT32_MAX)
            return ParseAtoms(ReadAt(file, place, static_cast<std::size_t>(size))).front();
        place += static_cast<LONGLONG>(size);
    }
    Refuse();
}

// ---- Tracks

/// Walks through the samples of a track in the order of their decoding, many at a time where they are alike. A track
/// of plain sound has millions.
class Samples {
public:
    struct Run {
        LONGLONG place = 0;  ///< in the movie
        ULONGLONG bytes = 0;
        DWORD count = 0;
    };

    explicit Samples(Atom& table)
        : times_(table.Need(MovieCode("stts")).data),
          sizes_(table.Need(MovieCode("stsz")).data),
          groups_(table.Need(MovieCode("stsc")).data),
          hasLongPlaces_(table.Find(MovieCode("co64")) != nullptr),
          places_(table.Need(hasLongPlaces_ ? MovieCode("co64") : MovieCode("stco")).data),
          size_(NumberAt<DWORD>(sizes_, 4)),
          count_(NumberAt<DWORD>(sizes_, 8)) {
        if (size_ == 0 && (sizes_.size() - 12) / 4 < count_) Refuse();
    }

    /// What lies together and begins before that time. Nothing when the next sample begins later, or there is none.
    std::optional<Run> Next(LONGLONG until) {
        while (next_ < count_ && leftOfTime_ == 0) {
            if (timeEntry_ >= NumberAt<DWORD>(times_, 4)) Refuse();
            leftOfTime_ = NumberAt<DWORD>(times_, 8 + std::size_t{timeEntry_} * 8);
            length_ = NumberAt<DWORD>(times_, 12 + std::size_t{timeEntry_++} * 8);
        }
        if (next_ >= count_ || time_ >= until) return {};
        if (leftOfGroup_ == 0) EnterGroup();
        DWORD count = std::min({leftOfTime_, leftOfGroup_, count_ - next_});
        if (length_ > 0) count = static_cast<DWORD>(std::min<LONGLONG>(count, (until - time_ + length_ - 1) / length_));
        Run run{place_, 0, count};
        if (size_ > 0)
            run.bytes = ULONGLONG{size_} * count;
        else
            for (DWORD i = 0; i < count; ++i) run.bytes += NumberAt<DWORD>(sizes_, 12 + (std::size_t{next_} + i) * 4);
        place_ += static_cast<LONGLONG>(run.bytes);
        time_ += LONGLONG{length_} * count;
        next_ += count;
        leftOfTime_ -= count;
        leftOfGroup_ -= count;
        return run;
    }
    bool HasEnded() const { return next_ >= count_; }

private:
    void EnterGroup() {
        const auto entries = NumberAt<DWORD>(groups_, 4);
        const auto firstOf = [&](DWORD entry) { return NumberAt<DWORD>(groups_, 8 + std::size_t{entry} * 12); };
        if (entries == 0) Refuse();
        ++group_;
        while (groupEntry_ + 1 < entries && firstOf(groupEntry_ + 1) <= group_) ++groupEntry_;
        leftOfGroup_ = NumberAt<DWORD>(groups_, 12 + std::size_t{groupEntry_} * 12);
        if (leftOfGroup_ == 0 || group_ > NumberAt<DWORD>(places_, 4)) Refuse();
        const std::size_t index = group_ - 1;
        place_ = hasLongPlaces_ ? NumberAt<LONGLONG>(places_, 8 + index * 8) : NumberAt<DWORD>(places_, 8 + index * 4);
    }

    const Bytes times_, sizes_, groups_;
    const bool hasLongPlaces_;
    const Bytes places_;
    const DWORD size_;  ///< of each; 0 when they differ
    const DWORD count_;
    DWORD next_ = 0;
    LONGLONG time_ = 0;
    DWORD timeEntry_ = 0, leftOfTime_ = 0, length_ = 0;
    DWORD group_ = 0, groupEntry_ = 0, leftOfGroup_ = 0;
    LONGLONG place_ = 0;
};

struct Track {
    Atom* table;
    DWORD unitsPerSecond;
    DWORD description;  ///< the one that all samples have
    struct Piece {
        DWORD samples = 0;
        ULONGLONG bytes = 0;
    };
    std::vector<Piece> pieces;  ///< one for each half second

    LONGLONG EndOf(std::size_t piece) const {
        return static_cast<LONGLONG>(piece + 1) * unitsPerSecond / PiecesPerSecond;
    }
};

Track TrackOf(Atom& atom) {
    Atom& media = atom.Need(MovieCode("mdia"));
    const Bytes& header = media.Need(MovieCode("mdhd")).data;
    const bool isLong = !header.empty() && header[0] == 1;
    Track track{.table = &media.Need(MovieCode("minf")).Need(MovieCode("stbl")),
                .unitsPerSecond = NumberAt<DWORD>(header, isLong ? 20 : 12),
                .description = 1,
                .pieces = {}};
    if (track.unitsPerSecond == 0) Refuse();
    Samples samples(*track.table);
    for (std::size_t i = 0; !samples.HasEnded(); ++i) {
        if (i == MostPieces) Refuse();
        Track::Piece piece;
        while (const auto run = samples.Next(track.EndOf(i))) {
            piece.samples += run->count;
            piece.bytes += run->bytes;
        }
        track.pieces.push_back(piece);
    }
    return track;
}

/// What the tables say of places, for media data that begin there.
void SetPlaces(std::vector<Track>& tracks, ULONGLONG begin, bool hasLongPlaces) {
    std::size_t longest = 0;
    for (const Track& track : tracks) longest = std::max(longest, track.pieces.size());
    std::vector<std::vector<ULONGLONG>> places(tracks.size());
    for (std::size_t i = 0; i < longest; ++i)
        for (std::size_t k = 0; k < tracks.size(); ++k) {
            if (i >= tracks[k].pieces.size() || !tracks[k].pieces[i].samples) continue;
            places[k].push_back(begin);
            begin += tracks[k].pieces[i].bytes;
        }
    for (std::size_t k = 0; k < tracks.size(); ++k) {
        Bytes groups, offsets;
        DWORD entries = 0, number = 0, before = 0;
        for (const Track::Piece& piece : tracks[k].pieces) {
            if (!piece.samples) continue;
            ++number;
            if (piece.samples == std::exchange(before, piece.samples)) continue;
            Put(groups, number);
            Put(groups, piece.samples);
            Put(groups, tracks[k].description);
            ++entries;
        }
        for (const ULONGLONG place : places[k]) {
            if (hasLongPlaces)
                Put(offsets, place);
            else
                Put(offsets, static_cast<DWORD>(place));
        }
        const auto withCount = [](DWORD count, const Bytes& rows) {
            Bytes data;
            Put(data, DWORD{0});
            Put(data, count);
            data.insert(data.end(), rows.begin(), rows.end());
            return data;
        };
        Atom& table = *tracks[k].table;
        table.Need(MovieCode("stsc")).data = withCount(entries, groups);
        Atom* const old = table.Find(MovieCode("co64"));
        Atom& placeTable = old ? *old : table.Need(MovieCode("stco"));
        placeTable.type = hasLongPlaces ? MovieCode("co64") : MovieCode("stco");
        placeTable.data = withCount(number, offsets);
    }
}

/// In place of what the writer of the movie says of itself.
void SetTexts(Atom& movie, const std::vector<MovieText>& texts) {
    std::erase_if(movie.atoms, [](const Atom& atom) { return atom.type == MovieCode("udta"); });
    Atom data{.type = MovieCode("udta")};
    for (const MovieText& text : texts) {
        Atom atom{.type = text.code};
        const auto length = static_cast<WORD>(std::min(text.text.size(), LongestText));
        Put(atom.data, length);
        Put(atom.data, UnicodeText);
        atom.data.insert(atom.data.end(), text.text.begin(), text.text.begin() + length);
        data.atoms.push_back(std::move(atom));
    }
    if (!data.atoms.empty()) movie.atoms.push_back(std::move(data));
}

/// Some players find the shape of pixels only beside some codecs. They all go by the size at which a track is shown.
void SetShownSize(Atom& track) {
    constexpr std::size_t sizeBytes = 8;
    Atom* const apertures = track.Find(MovieCode("tapt"));
    const Atom* const shown = apertures ? apertures->Find(MovieCode("clef")) : nullptr;
    Bytes& header = track.Need(MovieCode("tkhd")).data;
    if (!shown || shown->data.size() < sizeBytes || header.size() < sizeBytes) return;
    std::copy(shown->data.end() - sizeBytes, shown->data.end(), header.end() - sizeBytes);
}

// ---- The film

Bytes Compressed(const Bytes& header) {
    uLongf size = compressBound(header.size());
    Bytes packed(size);
    if (compress2(packed.data(), &size, header.data(), header.size(), Z_BEST_COMPRESSION) != Z_OK) Refuse();
    packed.resize(size);
    Atom method{.type = MovieCode("dcom")}, data{.type = MovieCode("cmvd")};
    Put(method.data, MovieCode("zlib"));
    Put(data.data, static_cast<DWORD>(header.size()));
    data.data.insert(data.data.end(), packed.begin(), packed.end());
    const Atom movie{.type = MovieCode("moov"),
                     .data = {},
                     .atoms = {{.type = MovieCode("cmov"), .data = {}, .atoms = {method, data}}}};
    Bytes out;
    movie.Write(out);
    return out;
}

/// What was copied of a track gives its room back, since a large film may not fit twice. Some disks wait for each part
/// that is freed, so those are large.
class CopiedPart {
public:
    void Add(HANDLE file, LONGLONG place, LONGLONG bytes) {
        constexpr LONGLONG FreedBytes = 32 << 20;
        if (place != end_) begin_ = place;
        end_ = place + bytes;
        if (end_ - begin_ < FreedBytes) return;
        FreeFilePart(file, begin_, end_ - begin_);
        begin_ = end_;
    }

private:
    LONGLONG begin_ = 0, end_ = 0;
};

class Flattening {
public:
    Flattening(HANDLE movie, HANDLE film, MovieStyle style, const std::vector<MovieText>& texts)
        : source_(movie), film_(film), style_(style), movie_(ReadMovieHeader(movie)) {
        SetTexts(movie_, texts);
        for (Atom& atom : movie_.atoms) {
            if (atom.type != MovieCode("trak")) continue;
            SetShownSize(atom);
            tracks_.push_back(TrackOf(atom));
        }
        for (const Track& track : tracks_)
            for (const Track::Piece& piece : track.pieces) bytes_ += piece.bytes;
        // Headers that the places go past make up a small part of a film.
        hasLongPlaces_ = bytes_ > UINT32_MAX - UINT32_MAX / 16;
        // The old tables are read for their data once more while the new ones are written.
        for (const Track& track : tracks_) samples_.emplace_back(*track.table);
        copiedParts_.resize(tracks_.size());
    }

    /// False when it was given up.
    bool Write(const std::function<bool(double)>& goesOn) {
        WriteFileType();
        if (style_ == MovieStyle::Plain) {
            WriteDataHeader();
            if (!CopyData(goesOn)) return false;
            Write(HeaderFor(LongHeaderBytes));
        } else {
            Write(FrontHeader());
            WriteDataHeader();
            if (!CopyData(goesOn)) return false;
        }
        return true;
    }

private:
    /// For data that begins so far behind the file's type.
    Bytes HeaderFor(ULONGLONG begin) {
        SetPlaces(tracks_, FileTypeBytes + begin, hasLongPlaces_);
        Bytes header;
        movie_.Write(header);
        return header;
    }

    /// Where it stands in front, it changes the places that it tells.
    Bytes FrontHeader() {
        if (style_ == MovieStyle::FastStart) return HeaderFor(HeaderFor(0).size() + LongHeaderBytes);
        std::size_t room = Compressed(HeaderFor(0)).size();
        for (;;) {
            // Other places can take a little more when they are packed.
            room += room / 32 + 64;
            Bytes header = Compressed(HeaderFor(room + LongHeaderBytes));
            if (header.size() + HeaderBytes > room) continue;
            Put(header, static_cast<DWORD>(room - header.size()));
            Put(header, MovieCode("free"));
            header.resize(room);
            return header;
        }
    }

    /// Sites that films are uploaded to, and phones, know them by it. Without it some take them for unknown data.
    void WriteFileType() const {
        Bytes type;
        Put(type, FileTypeBytes);
        Put(type, MovieCode("ftyp"));
        Put(type, MovieCode("qt  "));
        Put(type, FormatVersion);
        Put(type, MovieCode("qt  "));
        Write(type);
    }

    void WriteDataHeader() {
        Bytes header;
        if (bytes_ + HeaderBytes <= UINT32_MAX) {
            Put(header, DWORD{HeaderBytes});
            Put(header, MovieCode("wide"));
            Put(header, static_cast<DWORD>(bytes_ + HeaderBytes));
            Put(header, MovieCode("mdat"));
        } else {
            Put(header, DWORD{1});
            Put(header, MovieCode("mdat"));
            Put(header, bytes_ + LongHeaderBytes);
        }
        Write(header);
    }

    void Write(std::span<const BYTE> data) const {
        if (!WriteFile(film_, data.data(), static_cast<DWORD>(data.size()), nullptr, nullptr)) throw WriteFailure();
    }

    bool CopyData(const std::function<bool(double)>& goesOn) {
        ULONGLONG copied = 0;
        bool isLeft = true;
        for (std::size_t i = 0; isLeft; ++i) {
            isLeft = false;
            for (std::size_t k = 0; k < tracks_.size(); ++k) {
                while (const auto run = samples_[k].Next(tracks_[k].EndOf(i)))
                    for (ULONGLONG done = 0; done < run->bytes;) {
                        const auto part = static_cast<std::size_t>(std::min<ULONGLONG>(run->bytes - done, CopyBytes));
                        const LONGLONG place = run->place + static_cast<LONGLONG>(done);
                        Write(ReadAt(source_, place, part));
                        copiedParts_[k].Add(source_, place, static_cast<LONGLONG>(part));
                        done += part;
                        copied += part;
                    }
                isLeft |= !samples_[k].HasEnded();
            }
            if (!goesOn(static_cast<double>(copied) / static_cast<double>(std::max<ULONGLONG>(bytes_, 1))))
                return false;
        }
        return true;
    }

    const HANDLE source_, film_;
    const MovieStyle style_;
    Atom movie_;
    std::vector<Track> tracks_;
    std::deque<Samples> samples_;
    std::vector<CopiedPart> copiedParts_;  ///< of each track
    ULONGLONG bytes_ = 0;
    bool hasLongPlaces_ = false;
};

}  // namespace

bool HasAllHints(HANDLE movie) {
    Atom header = ReadMovieHeader(movie);
    std::ptrdiff_t hints = 0, tracks = 0;
    for (Atom& atom : header.atoms) {
        if (atom.type != MovieCode("trak")) continue;
        const Bytes& handler = atom.Need(MovieCode("mdia")).Need(MovieCode("hdlr")).data;
        ++(NumberAt<DWORD>(handler, 8) == MovieCode("hint") ? hints : tracks);
    }
    return hints == tracks;
}

HRESULT ReadSampleSizes(HANDLE movie, std::vector<float>* sizes) try {
    Atom header = ReadMovieHeader(movie);
    const Bytes& table = header.Need(MovieCode("trak"))
                             .Need(MovieCode("mdia"))
                             .Need(MovieCode("minf"))
                             .Need(MovieCode("stbl"))
                             .Need(MovieCode("stsz"))
                             .data;
    const auto same = NumberAt<DWORD>(table, 4), count = NumberAt<DWORD>(table, 8);
    if (!same && (table.size() - 12) / 4 < count) Refuse();
    sizes->clear();
    for (DWORD i = 0; i < count; ++i)
        sizes->push_back(static_cast<float>(same ? same : NumberAt<DWORD>(table, 12 + std::size_t{i} * 4)));
    return S_OK;
} catch (const MediaFailure& failure) {
    return ResultOf(failure);
}

HRESULT FlattenMovie(HANDLE movie, HANDLE film, MovieStyle style, const std::vector<MovieText>& texts,
                     const std::function<bool(double)>& goesOn) try {
    return Flattening(movie, film, style, texts).Write(goesOn) ? S_OK : S_FALSE;
} catch (const MediaFailure& failure) {
    return ResultOf(failure);
}
