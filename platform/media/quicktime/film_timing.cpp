#include "platform/media/quicktime/film_timing.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <numeric>
#include <span>
#include <utility>
#include <vector>

namespace {

constexpr double HighestRate = 1000;
constexpr AVRational Still{0, 1};

/// Phones store pictures in another order. Some give those that show between two others the moment of the second one.
void SpreadGroups(std::vector<std::int64_t>& times, std::int64_t moment) {
    const auto isBehind = [&](std::int64_t a, std::int64_t b) { return b < a || b - a >= moment; };
    for (auto first = times.begin(); first != times.end();) {
        auto next = std::adjacent_find(first, times.end(), isBehind);
        if (next != times.end()) ++next;
        const bool isFirst = first == times.begin(), isGroup = next - first > 1 && next != times.end();
        const std::int64_t length = !isFirst ? *first - first[-1] : isGroup ? *next - *first : 0;
        const std::int64_t before = *first - length;
        for (std::int64_t i = 0, count = next - first; i < count; ++i)
            first[i] = before + av_rescale(length, i + 1, count);
        first = next;
    }
}

/// From one picture to the next, in the stream's unit. Only the index tells, where there is one: films are large.
std::vector<std::int64_t> PictureTimes(AVStream& stream) {
    std::vector<std::int64_t> times;
    for (int i = 0; i < avformat_index_get_entries_count(&stream); ++i) {
        const AVIndexEntry* const entry = avformat_index_get_entry(&stream, i);
        if (!(entry->flags & AVINDEX_DISCARD_FRAME)) times.push_back(entry->timestamp);
    }
    SpreadGroups(times, av_rescale_q(1, {1, 1000}, stream.time_base));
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

/// Pictures wander around their frames. How far most lie behind the frames that the first one begins: a whole frame
/// where one is missing, and 0 where they go by another rate.
double UsualDelay(const std::vector<std::int64_t>& times, double frameLength) {
    constexpr std::size_t enough = 200;
    if (times.empty()) return 0;
    std::vector<double> delays(std::min(times.size(), enough));
    for (std::size_t i = 0; i < delays.size(); ++i)
        delays[i] = static_cast<double>(times[i] - times.front()) - static_cast<double>(i) * frameLength;
    std::ranges::sort(delays);
    return delays.back() - delays.front() > frameLength * 1.1 ? 0 : delays[delays.size() / 2];
}

/// How many pictures come in the same frame as the one before.
int SharedFrames(const std::vector<std::int64_t>& times, double unit, AVRational rate) {
    const double length = 1 / (unit * av_q2d(rate));
    const double begin = static_cast<double>(times.front()) + UsualDelay(times, length);
    const auto frameOf = [&](std::int64_t time) { return std::llround((static_cast<double>(time) - begin) / length); };
    int shared = 0;
    for (std::size_t i = 1; i < times.size(); ++i) shared += frameOf(times[i]) == frameOf(times[i - 1]);
    return shared;
}

/// Where the times of cameras and browsers wander, their longest gaps pass for pauses, and the mean is a little high.
/// There, pictures drift from the middle of their frames to the edges and get lost: a usual rate that spares them is
/// meant.
AVRational SparingRate(AVRational own, const std::vector<std::int64_t>& times, double unit) {
    constexpr AVRational usual[] = {{15, 1}, {24000, 1001}, {24, 1},       {25, 1}, {30000, 1001},
                                    {30, 1}, {50, 1},       {60000, 1001}, {60, 1}};
    constexpr double least = 0.8, most = 1.005;
    if (std::ranges::any_of(usual, [&](AVRational rate) { return av_cmp_q(rate, own) == 0; })) return own;
    AVRational best = own;
    int fewest = SharedFrames(times, unit, own);
    for (const AVRational rate : usual) {
        const double part = av_q2d(rate) / av_q2d(own);
        const int shared = part < least || part > most ? fewest : SharedFrames(times, unit, rate);
        if (shared >= fewest) continue;
        fewest = shared;
        best = rate;
    }
    return best;
}

/// Whether a gap lies where the pictures come at twice the usual rate or more, and faster than films have them. Phones
/// leave what surrounds slow motion with all that the camera took, and the mean rate would have no room for the others.
bool IsInBurst(const std::vector<std::int64_t>& times, double unit, std::size_t gap, std::int64_t usual) {
    constexpr std::size_t run = 8;  // single ones come early or late
    constexpr double leastRate = 100;
    const double longest = run * std::min(static_cast<double>(usual) / 2, 1 / (leastRate * unit));
    const auto isFast = [&](std::size_t first) {
        return first + run < times.size() && static_cast<double>(times[first + run] - times[first]) < longest;
    };
    return isFast(gap) || (gap + 1 >= run && isFast(gap + 1 - run));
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
    const double unit = av_q2d(stream.time_base), longest = static_cast<double>(*middle) * 1.5;
    double sum = 0, count = 0;
    for (std::size_t i = 0; i + 1 < times.size(); ++i) {
        const std::int64_t gap = times[i + 1] - times[i];
        if (gap < 0 || static_cast<double>(gap) > longest || IsInBurst(times, unit, i, *middle)) continue;
        sum += static_cast<double>(gap);
        ++count;
    }
    const double seconds = sum * unit;
    if (seconds <= 0 || count / seconds > HighestRate) return Still;
    const double mean = count / seconds, full = FullRate(times, unit, mean);
    // The full one is known less exactly.
    return SparingRate(SimpleRate(full, full > mean ? 1 : seconds), times, unit);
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

/// Slides that stay for different times would come seconds too early or too late at their own rate.
AVRational RateForSlides(AVRational own, const std::vector<std::int64_t>& times, const AVStream& stream) {
    constexpr double slowest = 10;
    const double rate = av_q2d(own);
    if (rate <= 0 || rate >= slowest || IsSteady(times, stream, rate)) return own;
    AVRational raised = av_mul_q(own, {static_cast<int>(std::ceil(slowest / rate)), 1});
    // Readers count in quarters of a picture.
    av_reduce(&raised.num, &raised.den, raised.num, raised.den, INT32_MAX / 4);
    return raised;
}

/// Where pictures are stored in another order, the track's length leaves out pauses between the last ones.
double EndWithPauses(const AVFormatContext& container, const AVStream& stream, std::size_t pictures, double rate,
                     double end) {
    const bool hasPauses =
        std::cmp_equal(pictures, stream.nb_frames) && end * rate > static_cast<double>(stream.nb_frames + 1);
    const bool isReordered = stream.codecpar->video_delay > 0;
    return isReordered && hasPauses ? std::max(end, static_cast<double>(container.duration) / 1e6) : end;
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
    if (first >= last || stream.duration <= 0) return stream.duration;
    const std::int64_t begin = entry(last)->timestamp - entry(first)->timestamp;
    const std::int64_t gap = entry(last)->timestamp - entry(last - 1)->timestamp;
    // One damaged number can make days of a song.
    const bool isDamaged = begin / 10 > stream.duration + second;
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
    const LONGLONG end =
        std::clamp<LONGLONG>(container.start_time, 0, longest) + std::min<LONGLONG>(container.duration, longest);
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
    if (edits) times = edits->InFilm(times, av_q2d(stream.time_base));
    const AVRational rate = RateForSlides(RateOf(times, stream), times, stream);
    if (rate.num == 0) return {rate, 1};
    const double perSecond = av_q2d(rate);
    const double whole = EndWithPauses(container, stream, times.size(), perSecond, end);
    return {rate,
            std::max<LONGLONG>({std::llround(whole * perSecond), CountToLast(times, stream, perSecond, end), 1LL}),
            UsualDelay(times, 1 / (perSecond * av_q2d(stream.time_base)))};
}
