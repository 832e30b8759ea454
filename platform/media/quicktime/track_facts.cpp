#include "platform/media/quicktime/track_facts.h"

#include <cstring>

#include "platform/media/quicktime/channel_order.h"
#include "platform/media/quicktime/codes.h"

namespace {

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

}  // namespace

TrackFacts FactsOf(const Movie& movie, const MovieTrack& track) {
    // Half a track would pass for a whole one.
    if (track.codings && track.codings->views.empty()) throw MediaFailure{AVERROR(ENOMEM)};
    return {.readers = MovieReaders,
            .stream = track.stream,
            .begin = track.edits ? 0 : movie.begin,
            .delay = track.edits ? 0 : track.delay,
            .turns = track.turns,
            .mend = MendFor(movie, track),
            .codings = track.codings,
            .patches = movie.patches};
}
