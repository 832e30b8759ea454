#include "platform/media/mpeg/mpeg_film.h"

#include <algorithm>
#include <cstring>
#include <list>
#include <mutex>

#include "platform/base/clock.h"
#include "platform/media/ffmpeg/ffmpeg.h"
#include "platform/media/mpeg/mpeg_index.h"

namespace {

constexpr BYTE PackHeader[] = {0x00, 0x00, 0x01, 0xBA};
constexpr std::size_t FirstLookBytes = 1 << 13;
constexpr std::size_t SecondLookBytes = 1 << 16;
constexpr int SureScore = 25;
constexpr int LowestScore = 1;

// Where films end: so much is read first, and so much at most when no whole picture lies in it.
constexpr std::int64_t EndingBytes = 1 << 18;
constexpr std::int64_t LongestEndingBytes = 1 << 23;

/// So many bytes tell how fast the clock goes at their place.
constexpr std::int64_t NearBytes = 1 << 19;

constexpr std::int64_t StampsPerSecond = 90000;
constexpr std::int64_t StampCycle = std::int64_t{1} << 33;

/// Rests that are read at once: they give exact lengths.
constexpr std::int64_t ShortRestBytes = 1 << 21;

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

/// Frames or samples in the time of so many stamps.
std::int64_t LengthOf(std::int64_t stamps, const Fraction& rate) {
    const std::int64_t divisor = StampsPerSecond * rate.denominator;
    return (stamps * rate.numerator + divisor / 2) / divisor;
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
            lengths_[stream] = FindLength(stream, file);
        }
        return std::max(*lengths_[stream], index_->Length(stream));
    } catch (const MediaFailure&) {
        return index_->Length(stream);
    }
}

std::int64_t MpegFilm::FindLength(std::size_t stream, FileWindow& file) {
    const std::int64_t size = key_.size - begin_;
    if (size - index_->BytesRead() <= ShortRestBytes) {
        index_->ReadWhole(file);
        return index_->Length(stream);
    }
    if (const std::optional<std::int64_t> noted = index_->NotedLength(stream, size)) return *noted;
    index_->ReadSample(file);
    const Fraction& rate = streams_[stream].rate;
    const auto estimated =
        static_cast<std::int64_t>(static_cast<double>(index_->Length(stream)) * static_cast<double>(size) /
                                  static_cast<double>(index_->BytesRead()));
    if (const std::optional<std::int64_t> stamps = StampsBetweenEnds(stream, file)) {
        const std::int64_t expected = estimated * rate.denominator * StampsPerSecond / rate.numerator;
        return LengthOf(std::max(*stamps, StampsAcrossJoints(*stamps, expected, file)), rate);
    }
    // Streams without time stamps go on as they began, or say themselves where they are.
    const std::int64_t counted = streams_[stream].isPictures ? LengthFromNumbers(file).value_or(0) : 0;
    const bool isPlausible = counted > estimated / 4 && counted / 4 < estimated;
    return isPlausible ? counted : estimated;
}

/// The end of the file may belong to another film than its begin. Where the time between the two doesn't suit the
/// bytes, the clocks at some places in the file tell more. A part in which the clock leaps lasts as long as its bytes
/// do elsewhere; `expected` is what the whole lasts if it goes on as it begins.
std::int64_t MpegFilm::StampsAcrossJoints(std::int64_t stamps, std::int64_t expected, FileWindow& file) const {
    constexpr int parts = 32;
    const auto clockAt = [&](std::int64_t position) {
        ProgramItem item = ReadProgramItem(file, position);
        while (item.kind != ProgramItem::Kind::Pack && item.kind != ProgramItem::Kind::End)
            item = ReadProgramItem(file, item.next);
        return item;
    };
    const ProgramItem first = clockAt(0);
    if (first.bytesPerSecond == 0) return 0;
    const std::int64_t least = key_.size / first.bytesPerSecond * StampsPerSecond * 9 / 10;
    const std::int64_t before = (clockAt(key_.size / 2).clock - first.clock) & (StampCycle - 1);
    const bool isEven = before < (stamps - before) * 2 && stamps - before < before * 2;
    if (stamps >= least && stamps * 4 / 3 >= expected && isEven) return 0;

    int leaps = 0;
    std::int64_t sum = 0, usual = expected / parts, last = first.clock;
    for (int i = 1; i <= parts; ++i) {
        const ProgramItem next = clockAt((key_.size - EndingBytes) / parts * i);
        if (next.kind == ProgramItem::Kind::End) return 0;
        const std::int64_t length = (next.clock - last) & (StampCycle - 1);
        last = next.clock;
        const bool isOneFilm = length >= least / parts && length <= std::max(usual, least / parts) * 8;
        if (isOneFilm)
            usual = length;
        else
            ++leaps;
        sum += isOneFilm ? length : usual;
    }
    if (leaps <= parts / 8) return sum;

    // Between many short films the clock also goes on by chance, and not as far as the bytes do.
    double time = 0, bytes = 0;
    for (int i = 0; i < parts; ++i) {
        const ProgramItem begin = clockAt((key_.size - NearBytes) / parts * i);
        const ProgramItem end = clockAt(begin.position + NearBytes);
        const std::int64_t length = (end.clock - begin.clock) & (StampCycle - 1);
        if (end.kind == ProgramItem::Kind::End || length > StampCycle / 2) continue;
        time += static_cast<double>(length);
        bytes += static_cast<double>(end.position - begin.position);
    }
    return bytes > 0 ? static_cast<std::int64_t>(time / bytes * static_cast<double>(key_.size)) : sum;
}

/// What the last bytes of the file hold.
MpegIndex& MpegFilm::Ending(std::int64_t bytes, FileWindow& file) {
    if (!ending_ || bytes > EndingBytes) {
        const auto kind = index_->IsProgram() ? MpegIndex::Kind::Program : MpegIndex::Kind::Pictures;
        ending_ = std::make_unique<MpegIndex>(kind, key_.size - bytes);
        ending_->ReadWhole(file);
    }
    return *ending_;
}

/// Groups of pictures tell the time at which they show.
std::optional<std::int64_t> MpegFilm::LengthFromNumbers(FileWindow& file) {
    const std::optional<std::int64_t> begin = index_->FirstNumber();
    std::optional<std::int64_t> end;
    for (std::int64_t bytes = EndingBytes; begin && !end && bytes <= std::min(LongestEndingBytes, key_.size);
         bytes *= 2)
        end = Ending(bytes, file).FirstNumber();
    if (!end) return std::nullopt;
    return *end - *begin + ending_->Length(0);
}

std::optional<std::int64_t> MpegFilm::StampsBetweenEnds(std::size_t stream, FileWindow& file) {
    const std::optional<std::int64_t> begin = index_->BeginStamp(file);
    std::optional<std::int64_t> end;
    for (std::int64_t bytes = EndingBytes; begin && !end && bytes <= std::min(LongestEndingBytes, key_.size);
         bytes *= 2)
        end = Ending(bytes, file).EndStamp(streams_[stream].number);
    if (!end) return std::nullopt;
    // The end of another film may have smaller stamps than the begin of this.
    const std::int64_t stamps = (*end - *begin) & (StampCycle - 1);
    return stamps > StampCycle / 2 ? 0 : stamps;
}
