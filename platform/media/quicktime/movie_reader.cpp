#include "platform/media/quicktime/movie_reader.h"

extern "C" {
#include <libavutil/display.h>
}

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <numeric>
#include <optional>

#include "platform/media/ffmpeg/decoded_sound.h"
#include "platform/media/ffmpeg/picture_scaler.h"
#include "platform/media/ffmpeg/releases.h"
#include "platform/media/ffmpeg/track_reader.h"
#include "platform/media/quicktime/codes.h"
#include "platform/media/quicktime/mixed_codings.h"

namespace {

/// Nothing else may open a file: with FFmpeg's other readers a play list would open whatever it names.
constexpr const char* Readers = "mov,gif,dv";
constexpr double HighestRate = 1000;
constexpr AVRational Still{0, 1};

/// From one picture to the next, in the stream's unit. Only the index tells, where there is one: films are large.
std::vector<std::int64_t> PictureTimes(AVFormatContext& container, AVStream& stream) {
    std::vector<std::int64_t> times;
    for (int i = 0; i < avformat_index_get_entries_count(&stream); ++i) {
        const AVIndexEntry* const entry = avformat_index_get_entry(&stream, i);
        if (!(entry->flags & AVINDEX_DISCARD_FRAME)) times.push_back(entry->timestamp);
    }
    if (!times.empty() || stream.codecpar->codec_id != AV_CODEC_ID_GIF) return times;
    const PacketPtr packet = NewPacket();
    for (; av_read_frame(&container, packet.get()) >= 0; av_packet_unref(packet.get())) times.push_back(packet->dts);
    return times;
}

/// Clocks with coarse units make rates a little odd. A usual one is meant where both end at the same picture.
AVRational SimpleRate(double rate, double seconds) {
    const int whole = static_cast<int>(std::lround(rate)), television = static_cast<int>(std::lround(rate * 1.001));
    const bool hasTelevision = television > 0 && (television % 12 == 0 || television % 15 == 0);
    const double wholeError = std::abs(whole - rate), televisionError = std::abs(television / 1.001 - rate);
    const bool isTelevision = hasTelevision && televisionError < wholeError;
    if (whole < 1 || (isTelevision ? televisionError : wholeError) * seconds > 0.25) return av_d2q(rate, 1'000'000);
    return isTelevision ? AVRational{television * 1000, 1001} : AVRational{whole, 1};
}

/// Phones take fewer pictures when the light fades. At the mean of both rates a film would lose some of the others, so
/// this is the usual rate that a tenth of it has.
double FullRate(const std::vector<std::int64_t>& times, double unit, double mean) {
    constexpr double seconds = 2, clearlyMore = 1.02, muchMore = 1.9;  // a short leap isn't the light
    const auto pictures = static_cast<std::size_t>(std::lround(mean * seconds));
    if (pictures == 0 || times.size() < pictures * 2) return mean;
    std::vector<std::int64_t> lengths(times.size() - pictures);
    for (std::size_t i = 0; i < lengths.size(); ++i) lengths[i] = times[i + pictures] - times[i];
    const auto tenth = lengths.begin() + static_cast<std::ptrdiff_t>(lengths.size() / 10);
    std::ranges::nth_element(lengths, tenth);
    const double full = static_cast<double>(pictures) / (static_cast<double>(std::max<std::int64_t>(*tenth, 1)) * unit);
    const bool isUsual =
        std::ranges::any_of(std::array{24, 25, 30, 50, 60}, [&](int usual) { return std::abs(usual - full) < 0.25; });
    return isUsual && full > mean * clearlyMore && full < mean * muchMore ? full : mean;
}

/// Pictures a second where the film moves: with its pauses a film would lose pictures everywhere else.
AVRational RateOf(const std::vector<std::int64_t>& times, const AVStream& stream) {
    if (times.size() < 2) {
        const bool isStill = times.size() == 1 && stream.nb_frames <= 1;
        // The one picture of a song stays as long as the film says, and other stills for a second.
        const double seconds = static_cast<double>(stream.duration) * av_q2d(stream.time_base);
        if (isStill && seconds > 1) return av_d2q(1 / seconds, 1'000'000);
        // From FFmpeg 6 on, the mean rate of tapes is that of their clock.
        const bool hasMean = stream.avg_frame_rate.num > 0 && av_q2d(stream.avg_frame_rate) <= HighestRate;
        const AVRational stated = hasMean ? stream.avg_frame_rate : stream.r_frame_rate;
        const bool isOdd = isStill || stated.num <= 0 || stated.den <= 0 || av_q2d(stated) > HighestRate;
        return isOdd ? Still : av_d2q(av_q2d(stated), 1'000'000);
    }
    std::vector<std::int64_t> gaps(times.size());
    std::adjacent_difference(times.begin(), times.end(), gaps.begin());
    gaps.erase(gaps.begin());
    const auto middle = gaps.begin() + static_cast<std::ptrdiff_t>(gaps.size() / 2);
    std::ranges::nth_element(gaps, middle);
    const double longest = static_cast<double>(*middle) * 1.5;
    double sum = 0, count = 0;
    for (const std::int64_t gap : gaps) {
        if (gap < 0 || static_cast<double>(gap) > longest) continue;
        sum += static_cast<double>(gap);
        ++count;
    }
    const double seconds = sum * av_q2d(stream.time_base);
    if (seconds <= 0 || count / seconds > HighestRate) return Still;
    const double mean = count / seconds, full = FullRate(times, av_q2d(stream.time_base), mean);
    return SimpleRate(full, full > mean ? 1 : seconds);  // the full one is known less exactly
}

/// Whether all pictures, and the end, come in step with the rate.
bool IsSteady(const std::vector<std::int64_t>& times, const AVStream& stream, double rate) {
    constexpr double tolerance = 0.05;  // seconds
    const auto isInStep = [&](std::int64_t length) {
        const double seconds = static_cast<double>(length) * av_q2d(stream.time_base);
        return std::abs(std::round(seconds * rate) / rate - seconds) < tolerance;
    };
    return isInStep(std::max<std::int64_t>(stream.duration, 0)) &&
           std::ranges::all_of(times, [&](std::int64_t time) { return isInStep(time - times.front()); });
}

bool HasOnlyKeys(AVStream& stream) {
    const int entries = avformat_index_get_entries_count(&stream);
    for (int i = 0; i < entries; ++i)
        if (!(avformat_index_get_entry(&stream, i)->flags & AVINDEX_KEYFRAME)) return false;
    return entries > 0;
}

int TurnsOf(const AVStream& stream) {
    const std::span<const BYTE> data = SideDataOf(stream, AV_PKT_DATA_DISPLAYMATRIX);
    std::int32_t matrix[9];
    if (data.size() < sizeof matrix) return 0;
    std::memcpy(matrix, data.data(), sizeof matrix);
    const double angle = av_display_rotation_get(matrix);  // counter-clockwise
    if (std::isnan(angle)) return 0;
    // Phones mirror the films that somebody takes of himself.
    const bool isMirrored = static_cast<double>(matrix[0]) * matrix[4] < static_cast<double>(matrix[1]) * matrix[3];
    return (4 - static_cast<int>(std::lround(angle / 90))) % 4 + (isMirrored ? MirroredTurns : 0);
}

LONG FieldOrderOf(const AVCodecParameters& codec) {
    constexpr int standardLines = 576;
    const AVFieldOrder order = codec.field_order;
    // DV leaves it to its pictures. Cameras take the lower field first.
    const bool isCamera = codec.codec_id == AV_CODEC_ID_DVVIDEO && codec.height <= standardLines;
    if (order == AV_FIELD_UNKNOWN && isCamera) return 2;
    // The second letter tells only how the lines are stored.
    if (order == AV_FIELD_TT || order == AV_FIELD_TB) return 1;
    return order == AV_FIELD_BB || order == AV_FIELD_BT ? 2 : -1;
}

DWORD CodeOf(const AVCodecParameters& codec) {
    if (codec.codec_tag) return __builtin_bswap32(codec.codec_tag);
    if (codec.codec_id == AV_CODEC_ID_GIF) return MovieCode("gif ");
    if (codec.codec_id == AV_CODEC_ID_DVVIDEO) return codec.height == 576 ? MovieCode("dvcp") : MovieCode("dvc ");
    return codec.codec_type == AVMEDIA_TYPE_AUDIO ? MovieCode("dvca") : 0;
}

/// Where the track ends, from the film's beginning on.
double SecondsOf(const AVFormatContext& container, const AVStream& stream, LONGLONG begin) {
    const double unit = av_q2d(stream.time_base);
    const double start = stream.start_time == AV_NOPTS_VALUE ? 0 : static_cast<double>(stream.start_time) * unit;
    const double length = stream.duration > 0
                              ? static_cast<double>(stream.duration) * unit
                              : static_cast<double>(std::max<std::int64_t>(container.duration, 0)) / 1e6;
    return std::clamp(start + length - static_cast<double>(begin) / 1e6, 0.0, 1e8);
}

int RunUpOf(AVCodecID codec) {
    switch (codec) {
        case AV_CODEC_ID_AAC:
            return 1;
        case AV_CODEC_ID_MP3:
            return 10;
        case AV_CODEC_ID_ADPCM_IMA_QT:
            // Each sample counts from the one before, from the film's first on.
            return 10'000'000;
        default:
            return 0;
    }
}

void DescribeSound(const AVStream& stream, double seconds, MovieTrack* track) {
    const AVCodecParameters& codec = *stream.codecpar;
    track->kind = MovieTrackKind::Sound;
    track->codec = NameOfSoundCode(track->code);
    const bool isPlain = IsPlainSound(track->code) && track->codec.empty();
    if (!isPlain && track->codec.empty()) track->codec = "<unknown>";
    track->sampleRate = static_cast<DWORD>(codec.sample_rate);
    track->channels = static_cast<WORD>(codec.ch_layout.nb_channels);
    const int bits = isPlain ? av_get_exact_bits_per_sample(codec.codec_id) : codec.bits_per_raw_sample;
    track->sampleBits = static_cast<WORD>(isPlain && bits <= 8 ? 8 : std::clamp((bits + 7) / 8 * 8, 16, 32));
    track->count = std::llround(seconds * codec.sample_rate);
    // Where the clock counts samples, it tells them; else they come in whole frames of the codec.
    const bool isExact = stream.time_base.num == 1 && stream.time_base.den % codec.sample_rate == 0;
    track->frameSamples = isExact ? 1 : std::max(codec.frame_size, 1);
    track->runUp = RunUpOf(codec.codec_id);
    const DWORD plainRate = track->sampleRate * track->channels * track->sampleBits / 8;
    track->byteRate = isPlain || codec.bit_rate <= 0 ? plainRate : static_cast<DWORD>(codec.bit_rate / 8);
}

void DescribePictures(AVFormatContext& container, AVStream& stream, double seconds, MovieTrack* track) {
    const AVCodecParameters& codec = *stream.codecpar;
    const AVDictionaryEntry* const name = av_dict_get(stream.metadata, "encoder", nullptr, 0);
    track->kind = MovieTrackKind::Pictures;
    track->codec = NameOfPictureCode(track->code);
    if (track->codec.empty()) track->codec = name ? name->value : "<unknown>";
    const std::vector<std::int64_t> times = PictureTimes(container, stream);
    AVRational rate = RateOf(times, stream);
    // Slides that stay for different times would come seconds too early or too late at their own rate.
    constexpr double slowest = 10;
    if (const double own = av_q2d(rate); own > 0 && own < slowest && !IsSteady(times, stream, own))
        rate = av_mul_q(rate, {static_cast<int>(std::ceil(slowest / own)), 1});
    const double end = seconds;
    // Where pictures are stored in another order, the track's length leaves out pauses between the last ones.
    const bool hasPauses = std::cmp_equal(times.size(), stream.nb_frames) &&
                           seconds * av_q2d(rate) > static_cast<double>(stream.nb_frames + 1);
    if (codec.video_delay > 0 && hasPauses) seconds = std::max(seconds, static_cast<double>(container.duration) / 1e6);
    track->rateNumerator = rate.num;
    track->rateDenominator = rate.den;
    track->count = rate.num ? std::max(std::llround(seconds * av_q2d(rate)), 1LL) : 1;
    // The last slide can be stored for a moment only, though it stands until the sound ends.
    const std::int64_t lastLength = times.empty() ? 0 : stream.duration - (times.back() - times.front());
    if (rate.num && times.size() > 1 && lastLength >= 0) {
        const double last = end - static_cast<double>(lastLength) * av_q2d(stream.time_base);
        track->count = std::max<LONGLONG>(track->count, std::llround(last * av_q2d(rate)) + 1);
    }
    track->isAllKeys = HasOnlyKeys(stream);
    track->turns = TurnsOf(stream);
    const bool isOnSide = track->turns % 2 != 0;
    track->width = isOnSide ? codec.height : codec.width;
    track->height = isOnSide ? codec.width : codec.height;
    // Depths above 32 are those of greys.
    const int depth = codec.bits_per_coded_sample;
    track->depth = depth <= 0 ? 24 : depth > 32 ? depth - 32 : depth;
    const AVRational shape = stream.sample_aspect_ratio.num ? stream.sample_aspect_ratio : codec.sample_aspect_ratio;
    if (shape.num > 0 && shape.den > 0) track->pixelAspect = isOnSide ? 1 / av_q2d(shape) : av_q2d(shape);
    track->fieldOrder = FieldOrderOf(codec);
}

MovieTrack Describe(AVFormatContext& container, AVStream& stream, LONGLONG begin) {
    const AVCodecParameters& codec = *stream.codecpar;
    MovieTrack track{.stream = stream.index, .code = CodeOf(codec)};
    const double seconds = SecondsOf(container, stream, begin);
    const bool isPicture = codec.codec_type == AVMEDIA_TYPE_VIDEO && codec.width > 0 && codec.height > 0 &&
                           av_image_check_size(codec.width, codec.height, 0, nullptr) >= 0;
    if (codec.codec_type == AVMEDIA_TYPE_AUDIO && codec.sample_rate > 0 && codec.ch_layout.nb_channels > 0)
        DescribeSound(stream, seconds, &track);
    else if (isPicture && !(stream.disposition & AV_DISPOSITION_ATTACHED_PIC))
        DescribePictures(container, stream, seconds, &track);
    else if (codec.codec_type == AVMEDIA_TYPE_SUBTITLE)
        track.kind = MovieTrackKind::Text;
    return track;
}

/// Rows of plain pixels have an even number of bytes. With 24 bits a pixel the decoder takes the last one for part of
/// the next row.
void TakeOutPadding(AVPacket& packet, const AVCodecParameters& codec) {
    const std::ptrdiff_t row = std::ptrdiff_t{codec.width} * 3, stride = row + row % 2;
    const bool hasPadding = codec.bits_per_coded_sample == 24 && stride > row;
    if (!hasPadding || packet.size < stride * codec.height) return;
    CheckMedia(av_packet_make_writable(&packet));
    for (int y = 1; y < codec.height; ++y)
        std::memmove(packet.data + y * row, packet.data + y * stride, static_cast<std::size_t>(row));
    av_shrink_packet(&packet, static_cast<int>(row * codec.height));
}

TrackFacts FactsOf(const Movie& movie, const MovieTrack& track) {
    // Half a track would pass for a whole one.
    if (track.codings && track.codings->views.empty()) throw MediaFailure{AVERROR(ENOMEM)};
    return {.readers = Readers,
            .stream = track.stream,
            .begin = movie.begin,
            .turns = track.turns,
            .mend = track.code == MovieCode("raw ") ? TakeOutPadding : nullptr,
            .codings = track.codings};
}

class Pictures final : public MoviePictures {
public:
    Pictures(const Movie& movie, const MovieTrack& track)
        : path_(movie.path),
          begin_(movie.begin),
          stream_(track.stream),
          count_(track.count),
          rate_(track.rateNumerator ? AVRational{track.rateNumerator, track.rateDenominator} : AVRational{1, 1}),
          pictures_(movie.path.c_str(), FactsOf(movie, track), rate_) {}

    HRESULT Read(LONGLONG number, IMediaPicture** picture) override try {
        *picture = nullptr;
        if (number < 0) return E_INVALIDARG;
        if (number >= count_) return S_FALSE;
        ComPtr<DecodedPicture> found = pictures_.Read(number);
        if (!found || pictures_.IsLost(number)) return E_FAIL;
        *picture = found.Detach();
        return S_OK;
    } catch (const MediaFailure& failure) {
        return ResultOf(failure);
    }

    HRESULT ReadStored(LONGLONG number, std::vector<BYTE>* data) override try {
        if (number < 0) return E_INVALIDARG;
        if (number >= count_) return S_FALSE;
        if (!stored_) stored_.emplace(path_.c_str(), Readers);
        // The last one that begins before the middle of the wanted picture.
        const AVRational unit = (*stored_)->streams[stream_]->time_base;
        const std::int64_t time = av_rescale_q_rnd(2 * number + 1, {rate_.den, rate_.num * 2}, unit, AV_ROUND_UP) - 1;
        CheckMedia(av_seek_frame(stored_->get(), stream_, time + av_rescale_q(begin_, AV_TIME_BASE_Q, unit),
                                 AVSEEK_FLAG_BACKWARD));
        const PacketPtr packet = NewPacket();
        do {
            av_packet_unref(packet.get());
            CheckMedia(av_read_frame(stored_->get(), packet.get()));
        } while (packet->stream_index != stream_);
        data->assign(packet->data, packet->data + packet->size);
        return S_OK;
    } catch (const MediaFailure& failure) {
        return ResultOf(failure);
    }

private:
    const std::string path_;
    const LONGLONG begin_;
    const int stream_;
    const LONGLONG count_;
    const AVRational rate_;
    SteadyPictures pictures_;
    std::optional<MediaContainer> stored_;  ///< once somebody asks
};

class Sound final : public MovieSound {
public:
    Sound(const Movie& movie, const MovieTrack& track)
        : form_{track.channels, track.sampleBits},
          sound_(movie.path.c_str(), FactsOf(movie, track), track.runUp, track.frameSamples) {}

    HRESULT Read(LONGLONG position, void* samples, DWORD count) override try {
        auto* const out = static_cast<BYTE*>(samples);
        std::memset(out, form_.bits == 8 ? 128 : 0, std::size_t{count} * form_.Bytes());
        for (DWORD filled = 0; filled < count;) {
            int offset = 0;
            const AVFrame* const frame = sound_.At(position + filled, &offset);
            if (!frame && sound_.Track().HasEndedEarly()) return E_FAIL;
            if (!frame) break;
            const auto length = static_cast<int>(std::min<std::int64_t>(
                offset < 0 ? -std::int64_t{offset} : frame->nb_samples - offset, count - filled));
            // Damaged times can lie beyond all counting.
            if (length <= 0) break;
            if (offset >= 0) CopySamples(*frame, offset, length, form_, out + std::size_t{filled} * form_.Bytes());
            filled += static_cast<DWORD>(length);
        }
        return S_OK;
    } catch (const MediaFailure& failure) {
        return ResultOf(failure);
    }

private:
    const SampleForm form_;
    SteadySound sound_;
};

/// Movies in fragments can't say that their first pictures only come late because of their order.
LONGLONG BeginOf(const AVFormatContext& container) {
    constexpr LONGLONG longestDelay = 250'000;
    LONGLONG begin = container.start_time == AV_NOPTS_VALUE ? 0 : std::max<LONGLONG>(container.start_time, 0);
    for (unsigned i = 0; i < container.nb_streams; ++i) {
        const AVStream& stream = *container.streams[i];
        const bool isFragmented = stream.codecpar->codec_type == AVMEDIA_TYPE_VIDEO && stream.nb_frames == 0;
        if (!isFragmented || stream.start_time == AV_NOPTS_VALUE) continue;
        const LONGLONG start = av_rescale_q(stream.start_time, stream.time_base, AV_TIME_BASE_Q);
        if (start > begin && start - begin < longestDelay) return start;
    }
    return begin;
}

}  // namespace

HRESULT OpenMovie(const std::string& path, Movie* movie) try {
    const std::vector<std::shared_ptr<const TrackCodings>> codings = FindMixedCodings(path);
    const auto mixed = std::ranges::find_if(codings, [](const auto& track) { return track && !track->views.empty(); });
    const MediaContainer container(path.c_str(), Readers,
                                   mixed == codings.end() ? FilePatches() : (*mixed)->views.front());
    *movie = {.path = path, .texts = container.Texts()};
    movie->begin = BeginOf(*container.get());
    for (unsigned i = 0; i < container->nb_streams; ++i)
        movie->tracks.push_back(Describe(*container.get(), *container->streams[i], movie->begin));
    for (MovieTrack& track : movie->tracks) track.isElsewhere = container.HasOtherFiles();
    for (std::size_t i = 0; i < std::min(codings.size(), movie->tracks.size()); ++i)
        if (codings[i]) {
            movie->tracks[i].codings = codings[i];
            movie->tracks[i].isAllKeys = false;
        }
    if (container->duration > 0) {
        constexpr LONGLONG longest = 100'000'000'000'000;  // microseconds: damaged files have any number
        const LONGLONG end =
            std::clamp<LONGLONG>(container->start_time, 0, longest) + std::min<LONGLONG>(container->duration, longest);
        movie->duration = std::max<LONGLONG>(end - std::min(movie->begin, longest), 0) * 10;
    }
    const bool hasAny = std::ranges::any_of(movie->tracks, [](const MovieTrack& track) {
        return track.kind == MovieTrackKind::Sound || track.kind == MovieTrackKind::Pictures;
    });
    return hasAny ? S_OK : E_INVALIDARG;
} catch (const MediaFailure& failure) {
    const HRESULT hr = ResultOf(failure);
    return hr == E_FAIL ? E_INVALIDARG : hr;
}

HRESULT MoviePictures::Open(const Movie& movie, std::size_t track, std::unique_ptr<MoviePictures>* pictures) try {
    *pictures = std::make_unique<Pictures>(movie, movie.tracks[track]);
    return S_OK;
} catch (const MediaFailure& failure) {
    return ResultOf(failure);
}

HRESULT MovieSound::Open(const Movie& movie, std::size_t track, std::unique_ptr<MovieSound>* sound) try {
    *sound = std::make_unique<Sound>(movie, movie.tracks[track]);
    return S_OK;
} catch (const MediaFailure& failure) {
    return ResultOf(failure);
}
