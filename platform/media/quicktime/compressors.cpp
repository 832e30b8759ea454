#include "platform/media/quicktime/compressors.h"

extern "C" {
#include <libavutil/cpu.h>
#include <libavutil/pixdesc.h>
}

#include <algorithm>
#include <cmath>
#include <string>
#include <utility>

#include "platform/media/ffmpeg/releases.h"
#include "platform/media/quicktime/codes.h"
#include "platform/media/quicktime/encoders.h"
#include "platform/media/quicktime/rpza.h"
#include "platform/media/quicktime/sorenson.h"

namespace {

constexpr PictureCompressor Pictures[] = {
    {MovieCode("raw "), false, true, false, false, 32},  {MovieCode("rle "), true, true, false, false, 16},
    {MovieCode("png "), false, false, false, false, 12}, {MovieCode("jpeg"), false, false, false, true, 4},
    {MovieCode("rpza"), true, false, false, false, 8},   {MovieCode("SVQ1"), true, false, true, false, 2},
    {MovieCode("mp4v"), true, false, true, true, 2},     {MovieCode("avc1"), true, false, true, true, 1},
};

constexpr SoundCompressor Sounds[] = {
    {MovieCode("sowt"), true, true},   {MovieCode("ulaw"), false, true}, {MovieCode("alaw"), false, false},
    {MovieCode("ima4"), false, false}, {MovieCode(".mp3"), false, true}, {MovieCode("mp4a"), false, true},
};

constexpr int UsualKeyFrameRate = 300;
constexpr int HighestStandardLines = 576;
constexpr int HighDefinitionSize = 1920 * 1088;
constexpr int UsualLookAhead = 40;         ///< pictures, for H.264
constexpr int MostBetween = 3;             ///< pictures of H.264 in a row that build on those around them
constexpr int MostSorensonBlocks = 29824;  ///< of 16x16 samples

/// From the value for the lowest quality to that for the highest one in even ratios.
double Graded(DWORD quality, double lowest, double highest) {
    const double part = static_cast<double>(std::min(quality, HighestQuality)) / HighestQuality;
    return lowest * std::pow(highest / lowest, part);
}

// ---- Pictures

/// Where nobody asked for them, pictures have no transparent places, whatever their source holds.
class PlainCoder final : public CodecCoder {
public:
    PlainCoder(CodecPtr codec, bool hasAlpha) : CodecCoder(std::move(codec)), hasAlpha_(hasAlpha) {}

    void Encode(FramePtr frame, const TakePacket& take) override {
        if (frame && !hasAlpha_ && frame->format == AV_PIX_FMT_ARGB) {
            CheckMedia(av_frame_make_writable(frame.get()));
            for (int y = 0; y < frame->height; ++y)
                for (int x = 0; x < frame->width; ++x)
                    frame->data[0][std::ptrdiff_t{y} * frame->linesize[0] + std::ptrdiff_t{x} * 4] = 255;
        }
        CodecCoder::Encode(std::move(frame), take);
    }

private:
    const bool hasAlpha_;
};

void SetColours(AVCodecContext& codec) {
    const bool isHighDefinition = codec.height > HighestStandardLines;
    codec.color_primaries = isHighDefinition ? AVCOL_PRI_BT709 : AVCOL_PRI_SMPTE170M;
    codec.color_trc = isHighDefinition ? AVCOL_TRC_BT709 : AVCOL_TRC_SMPTE170M;
    codec.colorspace = isHighDefinition ? AVCOL_SPC_BT709 : AVCOL_SPC_SMPTE170M;
}

/// By data rate, or else by scale.
void SetRate(AVCodecContext& codec, const PictureCompression& compression) {
    if (compression.dataRate) {
        codec.bit_rate = codec.rc_max_rate = std::int64_t{compression.dataRate} * 8;
        codec.rc_buffer_size = static_cast<int>(std::min<std::int64_t>(codec.bit_rate, INT32_MAX));
    } else {
        codec.flags |= AV_CODEC_FLAG_QSCALE;
        codec.global_quality = static_cast<int>(FF_QP2LAMBDA * Graded(compression.quality, 31, 2));
    }
}

/// For x264. On processors with AVX-512 it reads beyond the rows of most widths, and what was in memory there before
/// would change the film.
std::string CodeFor(int width) {
    const int blocks = (width + 15) / 16;
    const bool readsBeyond = av_get_cpu_flags() & AV_CPU_FLAG_AVX512 && blocks % 8 != 0;
    return readsBeyond ? "asm=MMX2,SSE2Fast,SSSE3,SSE4.2,AVX,FMA3,BMI2,AVX2" : "asm=auto";
}

/// The wanted order of fields where each can have lines and colours of its own, or else 0.
DWORD FieldsIn(AVPixelFormat format, int height, DWORD fieldOrder) {
    const int lines = 2 << CheckMedia(av_pix_fmt_desc_get(format))->log2_chroma_h;
    return height % lines == 0 ? fieldOrder : 0;
}

/// Only the codecs of television code fields apart. The others take them as lines of one picture.
DWORD SetFields(AVCodecContext& codec, DWORD fieldOrder) {
    if (fieldOrder) codec.flags |= AV_CODEC_FLAG_INTERLACED_DCT | AV_CODEC_FLAG_INTERLACED_ME;
    return fieldOrder;
}

/// What each encoder is told beside size and rates. The order of the fields that it gets; 0 for whole pictures.
DWORD SetUp(AVCodecContext& codec, const PictureCompression& compression) {
    const DWORD fields = FieldsIn(codec.pix_fmt, codec.height, compression.fieldOrder);
    switch (compression.code) {
        case MovieCode("raw "):
            // Rows have an even number of bytes, which not every reader knows.
            if (compression.hasAlpha || compression.width % 2 != 0) codec.pix_fmt = AV_PIX_FMT_ARGB;
            return fields;
        case MovieCode("rle "):
            if (compression.hasAlpha) codec.pix_fmt = AV_PIX_FMT_ARGB;
            return fields;
        case MovieCode("jpeg"):
            codec.color_range = AVCOL_RANGE_JPEG;
            codec.colorspace = AVCOL_SPC_SMPTE170M;
            // Streaming knows these tables alone.
            CheckMedia(av_opt_set(codec.priv_data, "huffman", "default", 0));
            SetRate(codec, compression);
            return fields;
        case MovieCode("SVQ1"):
            // The encoder can't count the room that it takes for larger pictures, and would end the whole program.
            if ((codec.width + 15) / 16 * ((codec.height + 15) / 16) > MostSorensonBlocks)
                throw MediaFailure{AVERROR(ERANGE)};
            codec.flags |= AV_CODEC_FLAG_QSCALE;
            codec.global_quality = static_cast<int>(Graded(compression.quality, 12000, 120));
            return 0;  // lines that differ would take most of its bytes
        case MovieCode("mp4v"):
            SetColours(codec);
            SetRate(codec, compression);
            return SetFields(codec, fields);
        case MovieCode("avc1"): {
            // Odd sizes are refused; the feed repeats the last column.
            codec.width += codec.width % 2;
            codec.height += codec.height % 2;
            // All pictures that it looks ahead stay in memory. Those of 4K would fill that of a small computer.
            const int ahead =
                std::min(UsualLookAhead, UsualLookAhead * HighDefinitionSize / codec.width / codec.height);
            CheckMedia(av_opt_set_int(codec.priv_data, "rc-lookahead", ahead, 0));
            // Such pictures make most films smaller or sharper.
            if (!compression.isInTurn) codec.max_b_frames = MostBetween;
            SetColours(codec);
            constexpr double coarsest = 40, finest = 16;
            const double part = static_cast<double>(std::min(compression.quality, HighestQuality)) / HighestQuality;
            if (compression.dataRate)
                SetRate(codec, compression);
            else
                CheckMedia(av_opt_set_double(codec.priv_data, "crf", coarsest - (coarsest - finest) * part, 0));
            std::string parameters = CodeFor(codec.width);
            // Without this readers take the upper field for the first one.
            if (fields == 2) parameters += ":bff=1:pic-struct=1";
            CheckMedia(av_opt_set(codec.priv_data, "x264-params", parameters.c_str(), 0));
            return SetFields(codec, fields);
        }
        default:
            return fields;
    }
}

struct PictureRow {
    DWORD code;
    const char* encoder;
    AVPixelFormat format;
};
constexpr PictureRow PictureRows[] = {
    {MovieCode("raw "), "rawvideo", AV_PIX_FMT_RGB24}, {MovieCode("rle "), "qtrle", AV_PIX_FMT_RGB24},
    {MovieCode("png "), "png", AV_PIX_FMT_RGB24},      {MovieCode("jpeg"), "mjpeg", AV_PIX_FMT_YUVJ420P},
    {MovieCode("SVQ1"), "svq1", AV_PIX_FMT_YUV410P},   {MovieCode("mp4v"), "mpeg4", AV_PIX_FMT_YUV420P},
    {MovieCode("avc1"), "libx264", AV_PIX_FMT_YUV420P}};

// ---- Sound

/// Fills the last packet of a codec that only knows whole ones.
class WholePacketCoder final : public CodecCoder {
public:
    using CodecCoder::CodecCoder;

    void Encode(FramePtr frame, const TakePacket& take) override {
        CodecCoder::Encode(frame ? FilledUp(std::move(frame), codec_->frame_size) : nullptr, take);
    }
};

/// The first packet of AAC is coarse, which is a click where the sound begins at once. A silent one goes before the
/// film, and the movie's edit list leaves it out.
class AacCoder final : public CodecCoder {
public:
    using CodecCoder::CodecCoder;

    void Encode(FramePtr frame, const TakePacket& take) override {
        if (frame && !std::exchange(hasBegun_, true)) {
            FramePtr silence = SilenceLike(*frame, codec_->frame_size);
            silence->pts = frame->pts - codec_->frame_size;
            CodecCoder::Encode(std::move(silence), take);
        }
        CodecCoder::Encode(std::move(frame), take);
    }

private:
    bool hasBegun_ = false;
};

const char* SoundEncoderName(const SoundCompression& compression) {
    switch (compression.code) {
        case MovieCode("sowt"):
            return compression.bits == 8 ? "pcm_s8" : compression.isHighFirst ? "pcm_s16be" : "pcm_s16le";
        case MovieCode("ulaw"):
            return "pcm_mulaw";
        case MovieCode("alaw"):
            return "pcm_alaw";
        case MovieCode("ima4"):
            return "adpcm_ima_qt";
        case MovieCode(".mp3"):
            return "libmp3lame";
        case MovieCode("mp4a"):
            return "aac";
        default:
            throw MediaFailure{AVERROR_ENCODER_NOT_FOUND};
    }
}

int NearestRate(const AVCodec& codec, int wanted) {
    const int* const rates = SampleRatesOf(codec);
    if (!rates) return wanted;
    int nearest = *rates;
    for (const int* rate = rates; *rate; ++rate)
        if (std::abs(*rate - wanted) < std::abs(nearest - wanted)) nearest = *rate;
    return nearest;
}

}  // namespace

bool CanWriteMovies() {
    return av_guess_format("mov", nullptr, nullptr) && avcodec_find_encoder(AV_CODEC_ID_PCM_S16LE);
}

std::span<const PictureCompressor> PictureCompressors() { return Pictures; }

const PictureCompressor* FindPictureCompressor(DWORD code) {
    const auto found = std::ranges::find(Pictures, code, &PictureCompressor::code);
    return found == std::end(Pictures) ? nullptr : found;
}

std::span<const SoundCompressor> SoundCompressors() { return Sounds; }

const SoundCompressor* FindSoundCompressor(DWORD code) {
    const auto found = std::ranges::find(Sounds, code, &SoundCompressor::code);
    return found == std::end(Sounds) ? nullptr : found;
}

PictureEncoder OpenPictureEncoder(const PictureCompression& compression) {
    const AVRational rate = av_d2q(compression.rate, UINT16_MAX);  // MPEG-4 has no room for more
    if (rate.num <= 0 || rate.den <= 0 || compression.width <= 0 || compression.height <= 0)
        throw MediaFailure{AVERROR(EINVAL)};
    const int keyFrameRate = compression.keyFrameRate > 0 ? compression.keyFrameRate : UsualKeyFrameRate;
    if (compression.code == MovieCode("rpza")) {
        const auto tolerance = static_cast<int>(std::lround(Graded(compression.quality, 4096, 1)));
        const DWORD fieldOrder = FieldsIn(AV_PIX_FMT_RGB24, compression.height, compression.fieldOrder);
        return {std::make_unique<RpzaCoder>(compression.width, compression.height, compression.pixelAspect, rate,
                                            keyFrameRate, tolerance),
                {compression.width, compression.height, AV_PIX_FMT_RGB24, {}, fieldOrder, compression.sourceAspect},
                av_inv_q(rate)};
    }
    const auto row = std::ranges::find(PictureRows, compression.code, &PictureRow::code);
    if (row == std::end(PictureRows)) throw MediaFailure{AVERROR_ENCODER_NOT_FOUND};
    CodecPtr codec = NewEncoder(row->encoder);
    codec->width = compression.width;
    codec->height = compression.height;
    codec->pix_fmt = row->format;
    codec->time_base = av_inv_q(rate);
    codec->framerate = rate;
    codec->gop_size = keyFrameRate;
    codec->max_b_frames = 0;
    codec->thread_count = 0;
    codec->flags |= AV_CODEC_FLAG_GLOBAL_HEADER;
    codec->sample_aspect_ratio = av_d2q(compression.pixelAspect, 255);
    const DWORD fieldOrder = SetUp(*codec, compression);
    OpenEncoder(*codec);
    const PictureForm form = FormFor(*codec, fieldOrder, compression.sourceAspect);
    std::unique_ptr<TrackCoder> coder;
    if (compression.code == MovieCode("SVQ1"))
        coder = NewSorensonCoder(std::move(codec), compression);
    else
        coder = std::make_unique<PlainCoder>(std::move(codec), compression.hasAlpha);
    return {std::move(coder), form, av_inv_q(rate)};
}

DWORD TrackRateOf(const SoundCompression& compression) {
    const AVCodec* const codec = avcodec_find_encoder_by_name(SoundEncoderName(compression));
    return codec ? static_cast<DWORD>(NearestRate(*codec, static_cast<int>(compression.sampleRate))) : 0;
}

SoundEncoder OpenSoundEncoder(const WAVEFORMATEX& source, const SoundCompression& compression) {
    CodecPtr codec = NewEncoder(SoundEncoderName(compression));
    const AVSampleFormat* const formats = SampleFormatsOf(*codec->codec);
    codec->sample_fmt = formats ? *formats : AV_SAMPLE_FMT_S16;
    codec->sample_rate = NearestRate(*codec->codec, static_cast<int>(compression.sampleRate));
    codec->time_base = {1, codec->sample_rate};
    codec->flags |= AV_CODEC_FLAG_GLOBAL_HEADER;
    const int channels = std::clamp<int>(compression.channels, 1, 2);
    codec->bit_rate = compression.bitRate ? compression.bitRate : channels == 1 ? 64000 : 128000;
    av_channel_layout_default(&codec->ch_layout, channels);
    // Its noise shaping turns the sudden end of a loud sound into a click.
    if (compression.code == MovieCode("mp4a")) CheckMedia(av_opt_set(codec->priv_data, "aac_tns", "0", 0));
    OpenEncoder(*codec);
    SoundFeed feed(source, *codec, BlockFrames);  // movies are written one track after the other
    std::unique_ptr<TrackCoder> coder;
    if (compression.code == MovieCode("ima4"))
        coder = std::make_unique<WholePacketCoder>(std::move(codec));
    else if (compression.code == MovieCode("mp4a"))
        coder = std::make_unique<AacCoder>(std::move(codec));
    else
        coder = std::make_unique<CodecCoder>(std::move(codec));
    return {std::move(coder), std::move(feed)};
}
