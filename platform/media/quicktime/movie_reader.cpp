#include "platform/media/quicktime/movie_reader.h"

extern "C" {
#include <libavutil/display.h>
}

#include <algorithm>
#include <cmath>
#include <cstring>
#include <iterator>
#include <optional>
#include <string_view>

#include "platform/media/ffmpeg/decoded_sound.h"
#include "platform/media/ffmpeg/picture_scaler.h"
#include "platform/media/ffmpeg/releases.h"
#include "platform/media/ffmpeg/steady_pictures.h"
#include "platform/media/ffmpeg/steady_sound.h"
#include "platform/media/quicktime/channel_order.h"
#include "platform/media/quicktime/codes.h"
#include "platform/media/quicktime/edits.h"
#include "platform/media/quicktime/film_timing.h"
#include "platform/media/quicktime/fragments.h"
#include "platform/media/quicktime/mixed_codings.h"
#include "platform/media/quicktime/protection.h"
#include "platform/media/quicktime/reference_movie.h"

namespace {

/// Nothing else may open a file: with FFmpeg's other readers a play list would open whatever it names.
constexpr const char* Readers = "mov,gif,dv";

bool HasOnlyKeys(AVStream& stream) {
    // Most of its pictures hold only what has changed, and the index leaves those out.
    if (stream.codecpar->codec_id == AV_CODEC_ID_GIF) return false;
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

/// As the pictures are stored.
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
    const PictureTiming timing = TimingOf(container, stream, seconds, track->edits.get());
    track->rateNumerator = timing.rate.num;
    track->rateDenominator = timing.rate.den;
    track->count = timing.count;
    track->delay = timing.delay;
    track->isAllKeys = !track->edits && HasOnlyKeys(stream);
    track->turns = TurnsOf(stream);
    const bool isOnSide = track->turns % 2 != 0;
    track->width = isOnSide ? codec.height : codec.width;
    track->height = isOnSide ? codec.width : codec.height;
    // Depths above 32 are those of greys.
    const int depth = codec.bits_per_coded_sample;
    track->depth = depth <= 0 ? 24 : depth > 32 ? depth - 32 : depth;
    const AVRational shape = stream.sample_aspect_ratio.num ? stream.sample_aspect_ratio : codec.sample_aspect_ratio;
    if (shape.num > 0 && shape.den > 0) track->pixelAspect = isOnSide ? 1 / av_q2d(shape) : av_q2d(shape);
    track->fieldOrder = isOnSide ? -1 : FieldOrderOf(codec);
    if (track->fieldOrder > 0 && SwapsFields(track->turns, codec.height)) track->fieldOrder = 3 - track->fieldOrder;
}

MovieTrack Describe(AVFormatContext& container, AVStream& stream, LONGLONG begin,
                    std::shared_ptr<const TrackEdits> edits) {
    const AVCodecParameters& codec = *stream.codecpar;
    MovieTrack track{.stream = stream.index, .code = CodeOf(codec), .edits = std::move(edits)};
    if (track.edits) stream.duration = std::llround(track.edits->Length() / av_q2d(stream.time_base));
    const double seconds = track.edits ? track.edits->Length() : EndOf(container, stream, begin);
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

/// Phones and editing programs store them under names of their own.
std::vector<MediaText> TextsOf(const MediaContainer& container) {
    constexpr std::string_view prefix = "com.apple.quicktime.";
    std::vector<MediaText> texts = container.Texts();
    for (auto& [name, text] : texts) {
        if (!name.starts_with(prefix)) continue;
        name.erase(0, prefix.size());
        if (name == "author") name = "artist";
        if (name == "creationdate") name = "date";
    }
    return texts;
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

/// Then the last good picture stays.
void LeaveOutBlank(AVPacket& packet, const AVCodecParameters&) {
    if (TapeFrames::IsBlank({packet.data, static_cast<std::size_t>(packet.size)})) av_shrink_packet(&packet, 0);
}

PacketMend MendFor(const Movie& movie, const MovieTrack& track) {
    // Of clips that were joined, some can be compressed.
    if (track.kind == MovieTrackKind::Sound)
        return track.codings ? nullptr : ChannelSorterFor(movie.path, track.stream);
    if (track.code == MovieCode("dvcp") || track.code == MovieCode("dvc ")) return LeaveOutBlank;
    return track.code == MovieCode("raw ") ? TakeOutPadding : nullptr;
}

TrackFacts FactsOf(const Movie& movie, const MovieTrack& track) {
    // Half a track would pass for a whole one.
    if (track.codings && track.codings->views.empty()) throw MediaFailure{AVERROR(ENOMEM)};
    return {.readers = Readers,
            .stream = track.stream,
            .begin = track.edits ? 0 : movie.begin,
            .delay = track.edits ? 0 : track.delay,
            .turns = track.turns,
            .mend = MendFor(movie, track),
            .codings = track.codings,
            .patches = track.edits ? FilePatches{track.edits->Hidden()} : FilePatches()};
}

class Pictures final : public MoviePictures {
public:
    Pictures(const Movie& movie, const MovieTrack& track)
        : path_(movie.path),
          begin_(movie.begin),
          stream_(track.stream),
          count_(track.count),
          edits_(track.edits),
          rate_(track.rateNumerator ? AVRational{track.rateNumerator, track.rateDenominator} : AVRational{1, 1}),
          pictures_(movie.path.c_str(), FactsOf(movie, track), edits_ ? EditedRate : rate_) {}

    HRESULT Read(LONGLONG number, IMediaPicture** picture) override try {
        *picture = nullptr;
        if (number < 0) return E_INVALIDARG;
        if (number >= count_) return S_FALSE;
        const LONGLONG own = edits_ ? NumberInTrack(number) : number;
        ComPtr<DecodedPicture> found = pictures_.Read(own);
        if (!found || pictures_.IsLost(own)) return E_FAIL;
        *picture = found.Detach();
        return S_OK;
    } catch (const MediaFailure& failure) {
        return ResultOf(failure);
    }

    HRESULT ReadStored(LONGLONG number, std::vector<BYTE>* data) override try {
        ComPtr<IMediaPicture> shown;
        if (const HRESULT hr = Read(number, shown.Out()); hr != S_OK) return hr;
        if (!stored_) stored_.emplace(path_.c_str(), Readers);
        const std::int64_t begin = av_rescale_q(begin_, AV_TIME_BASE_Q, (*stored_)->streams[stream_]->time_base);
        CheckMedia(av_seek_frame(stored_->get(), stream_, begin + pictures_.Time(), AVSEEK_FLAG_BACKWARD));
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
    /// Edits can begin within a picture: these are read by the millisecond.
    static constexpr AVRational EditedRate{1000, 1};

    /// Of what the film shows in the middle of a picture's time.
    LONGLONG NumberInTrack(LONGLONG number) const {
        const double time = (static_cast<double>(number) + 0.5) / av_q2d(rate_);
        return static_cast<LONGLONG>(edits_->At(time)->MediaAt(time) * av_q2d(EditedRate));
    }

    const std::string path_;
    const LONGLONG begin_;
    const int stream_;
    const LONGLONG count_;
    const std::shared_ptr<const TrackEdits> edits_;
    const AVRational rate_;
    SteadyPictures pictures_;
    std::optional<MediaContainer> stored_;  ///< once somebody asks
};

class Sound final : public MovieSound {
public:
    Sound(const Movie& movie, const MovieTrack& track)
        : form_{track.channels, track.sampleBits},
          edits_(track.edits),
          sound_(movie.path.c_str(), FactsOf(movie, track), track.runUp, track.frameSamples) {}

    HRESULT Read(LONGLONG position, void* samples, DWORD count) override try {
        auto* const out = static_cast<BYTE*>(samples);
        std::memset(out, form_.bits == 8 ? 128 : 0, std::size_t{count} * form_.Bytes());
        if (!edits_) return ReadTrack(position, form_, out, count);
        const double rate = sound_.Track().SampleRate();
        const LONGLONG end = position + count;
        for (auto part = edits_->At(static_cast<double>(position) / rate); part != edits_->parts.end(); ++part) {
            const LONGLONG first = std::max<LONGLONG>(std::llround(part->begin * rate), position);
            const LONGLONG last = std::min<LONGLONG>(std::llround(part->end * rate), end);
            if (first >= end) break;
            if (first >= last || part->rate == 0) continue;
            BYTE* const to = out + (first - position) * form_.Bytes();
            const auto length = static_cast<DWORD>(last - first);
            const HRESULT hr = part->rate == 1 ? ReadTrack(std::llround(PlaceOf(first, *part)), form_, to, length)
                                               : ReadStretched(first, *part, to, length);
            if (FAILED(hr)) return hr;
        }
        return S_OK;
    } catch (const MediaFailure& failure) {
        return ResultOf(failure);
    }

private:
    /// What isn't there stays as it is.
    HRESULT ReadTrack(LONGLONG position, const SampleForm& form, BYTE* out, DWORD count) {
        for (DWORD filled = 0; filled < count;) {
            int offset = 0;
            const AVFrame* const frame = sound_.At(position + filled, &offset);
            if (!frame && (sound_.Track().HasEndedEarly() || sound_.Track().IsUnreadable())) return E_FAIL;
            if (!frame) break;
            const auto length = static_cast<int>(std::min<std::int64_t>(
                offset < 0 ? -std::int64_t{offset} : frame->nb_samples - offset, count - filled));
            // Damaged times can lie beyond all counting.
            if (length <= 0) break;
            if (offset >= 0) CopySamples(*frame, offset, length, form, out + std::size_t{filled} * form.Bytes());
            filled += static_cast<DWORD>(length);
        }
        return S_OK;
    }

    /// Of a sample of the film, in the track.
    double PlaceOf(LONGLONG position, const Edit& part) const {
        const double rate = sound_.Track().SampleRate();
        return part.MediaAt(static_cast<double>(position) / rate) * rate;
    }

    /// Higher or lower, as on a tape that runs at another speed.
    HRESULT ReadStretched(LONGLONG position, const Edit& part, BYTE* out, DWORD count) {
        constexpr LONGLONG most = 4096;
        const SampleForm whole{form_.channels, 32};
        const int bytes = form_.bits / 8;
        for (const LONGLONG end = position + count; position < end;) {
            const LONGLONG next = std::min(position + most, end);
            const auto first = static_cast<LONGLONG>(PlaceOf(position, part));
            const auto length = static_cast<DWORD>(static_cast<LONGLONG>(PlaceOf(next - 1, part)) + 2 - first);
            std::vector<std::int32_t> given(std::size_t{length} * form_.channels);
            const HRESULT hr = ReadTrack(first, whole, reinterpret_cast<BYTE*>(given.data()), length);
            if (FAILED(hr)) return hr;
            for (; position < next; ++position) {
                const double place = PlaceOf(position, part);
                const auto before = static_cast<LONGLONG>(place);
                const double share = place - static_cast<double>(before);
                const std::int32_t* at = &given[static_cast<std::size_t>(before - first) * form_.channels];
                for (int channel = 0; channel < form_.channels; ++channel, ++at, out += bytes) {
                    const auto value = static_cast<std::int32_t>(at[0] * (1 - share) + at[form_.channels] * share);
                    std::memcpy(out, reinterpret_cast<const BYTE*>(&value) + 4 - bytes, bytes);
                    if (bytes == 1) *out ^= 0x80;
                }
            }
        }
        return S_OK;
    }

    const SampleForm form_;
    const std::shared_ptr<const TrackEdits> edits_;
    SteadySound sound_;
};

}  // namespace

HRESULT OpenMovie(const std::string& given, Movie* movie) try {
    const std::string path = FollowReference(given);
    if (IsProtectedMovie(path)) return MEDIA_E_PROTECTED;
    const std::vector<std::shared_ptr<const TrackCodings>> codings = FindMixedCodings(path);
    const auto mixed = std::ranges::find_if(codings, [](const auto& track) { return track && !track->views.empty(); });
    std::vector<std::shared_ptr<const TrackEdits>> edits = FindEdits(path);
    FilePatches patches = mixed == codings.end() ? FilePatches() : (*mixed)->views.front();
    for (const auto& track : edits)
        if (track) patches.push_back(track->Hidden());
    std::ranges::move(HiddenLengths(path), std::back_inserter(patches));
    const MediaContainer container(path.c_str(), Readers, patches);
    edits.resize(container->nb_streams);
    *movie = {.path = path, .texts = TextsOf(container)};
    movie->begin = BeginOf(*container.get());
    movie->duration = DurationOf(*container.get(), movie->begin);
    for (unsigned i = 0; i < container->nb_streams; ++i)
        movie->tracks.push_back(Describe(*container.get(), *container->streams[i], movie->begin, edits[i]));
    for (MovieTrack& track : movie->tracks) track.isElsewhere = container.HasOtherFiles();
    for (std::size_t i = 0; i < std::min(codings.size(), movie->tracks.size()); ++i)
        if (codings[i]) {
            movie->tracks[i].codings = codings[i];
            movie->tracks[i].isAllKeys = false;
        }
    // Players show only those that are on, such as one language of several, and conversions take the first.
    std::ranges::stable_partition(movie->tracks, [&](const MovieTrack& track) {
        return container->streams[track.stream]->disposition & AV_DISPOSITION_DEFAULT;
    });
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
