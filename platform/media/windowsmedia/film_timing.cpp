#include "platform/media/windowsmedia/film_timing.h"

#include <algorithm>
#include <span>
#include <utility>

#include "platform/base/time_units.h"
#include "platform/media/ffmpeg/track_reader.h"

namespace {

constexpr AVRational Units{1, UnitsPerSecond};
constexpr AVRational UsualRate{15, 1};
constexpr int HighestRate = 240;
constexpr LONGLONG LongestSlide = 3600 * UnitsPerSecond;
constexpr LONGLONG LongestSilence = 60 * UnitsPerSecond;  ///< behind the last packet of a film with sound

bool IsReasonable(AVRational rate, int highest = HighestRate) {
    return rate.num > 0 && rate.den > 0 && av_cmp_q(rate, {1, 1000}) > 0 && av_cmp_q(rate, {highest, 1}) <= 0;
}

/// At which the first pictures all come on time, also where some are left out.
AVRational GuessedRate(const AVStream& stream) {
    constexpr int highest = 60;  // beyond that it is mostly the rate of their time stamps
    return IsReasonable(stream.r_frame_rate, highest) ? stream.r_frame_rate : AVRational{0, 1};
}

/// What the header says. The time of one picture has 7 places there, and most rates are simple fractions.
AVRational StatedRate(const AsfStream& facts) {
    if (facts.averageTime <= 0) return {0, 1};
    for (const AVRational rate : {AVRational{24000, 1001}, {30000, 1001}, {60000, 1001}})
        if (std::abs(av_rescale_q(1, av_inv_q(rate), Units) - facts.averageTime) <= 1) return rate;
    AVRational rate;
    av_reduce(&rate.num, &rate.den, UnitsPerSecond, facts.averageTime, 100000);
    return IsReasonable(rate) ? rate : AVRational{0, 1};
}

std::optional<LONGLONG> StartOf(const AVStream& stream) {
    if (stream.start_time == AV_NOPTS_VALUE) return {};
    return av_rescale_q(stream.start_time, stream.time_base, Units);
}

/// Only packets tell when pictures come, and films are large: those of a few seconds from several places do. `spacing`
/// gets how far they are from their key frame at most, or from the next.
std::vector<std::int64_t> PictureTimes(const MediaContainer& container, int stream, LONGLONG length,
                                       std::int64_t* spacing) {
    constexpr int places = 4;
    constexpr std::size_t first = 200, others = 50;
    constexpr int mostPackets = 2000;  // slides stay for minutes
    std::vector<std::int64_t> times;
    const PacketPtr packet = NewPacket();
    bool hasMore = true;
    for (int place = 0; place < places && hasMore; ++place) {
        const std::int64_t from = av_rescale_q(length / places * place, Units, AV_TIME_BASE_Q);
        if (place > 0) av_seek_frame(container.get(), -1, from, AVSEEK_FLAG_BACKWARD);
        const std::size_t enough = times.size() + (place == 0 ? first : others);
        std::int64_t key = AV_NOPTS_VALUE;
        for (int i = 0; i < mostPackets && times.size() < enough && hasMore; ++i) {
            hasMore = av_read_frame(container.get(), packet.get()) >= 0;
            if (packet->stream_index == stream && packet->pts != AV_NOPTS_VALUE) {
                times.push_back(packet->pts);
                if (key != AV_NOPTS_VALUE) *spacing = std::max(*spacing, packet->pts - key);
                if (packet->flags & AV_PKT_FLAG_KEY) key = packet->pts;
            }
            av_packet_unref(packet.get());
        }
    }
    av_seek_frame(container.get(), -1, 0, AVSEEK_FLAG_BACKWARD);
    std::ranges::sort(times);
    const auto twice = std::ranges::unique(times);
    times.erase(twice.begin(), twice.end());
    return times;
}

/// With the first picture, or with sound that is heard before there is anything to see. The first frames of the codec
/// are none, and less than a picture isn't worth another beginning.
LONGLONG BeginOf(const MediaContainer& container, const std::vector<AsfTrack>& tracks, const AsfTrack& pictures) {
    LONGLONG begin = *StartOf(*container->streams[pictures.index]);
    for (const AsfTrack& track : tracks) {
        const auto start = track.output.isSound ? StartOf(*container->streams[track.index]) : std::nullopt;
        if (!start) continue;
        const LONGLONG frame = TimeOfCount(track.frameSamples, track.output.sound.nSamplesPerSec);
        if (begin - *start > pictures.output.averageTime + RunUpFrames * frame) begin = *start + frame;
    }
    return begin;
}

/// Sound alone begins with its first sample. Recordings of a broadcast count from its beginning, all others from there.
LONGLONG SoundBeginOf(const MediaContainer& container) {
    const LONGLONG begin =
        container->start_time == AV_NOPTS_VALUE ? 0 : av_rescale_q(container->start_time, AV_TIME_BASE_Q, Units);
    return begin < LatestBegin ? 0 : begin;
}

/// Where the packets end from here on. Damaged ones have any time, and all are before zero where the preroll is
/// damaged.
LONGLONG EndOfPackets(const MediaContainer& container, LONGLONG begin) {
    LONGLONG end = begin;
    std::vector<LONGLONG> last(container->nb_streams);
    const auto reach = [&](LONGLONG time) {
        if (end == begin || time < end + LongestSlide) end = std::max(end, time);
    };
    const PacketPtr packet = NewPacket();
    for (; av_read_frame(container.get(), packet.get()) >= 0; av_packet_unref(packet.get())) {
        const AVRational unit = container->streams[packet->stream_index]->time_base;
        if (packet->pts == AV_NOPTS_VALUE) continue;
        const LONGLONG next = av_rescale_q(packet->pts + packet->duration, unit, Units);
        const LONGLONG before = std::exchange(last[packet->stream_index], next);
        if (before < next + LongestLeap * UnitsPerSecond) reach(before);
    }
    std::ranges::for_each(last, reach);
    return end;
}

/// The header of a film that was cut off still tells the whole length, that of a recording that was never finished
/// nothing or anything, and that of one that began in the middle of a broadcast may count from either beginning. There
/// only all packets tell: FFmpeg would guess by the bit rate, which few recordings keep to.
LONGLONG EndOf(const MediaContainer& container, const AsfHeader& header, LONGLONG begin) {
    const LONGLONG stated = header.Duration();
    const bool isCut =
        avio_size(container->pb) + header.properties.largestPacket < static_cast<LONGLONG>(header.properties.fileSize);
    const bool isUnfinished = header.properties.flags & AsfBroadcastFlag;
    if (isCut || isUnfinished || begin >= LatestBegin || stated <= 0) return EndOfPackets(container, begin);
    // Programs that cut, join or repair films can leave any length there. A last slide stays for long behind its
    // packet, but sound has them up to the end.
    const bool hasSound = av_find_best_stream(container.get(), AVMEDIA_TYPE_AUDIO, -1, -1, nullptr, 0) >= 0;
    av_seek_frame(container.get(), -1, av_rescale_q(stated, Units, AV_TIME_BASE_Q), AVSEEK_FLAG_BACKWARD);
    const LONGLONG end = EndOfPackets(container, begin);
    const LONGLONG longestRest = hasSound ? LongestSilence : LongestSlide;
    const bool isRight = end == begin || (end < stated + UnitsPerSecond && end > stated - longestRest);
    return isRight ? stated : end;
}

}  // namespace

AVRational AnnouncedRate(const AsfStream& facts, const AVStream& stream) {
    for (const AVRational rate : {StatedRate(facts), GuessedRate(stream)})
        if (rate.num > 0) return rate;
    return IsReasonable(stream.avg_frame_rate) ? stream.avg_frame_rate : UsualRate;
}

SteadyRate MeasuredRate(const MediaContainer& container, const AsfHeader& header, AsfTrack& track) {
    AVStream& stream = *container->streams[track.index];
    const std::int64_t length = av_rescale_q(header.Duration(), Units, stream.time_base);
    std::int64_t spacing = 0;
    const std::vector<std::int64_t> times = PictureTimes(container, track.index, header.Duration(), &spacing);
    track.keyFrameSpacing = av_rescale_q(spacing, stream.time_base, Units);
    const AVRational likely[] = {StatedRate(track.stream), GuessedRate(stream)};
    SteadyRate steady{track.rate};
    if (times.size() >= 2) steady = SteadyRateOf(times, length, stream.time_base, likely);
    if (!IsReasonable(steady.rate)) steady = {track.rate};
    // FFmpeg takes the length of packets from there.
    stream.r_frame_rate = steady.rate;
    return steady;
}

FilmTiming TimingOf(const MediaContainer& container, const AsfHeader& header, const std::vector<AsfTrack>& tracks) {
    const auto pictures = std::ranges::find_if(tracks, [&](const AsfTrack& track) {
        return !track.output.isSound && StartOf(*container->streams[track.index]);
    });
    const LONGLONG begin = pictures == tracks.end() ? SoundBeginOf(container) : BeginOf(container, tracks, *pictures);
    const LONGLONG length = std::max<LONGLONG>(EndOf(container, header, begin) - begin, 0);
    if (pictures == tracks.end()) return {begin, length};
    const LONGLONG time = pictures->output.averageTime;
    return {begin, std::max(length, (length + time / 2) / time * time)};
}
