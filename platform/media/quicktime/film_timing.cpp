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

constexpr double LowestRate = 1e-6;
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

/// Whether SteadyPictures loses hardly a picture at that rate, and all come about when they shall, also the end.
bool Serves(AVRational rate, const std::vector<std::int64_t>& times, const AVStream& stream) {
    constexpr std::ptrdiff_t hardly = 300;  // one in so many: every ten seconds of most films
    constexpr double latestShown = 0.75;    // in frames, of one that the next has overtaken
    constexpr double latest = 0.06;         // in seconds
    // Phones leave what surrounds slow motion with all that the camera took. No screen shows that.
    constexpr double shortestSeen = 0.01;
    const double unit = av_q2d(stream.time_base), length = 1 / (unit * av_q2d(rate));
    const double begin = static_cast<double>(times.front()) + UsualDelay(times, length);
    const auto placeOf = [&](std::int64_t time) { return (static_cast<double>(time) - begin) / length; };
    const auto isInStep = [&](std::int64_t time) {
        return std::abs(std::remainder(placeOf(time), 1)) * length * unit < latest;
    };
    std::ptrdiff_t lost = 0;
    double last = std::round(placeOf(times.front()));
    for (std::size_t i = 1; i < times.size(); ++i) {
        const double place = placeOf(times[i]), frame = std::max(std::round(place), last + 1);
        if (frame - place <= latestShown)
            last = frame;
        else
            lost += static_cast<double>(times[i] - times[i - 1]) * unit > shortestSeen;
    }
    return lost * hardly <= std::ssize(times) && std::ranges::all_of(times, isInStep) &&
           isInStep(times.front() + std::max<std::int64_t>(stream.duration, 0));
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

/// The film's own rate if that serves, and else the lowest usual one that does: phones take fewer pictures when the
/// light fades, recorders of screens as many as something moves, and slides stay for any time.
AVRational RateOf(const std::vector<std::int64_t>& times, const AVStream& stream) {
    if (times.size() < 2) return StatedRate(stream, times.size() == 1 && stream.nb_frames <= 1);
    std::vector<double> gaps(times.size());
    std::adjacent_difference(times.begin(), times.end(), gaps.begin());
    gaps.erase(gaps.begin());
    const auto middle = gaps.begin() + std::ssize(gaps) / 2;
    std::ranges::nth_element(gaps, middle);
    // Its own one is the mean without pauses and bursts.
    std::erase_if(gaps, [usual = *middle](double gap) { return gap < usual * 0.5 || gap > usual * 1.5; });
    const double seconds = std::accumulate(gaps.begin(), gaps.end(), 0.0) * av_q2d(stream.time_base);
    const double mean = static_cast<double>(gaps.size()) / seconds;
    if (!(mean >= LowestRate && mean <= HighestRate)) return Still;
    const auto serves = [&](AVRational rate) { return Serves(rate, times, stream); };
    const AVRational own = SimpleRate(mean, seconds);
    // Slow films whose end lies within a picture move evenly at a multiple of their rate.
    const AVRational multiple = av_mul_q(own, {static_cast<int>(std::ceil(10 / av_q2d(own))), 1});
    // Those of television come second: films with 30 a second would lose one every half a minute.
    const AVRational rates[] = {own,           multiple, {10, 1}, {12, 1},       {15, 1}, {24, 1},
                                {24000, 1001}, {25, 1},  {30, 1}, {30000, 1001}, {50, 1}, {60, 1}};
    return *std::find_if(std::begin(rates), std::end(rates) - 1, serves);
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
    const AVRational rate = RateOf(times, stream);
    if (rate.num == 0) return {rate, 1};
    const double perSecond = av_q2d(rate);
    const double whole = EndWithPauses(container, stream, times.size(), perSecond, end);
    return {rate,
            std::max<LONGLONG>({std::llround(whole * perSecond), CountToLast(times, stream, perSecond, end), 1LL}),
            UsualDelay(times, 1 / (perSecond * av_q2d(stream.time_base)))};
}
