#include "platform/media/ffmpeg/track_coder.h"

#include <cstring>

#include "platform/media/ffmpeg/releases.h"

void CodecCoder::Describe(AVStream& stream) const {
    CheckMedia(avcodec_parameters_from_context(stream.codecpar, codec_.get()));
    stream.time_base = codec_->time_base;
    if (codec_->framerate.num) stream.avg_frame_rate = codec_->framerate;
    stream.sample_aspect_ratio = codec_->sample_aspect_ratio;
    for (int i = 0; i < codec_->nb_coded_side_data; ++i) {
        const AVPacketSideData& data = codec_->coded_side_data[i];
        std::memcpy(AddSideData(stream, data.type, data.size), data.data, data.size);
    }
}

void CodecCoder::Encode(FramePtr frame, const TakePacket& take) {
    // Encoders that work by scale look at each picture for it.
    const bool hasScale = codec_->flags & AV_CODEC_FLAG_QSCALE;
    if (frame && hasScale && frame->quality == 0) frame->quality = codec_->global_quality;
    CheckMedia(avcodec_send_frame(codec_.get(), frame.get()));
    for (;;) {
        PacketPtr packet = NewPacket();
        const int result = avcodec_receive_packet(codec_.get(), packet.get());
        if (result == AVERROR(EAGAIN) || result == AVERROR_EOF) return;
        CheckMedia(result);
        packet->time_base = codec_->time_base;
        take(std::move(packet));
    }
}
