#include "platform/media/windowsmedia/encoders.h"

#include <algorithm>
#include <cmath>

#include "platform/base/time_units.h"
#include "platform/media/ffmpeg/piecewise_coder.h"
#include "platform/media/windowsmedia/codecs.h"

namespace {

constexpr int LowestSoundRate = 24000;  ///< that the encoder opens with
constexpr int LowestStatedRate = 6440;  ///< with less, decoders look things up in other tables than the encoder
constexpr double UsualWindow = 3.0;     ///< seconds of the bit rate that players hold back
constexpr double FirstShare = 0.75;     ///< of that: so much the encoder may take at once for the first pictures
constexpr int LongestGroup = 600;
constexpr double LongestGlance = 0.1;    ///< seconds that nobody misses of the last picture
constexpr LONGLONG TellingPictures = 4;  ///< from which players see how long one stays
constexpr AVRational Moment{1, 25};
constexpr int CoarsestScale = 31;
constexpr int CoarsestAgreedScale = 23;  ///< of MP43: from 25 on, most players show pictures darker
constexpr int CoarsestSharpScale = 20;   ///< at full quality; finer ones would leave nearly all pictures out

const char* PictureEncoder(DWORD compression) {
    switch (compression) {
        case FourCC("WMV1"):
            return "wmv1";
        case FourCC("WMV2"):
            return "wmv2";
        case FourCC("MP43"):
            return "msmpeg4";
        case FourCC("MP42"):
            return "msmpeg4v2";
        default:
            throw MediaFailure{AVERROR_ENCODER_NOT_FOUND};
    }
}

/// The encoder overshoots low rates by a fifth, and counts its key frames in frames that weren't left out.
class PictureCoder final : public CodecCoder {
public:
    explicit PictureCoder(CodecPtr codec) : CodecCoder(std::move(codec)) {}

    void Encode(FramePtr frame, const TakePacket& take) override {
        if (frame)
            slide_.reset(IsSlide(*frame) ? CheckMedia(av_frame_clone(frame.get())) : nullptr);
        else if (slide_)
            ShowAgain(std::move(slide_), take);
        if (frame && frame->pts >= nextKey_) {
            // The same pictures in all bands: many readers know one index alone, and seek in each of them by it.
            nextKey_ = (frame->pts / codec_->gop_size + 1) * codec_->gop_size;
            frame->pict_type = AV_PICTURE_TYPE_I;
        } else if (frame) {
            const auto rate = static_cast<double>(codec_->bit_rate);
            const double unit = av_q2d(codec_->time_base);
            const double due = rate * static_cast<double>(frame->pts) * unit;
            // The longer the pause, the further ahead a picture may come: else a large one is followed by a hole.
            const double pause = static_cast<double>(frame->pts - last_) * unit;
            const double lead = codec_->rc_initial_buffer_occupancy + codec_->rc_buffer_size * pause / 2;
            if (bits_ - due > lead) return;
        }
        if (frame) last_ = frame->pts;
        CodecCoder::Encode(std::move(frame), [&](PacketPtr packet) {
            bits_ += packet->size * 8.0;
            take(std::move(packet));
        });
    }

private:
    bool IsSlide(const AVFrame& frame) const {
        return frame.pts + 1 < TellingPictures && av_q2d(codec_->time_base) > LongestGlance;
    }
    /// Files only say when pictures begin: players would take the last of a few away at once.
    void ShowAgain(FramePtr slide, const TakePacket& take) {
        ++slide->pts;
        Encode(std::move(slide), [&](PacketPtr packet) {
            av_packet_rescale_ts(packet.get(), packet->time_base, Moment);
            packet->time_base = Moment;
            packet->dts = --packet->pts;
            take(std::move(packet));
        });
        slide_.reset();
    }

    double bits_ = 0;
    LONGLONG nextKey_ = 0;
    LONGLONG last_ = 0;
    FramePtr slide_;
};

}  // namespace

std::unique_ptr<CodecCoder> OpenSoundEncoder(const WM_STREAM_CONFIG& stream, bool isSong) {
    const auto open = [format = stream.sound] {
        const bool isFirst = format.wFormatTag == WAVE_FORMAT_MSAUDIO1;
        CodecPtr codec = NewEncoder(isFirst ? "wmav1" : "wmav2");
        const auto bitrate = static_cast<int>(format.nAvgBytesPerSec * 8);
        codec->sample_fmt = AV_SAMPLE_FMT_FLTP;
        codec->sample_rate = static_cast<int>(format.nSamplesPerSec);
        codec->time_base = {1, codec->sample_rate};
        codec->bit_rate = std::max(bitrate, LowestSoundRate);
        av_channel_layout_default(&codec->ch_layout, format.nChannels);
        OpenEncoder(*codec);
        // It packs to the block, whatever rate it was opened with.
        if (format.nBlockAlign) {
            codec->block_align = format.nBlockAlign;
            codec->bit_rate = std::max(bitrate, LowestStatedRate);
        }
        return codec;
    };
    return isSong ? NewSongCoder(open) : std::make_unique<CodecCoder>(open());
}

std::unique_ptr<CodecCoder> OpenPictureEncoder(const WM_STREAM_CONFIG& stream, AVRational rate, double pixelAspect) {
    CodecPtr codec = NewEncoder(PictureEncoder(stream.compression));
    // Odd widths are refused; the feed repeats the last column.
    codec->width = stream.width + stream.width % 2;
    codec->height = stream.height;
    codec->pix_fmt = AV_PIX_FMT_YUV420P;
    codec->framerate = rate;
    codec->time_base = av_inv_q(rate);
    codec->sample_aspect_ratio = av_d2q(pixelAspect, 255);
    const double seconds =
        stream.keyFrameSpacing > 0 ? static_cast<double>(stream.keyFrameSpacing) / UnitsPerSecond : 8;
    codec->gop_size = static_cast<int>(std::clamp(std::lround(seconds * av_q2d(rate)), 1L, long{LongestGroup}));
    const double window = stream.bufferWindow == WM_DEFAULT_BUFFER ? UsualWindow : stream.bufferWindow / 1000.0;
    codec->bit_rate = codec->rc_max_rate = stream.bitrate;
    // Slides stay for longer than players hold back, and the encoder wants room for each.
    const double room = std::max(window, av_q2d(codec->time_base));
    codec->rc_buffer_size = static_cast<int>(std::clamp(std::ceil(stream.bitrate * room), 1000.0, 2e9));
    codec->rc_initial_buffer_occupancy = static_cast<int>(codec->rc_buffer_size * FirstShare);
    const auto quality = static_cast<int>(std::min<DWORD>(stream.quality, 100));
    codec->qmax = CoarsestScale - (CoarsestScale - CoarsestSharpScale) * quality / 100;
    // The encoder passes over `qmax` where a picture doesn't fit, and may take one step more than this.
    if (stream.compression == FourCC("MP43"))
        CheckMedia(av_opt_set_int(codec->priv_data, "lmax", CoarsestAgreedScale * FF_QP2LAMBDA, 0));
    OpenEncoder(*codec);
    return std::make_unique<PictureCoder>(std::move(codec));
}
