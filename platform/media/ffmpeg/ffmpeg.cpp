#include "platform/media/ffmpeg/ffmpeg.h"

namespace {

constexpr int HighestStandardLines = 576;

// The libraries would write about every damaged picture to the terminal.
[[maybe_unused]] const bool isQuiet = (av_log_set_level(AV_LOG_QUIET), true);

CodecPtr NewDecoder(AVCodecID id, int threads) {
    const AVCodec* found = avcodec_find_decoder(id);
    if (!found) throw MediaFailure{AVERROR_DECODER_NOT_FOUND};
    CodecPtr codec(CheckMedia(avcodec_alloc_context3(found)));
    codec->thread_count = threads;
    return codec;
}

CodecPtr Opened(CodecPtr codec, const char* options) {
    CheckMedia(av_set_options_string(codec->priv_data, options, "=", ":"));
    CheckMedia(avcodec_open2(codec.get(), nullptr, nullptr));
    return codec;
}

}  // namespace

HRESULT ResultOf(const MediaFailure& failure) {
    // The second is the answer when no thread can be started.
    if (failure.code == AVERROR(ENOMEM) || failure.code == AVERROR(EAGAIN)) return E_OUTOFMEMORY;
    if (failure.code == AVERROR_ENCODER_NOT_FOUND) return MEDIA_E_ENCODER;
    if (failure.code == AVERROR(ERANGE)) return MEDIA_E_FRAMESIZE;
    if (failure.code == AVERROR(ENOSPC)) return MEDIA_E_DISKFULL;
    if (failure.code == AVERROR(EROFS)) return MEDIA_E_WRITE;
    if (failure.code == AVERROR(ENOKEY)) return MEDIA_E_PROTECTED;
    if (failure.code == AVERROR_EXIT) return MEDIA_E_CANCELLED;
    return failure.code == AVERROR(EIO) ? MEDIA_E_READ : E_FAIL;
}

int DecoderThreads(AVCodecID id, int lines) {
    // With fewer, most wait for one: some pictures of 4K films take several times as long as the rest.
    if (id == AV_CODEC_ID_H264 || id == AV_CODEC_ID_HEVC) return 13;
    return lines > HighestStandardLines ? 4 : 2;
}

CodecPtr OpenDecoder(AVCodecID id, const char* options, int threads) {
    return Opened(NewDecoder(id, threads), options);
}

CodecPtr OpenDecoder(const AVStream& stream, const char* options) {
    const AVCodecParameters& facts = *stream.codecpar;
    CodecPtr codec = NewDecoder(facts.codec_id, DecoderThreads(facts.codec_id, facts.height));
    CheckMedia(avcodec_parameters_to_context(codec.get(), &facts));
    codec->pkt_timebase = stream.time_base;
    return Opened(std::move(codec), options);
}

CodecPtr NewEncoder(const char* name) {
    const AVCodec* const found = avcodec_find_encoder_by_name(name);
    if (!found) throw MediaFailure{AVERROR_ENCODER_NOT_FOUND};
    return CodecPtr(CheckMedia(avcodec_alloc_context3(found)));
}

void OpenEncoder(AVCodecContext& encoder) {
    const int result = avcodec_open2(&encoder, nullptr, nullptr);
    if (result < 0) throw MediaFailure{result == AVERROR(ENOMEM) ? result : AVERROR_ENCODER_NOT_FOUND};
}

AVChannelLayout UsualChannels(int count) {
    AVChannelLayout channels = AV_CHANNEL_LAYOUT_SURROUND;
    if (count != channels.nb_channels) av_channel_layout_default(&channels, count);
    return channels;
}
