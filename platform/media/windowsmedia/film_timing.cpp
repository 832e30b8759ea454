#include "platform/media/windowsmedia/film_timing.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <span>
#include <utility>

#include "platform/base/time_units.h"
#include "platform/media/ffmpeg/track_reader.h"

namespace {

constexpr AVRational Units{1, UnitsPerSecond};
constexpr AVRational UsualRate{15, 1};
constexpr int HighestRate = 240;
constexpr LONGLONG ShortestSlide = UnitsPerSecond / 2;
constexpr LONGLONG LongestSlide = 3600 * UnitsPerSecond;
constexpr LONGLONG LongestSilence = 60 * UnitsPerSecond;  ///< behind the last packet of a film with sound
/// Beyond that a rate that was guessed from the packets is mostly that of their time stamps.
constexpr int HighestGuessedRate = 60;

bool IsReasonable(AVRational rate, int highest = HighestRate) {
    return rate.num > 0 && rate.den > 0 && av_cmp_q(rate, {1, 1000}) > 0 && av_cmp_q(rate, {highest, 1}) <= 0;
}

/// The time of one picture has 7 places; most rates are simple fractions.
AVRational RateOf(LONGLONG averageTime) {
    for (const AVRational rate : {AVRational{24000, 1001}, {30000, 1001}, {60000, 1001}})
        if (std::abs(av_rescale_q(1, av_inv_q(rate), Units) - averageTime) <= 1) return rate;
    AVRational rate;
    av_reduce(&rate.num, &rate.den, UnitsPerSecond, averageTime, 100000);
    return rate;
}

bool HasRate(const AVStream& stream) {
    return IsReasonable(stream.r_frame_rate, HighestGuessedRate) || IsReasonable(stream.avg_frame_rate);
}

std::optional<LONGLONG> StartOf(const AVStream& stream) {
    if (stream.start_time == AV_NOPTS_VALUE) return {};
    return av_rescale_q(stream.start_time, stream.time_base, Units);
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

AVRational RateOf(const AsfStream& facts, const AVStream& stream) {
    // A damaged rate would leave out most pictures.
    const auto isFarBelow = [&](AVRational rate) {
        return IsReasonable(stream.avg_frame_rate) && av_q2d(stream.avg_frame_rate) > 4 * av_q2d(rate);
    };
    if (facts.averageTime > 0)
        if (const AVRational rate = RateOf(facts.averageTime); IsReasonable(rate) && !isFarBelow(rate)) return rate;
    if (!HasRate(stream)) return UsualRate;
    return IsReasonable(stream.r_frame_rate, HighestGuessedRate) ? stream.r_frame_rate : stream.avg_frame_rate;
}

void MeasureRates(const MediaContainer& container, const std::string& path, const FilePatches& patches) {
    constexpr std::size_t enough = 500;
    const std::span streams(container->streams, container->nb_streams);
    const auto isUnknown = [](const AVStream* stream) {
        return stream->codecpar->codec_type == AVMEDIA_TYPE_VIDEO && !HasRate(*stream);
    };
    if (std::ranges::none_of(streams, isUnknown)) return;
    std::vector<std::vector<std::int64_t>> times(streams.size());
    const MediaContainer packets(path.c_str(), container->iformat->name, patches);
    const PacketPtr packet = NewPacket();
    for (; av_read_frame(packets.get(), packet.get()) >= 0; av_packet_unref(packet.get())) {
        const auto stream = static_cast<std::size_t>(packet->stream_index);
        if (stream >= times.size() || packet->pts == AV_NOPTS_VALUE) continue;
        times[stream].push_back(packet->pts);
        if (times[stream].size() > enough) break;
    }
    for (std::size_t i = 0; i < streams.size(); ++i) {
        if (!isUnknown(streams[i]) || times[i].size() < 2) continue;
        std::vector<std::int64_t> gaps(times[i].size());
        std::adjacent_difference(times[i].begin(), times[i].end(), gaps.begin());
        gaps.erase(gaps.begin());
        std::ranges::sort(gaps);
        // Times are cut off to whole milliseconds.
        const std::int64_t shortest = gaps[gaps.size() / 10];
        const auto from = std::ranges::lower_bound(gaps, shortest - 1),
                   to = std::ranges::upper_bound(gaps, shortest + 1);
        const auto sum = static_cast<double>(std::accumulate(from, to, std::int64_t{0}));
        const auto rate = static_cast<int>(std::lround(1000 * static_cast<double>(to - from) / std::max(sum, 1.0)));
        if (rate > 0) streams[i]->avg_frame_rate = streams[i]->r_frame_rate = {rate, 1};
    }
}

FilmTiming TimingOf(const MediaContainer& container, const AsfHeader& header, const std::vector<AsfTrack>& tracks) {
    const auto pictures = std::ranges::find_if(tracks, [&](const AsfTrack& track) {
        return !track.output.isSound && StartOf(*container->streams[track.index]);
    });
    const LONGLONG begin = pictures == tracks.end() ? SoundBeginOf(container) : BeginOf(container, tracks, *pictures);
    const LONGLONG length = std::max<LONGLONG>(EndOf(container, header, begin) - begin, 0);
    if (pictures == tracks.end()) return {begin, length};
    // The last picture mustn't be missing for want of a millisecond, nor the last slide because it was left early.
    const LONGLONG time = pictures->output.averageTime, most = time < ShortestSlide ? UnitsPerMs : time - 1;
    return {begin, std::max(length, (length + most) / time * time)};
}
