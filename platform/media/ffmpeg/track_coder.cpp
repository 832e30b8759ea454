#include "platform/media/ffmpeg/track_coder.h"

#include <algorithm>
#include <cstring>

#include "platform/media/ffmpeg/releases.h"
#include "platform/media/ffmpeg/sound_feed.h"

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

void EncodeBlock(TrackCoder& coder, FramePtr frames, const TrackCoder::TakePacket& take) {
    const int size = coder.FrameSize();
    if (!frames || size == 0 || frames->nb_samples <= size) return coder.Encode(std::move(frames), take);
    for (int first = 0; first < frames->nb_samples; first += size)
        coder.Encode(PartOf(*frames, first, std::min(size, frames->nb_samples - first)), take);
}

int CodecCoder::FrameSize() const { return codec_->codec_type == AVMEDIA_TYPE_AUDIO ? FrameSizeOf(*codec_) : 0; }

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
