#include "platform/media/quicktime/film_timing.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <span>
#include <utility>
#include <vector>

#include "platform/base/time_units.h"
#include "platform/media/ffmpeg/steady_rate.h"

namespace {

constexpr double HighestRate = 1000;
constexpr AVRational Still{0, 1};

/// Phones store pictures in another order. Some give those that show between two others the moment of the second one.
void SpreadGroups(std::vector<std::int64_t>& times, std::int64_t moment) {
    const auto isBehind = [&](std::int64_t a, std::int64_t b) { return b < a || b - a >= moment; };
    for (auto first = times.begin(); first != times.end();) {
        auto next = std::adjacent_find(first, times.end(), isBehind);
        if (next != times.end()) ++next;
        const bool isGroup = next - first > 1 && next != times.end();
        // The first picture has no time before it, or one that was cut off at zero. The group behind it lasts as long
        // as the next one.
        const bool isEarly = first - times.begin() < 2;
        const auto previous = first == times.begin() ? first : std::prev(first);
        const std::int64_t length = isEarly && isGroup ? *next - *first : *first - *previous;
        const std::int64_t before = *first - length;
        for (std::int64_t i = 0, count = next - first; i < count; ++i)
            first[i] = before + av_rescale(length, i + 1, count);
        first = next;
    }
}

/// From one picture to the next, in the stream's unit. Only the index tells, where there is one: films are large.
std::vector<std::int64_t> PictureTimes(AVStream& stream) {
    std::vector<std::int64_t> times, shown;
    for (int i = 0; i < avformat_index_get_entries_count(&stream); ++i)
        times.push_back(avformat_index_get_entry(&stream, i)->timestamp);
    SpreadGroups(times, av_rescale_q(1, {1, 1000}, stream.time_base));
    for (int i = 0; i < std::ssize(times); ++i)
        if (!(avformat_index_get_entry(&stream, i)->flags & AVINDEX_DISCARD_FRAME)) shown.push_back(times[i]);
    return shown;
}

/// Where the index has fewer than two pictures.
AVRational StatedRate(const AVStream& stream, bool isStill) {
    // The one picture of a song stays as long as the film says, and other stills for a second.
    const double seconds = static_cast<double>(stream.duration) * av_q2d(stream.time_base);
    if (isStill && seconds > 1) return av_d2q(1 / seconds, 1'000'000);
    // From FFmpeg 6 on, the mean rate of tapes is that of their clock.
    const bool hasMean = stream.avg_frame_rate.num > 0 && av_q2d(stream.avg_frame_rate) <= HighestRate;
    const AVRational stated = hasMean ? stream.avg_frame_rate : stream.r_frame_rate;
    const bool isOdd = isStill || stated.num <= 0 || stated.den <= 0 || av_q2d(stated) > HighestRate;
    return isOdd ? Still : av_d2q(av_q2d(stated), 1'000'000);
}

/// Where pictures are stored in another order, the track's length leaves out pauses between the last ones.
double EndWithPauses(const AVFormatContext& container, const AVStream& stream, std::size_t pictures, double rate,
                     double end) {
    const bool hasPauses =
        std::cmp_equal(pictures, stream.nb_frames) && end * rate > static_cast<double>(stream.nb_frames + 1);
    const bool isReordered = stream.codecpar->video_delay > 0;
    const double whole = static_cast<double>(DurationOf(container, BeginOf(container))) / UnitsPerSecond;
    return isReordered && hasPauses ? std::max(end, whole) : end;
}

/// Programs that repair or join movies can leave a length that ends before the track does. Only its index is sure then,
/// though that of a film that was cut also ends a little later: it has whole frames, in the order of their coding.
/// Fragments tell their length themselves, and the index still has what a recording lost.
std::int64_t LengthOf(AVStream& stream) {
    const std::int64_t second = av_rescale_q(1, {1, 1}, stream.time_base);
    const auto entry = [&](int number) { return avformat_index_get_entry(&stream, number); };
    int first = 0, last = avformat_index_get_entries_count(&stream) - 1;
    if (last >= stream.nb_frames) return stream.duration;
    while (first < last && entry(first)->flags & AVINDEX_DISCARD_FRAME) ++first;
    while (first < last && entry(last)->flags & AVINDEX_DISCARD_FRAME) --last;
    if (first >= last || stream.duration < 0) return stream.duration;
    const std::int64_t begin = entry(last)->timestamp - entry(first)->timestamp;
    const std::int64_t gap = entry(last)->timestamp - entry(last - 1)->timestamp;
    if (stream.duration == 0) return begin + gap;
    // One damaged number can make days of a song: a single gap, or all of them.
    std::int64_t longest = 0;
    for (int i = first; i < last; ++i) longest = std::max(longest, entry(i + 1)->timestamp - entry(i)->timestamp);
    const bool isDamaged = longest > std::min(begin / 2, 60 * second);
    return begin - stream.duration > second && !isDamaged ? begin + gap : stream.duration;
}

/// Songs can have a note of what their coder needed to begin. They start behind that, but their length counts it.
bool HasUnheardBegin(AVStream& stream) {
    const AVIndexEntry* const first = avformat_index_get_entry(&stream, 0);
    return stream.codecpar->codec_type == AVMEDIA_TYPE_AUDIO && first && first->timestamp == 0;
}

/// That note also says what fills up the last frame, in seconds. 0 where there is none, or where the song was cut
/// since.
double UnheardEnd(const AVFormatContext& container, const AVStream& stream, double length) {
    const AVDictionaryEntry* const note = av_dict_get(container.metadata, "iTunSMPB", nullptr, 0);
    unsigned delay = 0, padding = 0;
    unsigned long long samples = 0;
    const bool isSong = note && stream.codecpar->codec_type == AVMEDIA_TYPE_AUDIO && stream.codecpar->sample_rate > 0;
    if (!isSong || std::sscanf(note->value, "%*x %x %x %llx", &delay, &padding, &samples) != 3) return 0;
    constexpr double tolerance = 0.001;
    const double rate = stream.codecpar->sample_rate;
    const double stated = (static_cast<double>(samples) + delay + padding) / rate;
    return std::abs(stated - length) < tolerance ? padding / rate : 0;
}

/// The last slide can be stored for a moment only, though it stands until the sound ends.
LONGLONG CountToLast(const std::vector<std::int64_t>& times, const AVStream& stream, double rate, double end) {
    if (times.size() < 2) return 1;
    // Damaged movies have lengths beyond all counting, or none.
    const double begin = static_cast<double>(times.front()), last = static_cast<double>(times.back());
    const double lastLength = static_cast<double>(stream.duration) - (last - begin);
    return lastLength < 0 ? 1 : std::llround((end - lastLength * av_q2d(stream.time_base)) * rate) + 1;
}

}  // namespace

/// Coders of sound begin a packet before the film does, and movies in fragments can't say that this isn't to be heard.
LONGLONG BeginOf(const AVFormatContext& container) {
    constexpr LONGLONG rounding = 1000;
    const LONGLONG begin = container.start_time == AV_NOPTS_VALUE ? 0 : std::max<LONGLONG>(container.start_time, 0);
    LONGLONG sound = INT64_MAX, pictures = INT64_MAX;
    for (AVStream* const stream : std::span(container.streams, container.nb_streams)) {
        if (stream->start_time == AV_NOPTS_VALUE) continue;
        const AVMediaType kind = stream->codecpar->codec_type;
        const LONGLONG start = av_rescale_q(stream->start_time, stream->time_base, AV_TIME_BASE_Q);
        if (kind == AVMEDIA_TYPE_VIDEO && stream->nb_frames == 0) pictures = std::min(pictures, start);
        if (kind != AVMEDIA_TYPE_AUDIO) continue;
        const AVIndexEntry* const second = avformat_index_get_entry(stream, 1);
        const std::int64_t packet =
            second ? av_sat_sub64(second->timestamp, avformat_index_get_entry(stream, 0)->timestamp) : 0;
        sound = std::min(sound, av_sat_add64(start, av_rescale_q(packet, stream->time_base, AV_TIME_BASE_Q)));
    }
    return pictures != INT64_MAX && pictures <= av_sat_add64(sound, rounding) ? std::max(begin, pictures) : begin;
}

LONGLONG DurationOf(const AVFormatContext& container, LONGLONG begin) {
    constexpr LONGLONG longest = 100'000'000'000'000;  // microseconds: damaged files have any number
    if (container.duration <= 0) return 0;
    const LONGLONG length = std::min<LONGLONG>(container.duration, longest);
    // Where an edit puts the first picture off, the length counts from zero.
    LONGLONG last = length;
    for (const AVStream* const stream : std::span(container.streams, container.nb_streams))
        if (stream->start_time != AV_NOPTS_VALUE && stream->duration != AV_NOPTS_VALUE)
            last = std::max(last, av_rescale_q(av_sat_add64(stream->start_time, stream->duration), stream->time_base,
                                               AV_TIME_BASE_Q));
    const LONGLONG end = std::min(std::clamp<LONGLONG>(container.start_time, 0, longest) + length, last);
    return std::max<LONGLONG>(end - std::min(begin, longest), 0) * 10;
}

double EndOf(const AVFormatContext& container, AVStream& stream, LONGLONG begin) {
    const double unit = av_q2d(stream.time_base);
    const bool isFromZero = stream.start_time == AV_NOPTS_VALUE || HasUnheardBegin(stream);
    const double start = isFromZero ? 0 : static_cast<double>(stream.start_time) * unit;
    const std::int64_t own = LengthOf(stream);
    const double length = own > 0 ? static_cast<double>(own) * unit
                                  : static_cast<double>(std::max<std::int64_t>(container.duration, 0)) / 1e6;
    const double end = start + length - UnheardEnd(container, stream, length);
    return std::clamp(end - static_cast<double>(begin) / 1e6, 0.0, 1e8);
}

PictureTiming TimingOf(AVFormatContext& container, AVStream& stream, double end, const TrackEdits* edits) {
    std::vector<std::int64_t> times = PictureTimes(stream);
    if (edits) {
        // The index has the order of coding, which begins before the first picture is seen.
        const std::int64_t first = stream.start_time == AV_NOPTS_VALUE ? 0 : stream.start_time;
        for (std::int64_t& time : times) time = av_sat_add64(time, first);
        times = edits->InFilm(times, av_q2d(stream.time_base));
    }
    const SteadyRate steady =
        times.size() < 2 ? SteadyRate{StatedRate(stream, times.size() == 1 && (edits || stream.nb_frames <= 1))}
                         : SteadyRateOf(times, stream.duration, stream.time_base);
    if (steady.rate.num == 0) return {steady.rate, 1};
    const double perSecond = av_q2d(steady.rate);
    const double whole = EndWithPauses(container, stream, times.size(), perSecond, end);
    return {steady.rate,
            std::max<LONGLONG>({std::llround(whole * perSecond), CountToLast(times, stream, perSecond, end), 1LL}),
            steady.delay};
}
