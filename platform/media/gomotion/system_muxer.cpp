#include "platform/media/gomotion/system_muxer.h"

namespace {

constexpr int VideoCd = 2;
constexpr std::int64_t VideoCdRate = 2352 * 75 * 8;  ///< at which the disc turns
constexpr int WriteBufferBytes = 1 << 16;
constexpr std::int64_t LongestDelay = 700000;  ///< between the arrival and the showing of a picture, microseconds

const char* MuxerName(const GOMOTION_VIDEO_BLOCK& settings, const AVCodecContext& first) {
    if (settings.nStreamType == VideoCd) return "vcd";
    if (!IsMpeg2(settings)) return "mpeg";
    return first.width == 480 && (first.height == 480 || first.height == 576) ? "svcd" : "vob";
}

}  // namespace

SystemMuxer::SystemMuxer(const GOMOTION_VIDEO_BLOCK& settings, std::span<const AVCodecContext* const> codecs,
                         GoMotionWriter write, HANDLE file)
    : write_(write), file_(file) {
    CheckMedia(avformat_alloc_output_context2(&format_, nullptr, MuxerName(settings, *codecs.front()), nullptr));
    std::unique_ptr<std::uint8_t, MediaDeleter<av_free>> buffer(
        CheckMedia(static_cast<std::uint8_t*>(av_malloc(WriteBufferBytes))));
    format_->pb = CheckMedia(avio_alloc_context(
        buffer.get(), WriteBufferBytes, 1, this, nullptr,
        [](void* self, std::uint8_t* data, int bytes) {
            const auto* muxer = static_cast<SystemMuxer*>(self);
            return muxer->write_(data, static_cast<DWORD>(bytes), muxer->file_) == 0 ? bytes : AVERROR(EIO);
        },
        nullptr));
    buffer.release();
    format_->max_delay = LongestDelay;
    for (const AVCodecContext* codec : codecs) AddStream(*codec, LimitsOf(settings));
    // A twentieth more than the streams together for the headers of packs and packets.
    const std::int64_t rate = settings.nStreamType == VideoCd ? VideoCdRate : highestRate_ + highestRate_ / 20 + 10000;
    CheckMedia(av_opt_set_int(format_->priv_data, "muxrate", rate, 0));
    CheckMedia(avformat_write_header(format_, nullptr));
}

SystemMuxer::~SystemMuxer() {
    if (!format_) return;
    if (format_->pb) av_freep(&format_->pb->buffer);
    avio_context_free(&format_->pb);
    avformat_free_context(format_);
}

void SystemMuxer::AddStream(const AVCodecContext& codec, const StreamLimits& limits) {
    AVStream* stream = CheckMedia(avformat_new_stream(format_, nullptr));
    CheckMedia(avcodec_parameters_from_context(stream->codecpar, &codec));
    stream->time_base = codec.time_base;
    if (codec.codec_type == AVMEDIA_TYPE_AUDIO) {
        highestRate_ += codec.bit_rate;
        return;
    }
    // Streams without a bound of their own may use what their level allows.
    std::size_t bytes = 0;
    AVCPBProperties* properties = CheckMedia(av_cpb_properties_alloc(&bytes));
    properties->buffer_size = codec.rc_buffer_size > 0 ? codec.rc_buffer_size : limits.bufferBits;
    properties->max_bitrate = codec.rc_max_rate > 0 ? codec.rc_max_rate : limits.highestRate;
    properties->avg_bitrate = codec.bit_rate;
    highestRate_ += properties->max_bitrate;
    if (const int result = av_stream_add_side_data(stream, AV_PKT_DATA_CPB_PROPERTIES,
                                                   reinterpret_cast<std::uint8_t*>(properties), bytes);
        result < 0) {
        av_free(properties);
        throw MediaFailure{result};
    }
}

void SystemMuxer::Write(int stream, PacketPtr packet) {
    packet->stream_index = stream;
    av_packet_rescale_ts(packet.get(), packet->time_base, format_->streams[stream]->time_base);
    CheckMedia(av_interleaved_write_frame(format_, packet.get()));
}

void SystemMuxer::Finish() {
    CheckMedia(av_write_trailer(format_));
    avio_flush(format_->pb);
    CheckMedia(format_->pb->error);
}
