#include "platform/media/mpeg/mpeg_film.h"

#include <algorithm>
#include <cstring>
#include <list>
#include <mutex>

#include "platform/base/clock.h"
#include "platform/media/ffmpeg/ffmpeg.h"
#include "platform/media/mpeg/film_length.h"
#include "platform/media/mpeg/mpeg_index.h"

namespace {

constexpr BYTE PackHeader[] = {0x00, 0x00, 0x01, 0xBA};
constexpr std::size_t FirstLookBytes = 1 << 13;
constexpr std::size_t SecondLookBytes = 1 << 16;
constexpr int SureScore = 25;
constexpr int LowestScore = 1;

constexpr std::size_t MostShelfBytes = std::size_t{64} << 20;
constexpr std::size_t MostShelfFilms = 64;

/// Where a song begins behind its texts (ID3): the cover among them can look like any film.
std::int64_t BytesOfTexts(FileWindow& file) {
    constexpr std::size_t headBytes = 10;
    const std::span<const BYTE> head = file.At(0, headBytes);
    if (head.size() < headBytes || std::memcmp(head.data(), "ID3", 3) != 0) return 0;
    std::int64_t bytes = 0;
    for (const BYTE sevenBits : head.subspan(6, 4)) bytes = bytes << 7 | (sevenBits & 0x7F);
    return static_cast<std::int64_t>(headBytes) + bytes;
}

/// Some programs put songs into the frame of a .wav file, and players take them by the name that they keep.
std::int64_t BytesOfWaveHeader(FileWindow& file, std::int64_t begin) {
    constexpr std::size_t chunkHead = 8;
    constexpr WORD mpeg = 0x50, layer3 = 0x55;
    const std::span<const BYTE> start = file.At(begin, FirstLookBytes);
    const auto is = [&](std::size_t at, const char* id) { return std::memcmp(&start[at], id, 4) == 0; };
    if (start.size() < 12 || !is(0, "RIFF") || !is(8, "WAVE")) return 0;
    WORD coding = 0;
    DWORD bytes = 0;
    for (std::size_t at = 12; at + chunkHead + sizeof coding <= start.size(); at += chunkHead + bytes + bytes % 2) {
        if (is(at, "data")) return coding == mpeg || coding == layer3 ? static_cast<std::int64_t>(at + chunkHead) : 0;
        std::memcpy(&bytes, &start[at + 4], sizeof bytes);
        if (is(at, "fmt ")) std::memcpy(&coding, &start[at + chunkHead], sizeof coding);
    }
    return 0;
}

/// Sectors that couldn't be read off a disc, or that a download still lacks, are zeros. The film begins behind them.
std::int64_t BytesOfZeros(FileWindow& file, std::int64_t begin) {
    constexpr std::int64_t sector = 512, most = 1 << 24;
    std::int64_t bytes = 0;
    while (bytes < most) {
        const std::span<const BYTE> data = file.At(begin + bytes, SecondLookBytes);
        const auto first = std::ranges::find_if(data, [](BYTE byte) { return byte != 0; });
        bytes += first - data.begin();
        if (first != data.end() || data.empty()) break;
    }
    return bytes / sector * sector;
}

/// Films of Video CDs are copied with the sectors around them, and the first ones of these are empty.
bool HasDiscSectors(std::span<const BYTE> start) {
    return start.size() >= 12 && std::memcmp(start.data(), "RIFF", 4) == 0 && std::memcmp(&start[8], "CDXA", 4) == 0;
}

/// The libraries know all formats of the world, and so which of them aren't MPEG however much they look like it.
std::optional<MpegIndex::Kind> KindOf(FileWindow& file, std::int64_t begin, const std::string& path) {
    for (const std::size_t wanted : {FirstLookBytes, SecondLookBytes}) {
        std::span<const BYTE> start = file.At(begin, wanted);
        if (start.size() >= 4 && std::equal(std::begin(PackHeader), std::end(PackHeader), start.begin()))
            return MpegIndex::Kind::Program;
        if (HasDiscSectors(start)) return MpegIndex::Kind::Program;
        start = start.first(std::min(start.size(), wanted));
        std::vector<BYTE> padded(start.begin(), start.end());
        padded.resize(start.size() + AVPROBE_PADDING_SIZE);
        const AVProbeData data{"", padded.data(), static_cast<int>(start.size()), nullptr};
        int score = 0;
        const AVInputFormat* format = av_probe_input_format3(&data, 1, &score);
        if (!format || (score <= SureScore && wanted == FirstLookBytes)) continue;
        if (std::strcmp(format->name, "mpeg") == 0) return MpegIndex::Kind::Program;
        if (std::strcmp(format->name, "mpegvideo") == 0) return MpegIndex::Kind::Pictures;
        // A few bytes of any program or table can look like a frame of sound: only the name tells a damaged song.
        const bool isSound = score > LowestScore || av_match_ext(path.c_str(), format->extensions);
        if (std::strcmp(format->name, "mp3") == 0 && isSound) return MpegIndex::Kind::Sound;
        return std::nullopt;
    }
    return std::nullopt;
}

}  // namespace

/// The films that were opened last. Those that nobody reads any more stay while all together take little memory.
class FilmShelf {
public:
    std::shared_ptr<MpegFilm> Find(const MpegFilm::Key& key) {
        std::lock_guard guard(lock_);
        const auto found =
            std::find_if(films_.begin(), films_.end(), [&](const auto& film) { return film->key_ == key; });
        if (found == films_.end()) return nullptr;
        films_.splice(films_.begin(), films_, found);
        return films_.front();
    }

    void Add(const std::shared_ptr<MpegFilm>& film) {
        std::lock_guard guard(lock_);
        films_.push_front(film);
        std::size_t bytes = 0, count = 0;
        std::erase_if(films_, [&](const std::shared_ptr<MpegFilm>& kept) {
            bytes += kept->Index().MemoryBytes();
            return (++count > MostShelfFilms || bytes > MostShelfBytes) && kept.use_count() == 1;
        });
    }

private:
    Lock lock_;
    std::list<std::shared_ptr<MpegFilm>> films_;
};

MpegFilm::MpegFilm(Key key) : key_(std::move(key)) {}
MpegFilm::~MpegFilm() = default;

HRESULT MpegFilm::Open(LPCSTR path, std::shared_ptr<MpegFilm>& film) {
    static FilmShelf shelf;
    film.reset();
    try {
        Key key{path};
        const UniqueFile opened = OpenFile(key);
        film = shelf.Find(key);
        if (film) return S_OK;
        FileWindow file(opened.get());
        std::shared_ptr<MpegFilm> made(new MpegFilm(key));
        if (!made->ReadStreams(file)) return E_INVALIDARG;
        shelf.Add(made);
        film = std::move(made);
        return S_OK;
    } catch (const MediaFailure& failure) {
        return ResultOf(failure);
    }
}

UniqueFile MpegFilm::OpenFile(Key& key) {
    UniqueFile file(CreateFile(key.path.c_str(), GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_DELETE, nullptr,
                               OPEN_EXISTING, 0, nullptr));
    FILETIME written{};
    if (!file || !GetFileIdentity(key.path.c_str(), &key.identity) ||
        !GetFileTime(file.get(), nullptr, nullptr, &written))
        throw MediaFailure{AVERROR(EIO)};
    key.size = GetFileSize64(file.get());
    key.written = FileTimeValue(written);
    return file;
}

UniqueFile MpegFilm::OpenFile() const {
    Key key{key_.path};
    UniqueFile file = OpenFile(key);
    if (!(key == key_)) throw MediaFailure{AVERROR(ESTALE)};
    return file;
}

bool MpegFilm::ReadStreams(FileWindow& file) {
    if (const std::int64_t texts = BytesOfTexts(file); texts < key_.size) begin_ = texts;
    begin_ += BytesOfWaveHeader(file, begin_);
    begin_ += BytesOfZeros(file, begin_);
    const std::optional<MpegIndex::Kind> kind = KindOf(file, begin_, key_.path);
    if (!kind) return false;
    index_ = std::make_unique<MpegIndex>(*kind, begin_);
    for (const MpegIndex::Stream& found : index_->ReadStreams(file)) {
        Stream stream;
        stream.number = found.number;
        if (found.sound) {
            stream.rate = {found.sound->rate, 1};
            stream.channels = found.sound->channels;
            stream.bitRate = found.sound->bitRate;
        } else {
            const SequenceHeader& pictures = found.pictures;
            stream.isPictures = true;
            stream.rate = pictures.rate;
            stream.bitRate = pictures.bitRate;
            stream.width = pictures.width;
            stream.height = pictures.height;
            stream.isMpeg2 = pictures.isMpeg2;
            stream.profile = pictures.profile;
            stream.level = pictures.level;
        }
        streams_.push_back(stream);
    }
    lengths_.resize(streams_.size());
    finder_ = std::make_unique<FilmLengths>(*index_, begin_, key_.size);
    return !streams_.empty() || HasUnreadable(true) || HasUnreadable(false);
}

bool MpegFilm::HasUnreadable(bool arePictures) const { return index_->HasUnreadable(arePictures); }

std::int64_t MpegFilm::Length(std::size_t stream) {
    if (index_->IsComplete()) return index_->Length(stream);
    std::lock_guard guard(lengthsLock_);
    try {
        if (!lengths_[stream]) {
            const UniqueFile opened = OpenFile();
            FileWindow file(opened.get());
            lengths_[stream] = finder_->Find(stream, streams_[stream], file);
        }
        return std::max(*lengths_[stream], index_->Length(stream));
    } catch (const MediaFailure&) {
        return index_->Length(stream);
    }
}
