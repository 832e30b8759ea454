#include "platform/media/ffmpeg.h"

namespace {
// The libraries would write about every damaged picture to the terminal.
[[maybe_unused]] const bool isQuiet = (av_log_set_level(AV_LOG_QUIET), true);

// More only wait for each other, and others need the processors, too.
constexpr int DecoderThreads = 2;
}  // namespace

HRESULT ResultOf(const MediaFailure& failure) { return failure.code == AVERROR(ENOMEM) ? E_OUTOFMEMORY : E_FAIL; }

CodecPtr OpenDecoder(AVCodecID id, const char* options) {
    const AVCodec* found = avcodec_find_decoder(id);
    if (!found) throw MediaFailure{AVERROR_DECODER_NOT_FOUND};
    CodecPtr codec(CheckMedia(avcodec_alloc_context3(found)));
    codec->thread_count = DecoderThreads;
    CheckMedia(av_set_options_string(codec->priv_data, options, "=", ":"));
    CheckMedia(avcodec_open2(codec.get(), found, nullptr));
    return codec;
}
