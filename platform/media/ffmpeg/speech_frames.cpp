#include "platform/media/ffmpeg/speech_frames.h"

#include <array>

PacketPtr TakeOtherFrames(AVPacket& packet, const AVStream& stream) {
    constexpr std::array<int, 16> narrow{13, 14, 16, 18, 20, 21, 27, 32, 6, 1, 1, 1, 1, 1, 1, 1};
    constexpr std::array<int, 16> wide{18, 24, 33, 37, 41, 47, 51, 59, 61, 6, 1, 1, 1, 1, 1, 1};
    constexpr AVRational length{1, 50};
    const AVCodecID codec = stream.codecpar->codec_id;
    if (packet.size == 0 || (codec != AV_CODEC_ID_AMR_NB && codec != AV_CODEC_ID_AMR_WB)) return nullptr;
    const int first = (codec == AV_CODEC_ID_AMR_NB ? narrow : wide)[packet.data[0] >> 3 & 15];
    if (first >= packet.size) return nullptr;
    PacketPtr others(CheckMedia(av_packet_clone(&packet)));
    others->data += first;
    others->size -= first;
    // Those of pauses give no sound, and the next ones must not come earlier for it.
    if (others->pts != AV_NOPTS_VALUE) others->pts += av_rescale_q(1, length, stream.time_base);
    packet.size = first;
    return others;
}
