#include "platform/media/quicktime/movie_reader.h"

extern "C" {
#include <libavutil/display.h>
}

#include <algorithm>
#include <cmath>
#include <cstring>
#include <iterator>
#include <string_view>

#include "platform/base/text.h"
#include "platform/media/ffmpeg/picture_scaler.h"
#include "platform/media/ffmpeg/releases.h"
#include "platform/media/mpeg/mpeg_headers.h"
#include "platform/media/quicktime/codes.h"
#include "platform/media/quicktime/edits.h"
#include "platform/media/quicktime/film_timing.h"
#include "platform/media/quicktime/fragments.h"
#include "platform/media/quicktime/gif_film.h"
#include "platform/media/quicktime/header_times.h"
#include "platform/media/quicktime/mixed_codings.h"
#include "platform/media/quicktime/protection.h"
#include "platform/media/quicktime/reference_movie.h"
#include "platform/media/quicktime/sound_headers.h"
#include "platform/media/quicktime/titles.h"
#include "platform/media/quicktime/track_facts.h"

// FFmpeg reads movies, but for what it misreads or leaves out. That is found in their atoms first. Where other bytes
// would do, FFmpeg gets these in place of the file's, whoever reads it; codings and edits that it doesn't follow are
// followed here.

namespace {

bool HasOnlyKeys(AVStream& stream) {
    const int entries = avformat_index_get_entries_count(&stream);
    for (int i = 0; i < entries; ++i)
        if (!(avformat_index_get_entry(&stream, i)->flags & AVINDEX_KEYFRAME)) return false;
    return entries > 0;
}

/// The cover of a song. Some have it as the only picture of a track, for no time at all.
bool IsCover(AVStream& stream) {
    const bool isSingle = avformat_index_get_entries_count(&stream) == 1;
    const bool isHidden = isSingle && avformat_index_get_entry(&stream, 0)->flags & AVINDEX_DISCARD_FRAME;
    return isHidden || stream.disposition & AV_DISPOSITION_ATTACHED_PIC;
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

/// Fields of MPEG-2 that are coded by themselves don't say which one comes first: the first of them is it.
bool BeginsWithUpperField(AVFormatContext& container, const AVStream& stream) {
    const PacketPtr packet = NewPacket();
    avformat_seek_file(&container, stream.index, INT64_MIN, 0, INT64_MAX, 0);
    do {
        av_packet_unref(packet.get());
        if (av_read_frame(&container, packet.get()) < 0) return false;
    } while (packet->stream_index != stream.index);
    // The other field can lie behind it.
    constexpr BYTE firstSlice[]{0, 0, 1, 1};
    const BYTE *const begin = packet->data, *const end = begin + packet->size;
    const auto picture =
        ReadPictureHeaders({begin, std::search(begin, end, std::begin(firstSlice), std::end(firstSlice))});
    return picture && picture->structure == 1;
}

/// As the pictures are stored.
LONG FieldOrderOf(AVFormatContext& container, const AVStream& stream) {
    constexpr int standardLines = 576;
    const AVCodecParameters& codec = *stream.codecpar;
    // DV leaves it to its pictures. Cameras take the lower field first.
    const bool isCamera = codec.codec_id == AV_CODEC_ID_DVVIDEO && codec.height <= standardLines;
    if (codec.field_order == AV_FIELD_UNKNOWN && isCamera) return 2;
    const int first = FirstFieldOf(codec);
    if (first == 2 && codec.codec_id == AV_CODEC_ID_MPEG2VIDEO && BeginsWithUpperField(container, stream)) return 1;
    return first ? first : -1;
}

DWORD CodeOf(const AVCodecParameters& codec) {
    if (codec.codec_tag) return __builtin_bswap32(codec.codec_tag);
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
    track->channels = static_cast<WORD>(std::max(codec.ch_layout.nb_channels, 1));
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
    track->fieldOrder = isOnSide ? -1 : FieldOrderOf(container, stream);
    if (track->fieldOrder > 0 && SwapsFields(track->turns, codec.height)) track->fieldOrder = 3 - track->fieldOrder;
}

MovieTrack Describe(AVFormatContext& container, AVStream& stream, LONGLONG begin,
                    std::shared_ptr<const TrackEdits> edits, const RoundedEnd& end) {
    const AVCodecParameters& codec = *stream.codecpar;
    MovieTrack track{.stream = stream.index, .code = CodeOf(codec), .edits = std::move(edits)};
    const double unit = av_q2d(stream.time_base);
    // Damaged headers say more than there is.
    if (end.time > 0) stream.duration = std::min<std::int64_t>(stream.duration, std::llround(end.time / unit));
    if (track.edits) stream.duration = std::llround(track.edits->Length() / unit);
    const double seconds = track.edits ? track.edits->Length() : EndOf(container, stream, begin);
    const bool isPicture = codec.codec_type == AVMEDIA_TYPE_VIDEO && codec.width > 0 && codec.height > 0 &&
                           av_image_check_size(codec.width, codec.height, 0, nullptr) >= 0;
    // Only decoders know the channels of some codings. Where there is none, the list names that.
    const bool hasChannels = codec.ch_layout.nb_channels > 0 || !avcodec_find_decoder(codec.codec_id);
    const bool isSound = codec.codec_type == AVMEDIA_TYPE_AUDIO && codec.sample_rate > 0 && hasChannels &&
                         !IsPartOfSound(container, stream);
    // Some films have a track for sound and nothing in it.
    if (isSound && avformat_seek_file(&container, stream.index, INT64_MIN, 0, INT64_MAX, 0) >= 0)
        DescribeSound(stream, seconds, &track);
    else if (isPicture && !IsCover(stream))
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

Movie MovieOf(const std::string& path, std::shared_ptr<const GifFilm> film) {
    const PictureTiming timing = TimingOf(*film);
    MovieTrack track{.kind = MovieTrackKind::Pictures, .code = MovieCode("gif "), .count = timing.count};
    track.codec = NameOfPictureCode(track.code);
    track.rateNumerator = timing.rate.num;
    track.rateDenominator = timing.rate.den;
    track.width = film->width;
    track.height = film->height;
    track.depth = 24;
    Movie movie{.path = path, .duration = film->length * 100'000, .tracks = {track}};
    if (!film->comment.empty()) movie.texts.push_back({"comment", TextFromOutside(film->comment)});
    movie.gif = std::move(film);
    return movie;
}

/// What FFmpeg shall see in place of what the movie says wrongly, or FFmpeg misreads.
FilePatches PatchesFor(Atoms& movie, const std::vector<std::shared_ptr<const TrackCodings>>& codings,
                       const std::vector<std::shared_ptr<const TrackEdits>>& edits,
                       const std::vector<RoundedEnd>& ends) {
    FilePatches patches;
    for (const auto find : {MendedClocks, MendedSoundHeaders, MendedTitles, MendedPlaces, HiddenLengths})
        std::ranges::move(find(movie), std::back_inserter(patches));
    // FFmpeg can refuse a whole movie for one track with several codings.
    for (const auto& track : codings)
        if (track && !track->views.empty()) std::ranges::copy(track->views.front(), std::back_inserter(patches));
    for (const auto& track : edits)
        if (track) patches.push_back(track->Hidden());
    for (const RoundedEnd& end : ends)
        if (end.time > 0) patches.push_back(end.longer);
    return patches;
}

/// Tracks whose pictures are stored in another order leave out how long the last ones stay, and FFmpeg 7 asks only
/// them. Where the film itself doesn't know, they are all there is.
void SetLength(AVFormatContext& container, double stated) {
    container.duration = std::llround(stated * AV_TIME_BASE);
    if (stated > 0) return;
    double end = 0;
    for (AVStream* const stream : std::span(container.streams, container.nb_streams))
        if (stream->nb_frames > 0) end = std::max(end, EndOf(container, *stream, 0));
    container.duration = std::llround(end * AV_TIME_BASE);
}

}  // namespace

HRESULT OpenMovie(const std::string& given, Movie* movie) try {
    if (auto gif = ReadGifFilm(given)) {
        *movie = MovieOf(given, std::move(gif));
        return S_OK;
    }
    const std::string path = FollowReference(given);
    Atoms atoms(path);
    if (IsProtected(atoms)) return MEDIA_E_PROTECTED;
    const bool leadsNowhere = atoms.Tracks().empty() && !MissingFileOf(path).empty();
    if (leadsNowhere) {
        *movie = {.path = path};
        return S_OK;
    }
    const std::vector<std::shared_ptr<const TrackCodings>> codings = FindMixedCodings(atoms);
    std::vector<std::shared_ptr<const TrackEdits>> edits = FindEdits(atoms);
    std::vector<RoundedEnd> ends = FindRoundedEnds(atoms);
    const FilePatches patches = PatchesFor(atoms, codings, edits, ends);
    const MediaContainer container(path.c_str(), MovieReaders, patches);
    if (const std::optional<double> seconds = StatedLength(atoms)) SetLength(*container.get(), *seconds);
    edits.resize(container->nb_streams);
    ends.resize(container->nb_streams);
    *movie = {.path = path, .texts = TextsOf(container), .patches = patches};
    movie->begin = BeginOf(*container.get());
    movie->duration = DurationOf(*container.get(), movie->begin);
    for (unsigned i = 0; i < container->nb_streams; ++i)
        movie->tracks.push_back(Describe(*container.get(), *container->streams[i], movie->begin, edits[i], ends[i]));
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
