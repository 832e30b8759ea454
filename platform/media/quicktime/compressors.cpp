#include "platform/media/quicktime/compressors.h"

#include "platform/media/ffmpeg/ffmpeg.h"

bool CanWriteMovies() {
    return av_guess_format("mov", nullptr, nullptr) && avcodec_find_encoder(AV_CODEC_ID_PCM_S16LE);
}
