#include "platform/media/ffmpeg/misread_streams.h"

#include <algorithm>
#include <span>

namespace {

bool IsBeyond(std::int64_t fileBytes, const AVIndexEntry& packet) {
    return packet.size < 0 || packet.pos + packet.size > fileBytes;
}

}  // namespace

void FindLateSound(AVFormatContext& tape) {
    constexpr int longest = 30;  // seconds
    const PacketPtr packet = NewPacket();
    bool isNear = true;
    while (tape.nb_streams == 1 && isNear && av_read_frame(&tape, packet.get()) >= 0) {
        isNear = av_compare_ts(packet->dts, tape.streams[0]->time_base, longest, {1, 1}) < 0;
        av_packet_unref(packet.get());
    }
    av_seek_frame(&tape, -1, 0, AVSEEK_FLAG_BACKWARD);
}

bool MeasureFragments(AVFormatContext& movie) {
    const std::int64_t size = avio_size(movie.pb);
    const std::span streams(movie.streams, movie.nb_streams);
    bool isMended = false, isUnfinished = false;
    for (AVStream* const stream : streams) {
        const int entries = avformat_index_get_entries_count(stream);
        // The header counts all pictures and samples but those in fragments.
        if (entries <= stream->nb_frames) continue;
        int whole = entries;
        while (whole > 0 && IsBeyond(size, *avformat_index_get_entry(stream, whole - 1))) --whole;
        const std::int64_t first = avformat_index_get_entry(stream, 0)->timestamp;
        const std::int64_t last = avformat_index_get_entry(stream, std::min(whole, entries - 1))->timestamp;
        if (whole < entries) {
            isUnfinished = isMended = true;
            stream->duration = std::max<std::int64_t>(last - first, 1);
        } else if (stream->nb_frames == 0 && first > 0 && stream->duration > last) {
            isMended = true;
            stream->duration -= first;
        }
    }
    if (!isMended) return false;
    std::int64_t end = 0;
    for (const AVStream* const stream : streams) {
        if (stream->duration == AV_NOPTS_VALUE) continue;
        const std::int64_t start = stream->start_time == AV_NOPTS_VALUE ? 0 : stream->start_time;
        end = std::max(end, av_rescale_q(av_sat_add64(start, stream->duration), stream->time_base, AV_TIME_BASE_Q));
    }
    movie.duration = end - std::max<std::int64_t>(movie.start_time, 0);
    return isUnfinished;
}

bool HasDamagedSizes(const AVFormatContext& movie) {
    const std::int64_t size = avio_size(movie.pb);
    return std::ranges::any_of(std::span(movie.streams, movie.nb_streams), [&](AVStream* stream) {
        for (int i = avformat_index_get_entries_count(stream) - 1; i >= 0; --i)
            if (IsBeyond(size, *avformat_index_get_entry(stream, i))) return true;
        return false;
    });
}
