#include "platform/media/gomotion/mpeg_encoders.h"

#include <algorithm>
#include <span>

#include "platform/media/ffmpeg/piecewise_coder.h"
#include "platform/media/ffmpeg/releases.h"
#include "platform/media/ffmpeg/slice_crew.h"

namespace {

constexpr int Mpeg1BufferBits = 20 * 16384;  ///< what every MPEG-1 player has
constexpr int Mpeg1HighestRate = 1856000;
constexpr int HighestDefinedLines = 576;
constexpr LONG SimpleProfile = 5;

enum BitrateType { Constant = 1, Variable = 2 };
enum VbrMode { AverageWithBuffer = 1, Average = 2, FixedScale = 3, FixedScaleWithBuffer = 4, Optimized = 5 };

/// Bits that a decoder must be able to hold back, and the highest rate at which they come.
struct StreamLimits {
    int bufferBits;
    int highestRate;
};

/// Of the table in the MPEG-2 standard.
StreamLimits LevelLimits(int level) {
    switch (level) {
        case 4:
            return {9781248, 80000000};
        case 6:
            return {7340032, 60000000};
        case 10:
            return {475136, 4000000};
        default:
            return {1835008, 15000000};
    }
}

AVRational FrameRate(int code) {
    switch (code) {
        case 1:
            return {24000, 1001};
        case 2:
            return {24, 1};
        case 3:
            return {25, 1};
        case 4:
            return {30000, 1001};
        case 5:
            return {30, 1};
        default:
            throw MediaFailure{AVERROR(EINVAL)};
    }
}

StreamLimits LimitsOf(const GOMOTION_VIDEO_BLOCK& settings) {
    if (IsMpeg2(settings)) return LevelLimits(settings.nLevel);
    // Beyond the common rates a buffer of that size would hold no more than a picture.
    const LONG rate = std::max(settings.nVideoBitrate, settings.nMaxBitrate);
    return rate <= Mpeg1HighestRate ? StreamLimits{Mpeg1BufferBits, Mpeg1HighestRate} : LevelLimits(8);
}

/// The snow between two recordings of a tape needs several times the rate even at the coarsest scale. These discs can't
/// turn faster to catch up: all that follows would come too late. So pictures that don't fit into the buffer lose their
/// faintest details, too.
void KeepToBuffer(AVCodecContext& codec) {
    constexpr int beyondCoarsestScale = 20000;
    codec.trellis = 1;
    CheckMedia(av_opt_set_int(codec.priv_data, "lmax", beyondCoarsestScale, 0));
}

void SetRate(AVCodecContext& codec, const GOMOTION_VIDEO_BLOCK& settings) {
    const StreamLimits limits = LimitsOf(settings);
    const auto setBuffer = [&](LONG highestRate) {
        codec.rc_max_rate = std::max<LONG>(highestRate, static_cast<LONG>(codec.bit_rate));
        codec.rc_buffer_size = limits.bufferBits;
    };
    if (settings.nBitrateType != Variable) {
        codec.bit_rate = codec.rc_min_rate = codec.rc_max_rate = settings.nVideoBitrate;
        // Each picture says how long the buffer has been filling, and has room for 0.728 seconds.
        codec.rc_buffer_size = std::min(limits.bufferBits, static_cast<int>(settings.nVideoBitrate * 0.7));
        return;
    }
    switch (settings.nVbrMode) {
        case FixedScale:
            codec.flags |= AV_CODEC_FLAG_QSCALE;
            codec.global_quality = FF_QP2LAMBDA * std::clamp<int>(settings.nQuantScale, 1, 31);
            return;
        case FixedScaleWithBuffer:
            // The rate control only ever asks for a coarser scale: when the buffer would run empty.
            codec.qmin = std::clamp<int>(settings.nQuantScale, 1, 31);
            codec.bit_rate = settings.nMaxBitrate > 0 ? settings.nMaxBitrate : limits.highestRate;
            setBuffer(settings.nMaxBitrate);
            return;
        case Optimized:
            // Pictures that need less take less, down to the finest scale.
            codec.bit_rate = settings.nMaxAvgBitrate > 0 ? settings.nMaxAvgBitrate : settings.nAvgBitrate;
            setBuffer(settings.nMaxBitrate);
            return;
        case Average:
            codec.bit_rate = settings.nAvgBitrate;
            return;
        default:
            codec.bit_rate = settings.nAvgBitrate;
            setBuffer(settings.nMaxBitrate);
    }
}

int SoundRate(const GOMOTION_VIDEO_BLOCK& settings) {
    constexpr int mono[] = {32, 48, 56, 64, 80, 96, 112, 128, 160, 192};
    constexpr int others[] = {64, 96, 112, 128, 160, 192, 224, 256, 320, 384};
    const int index = settings.nAudioBitrateIndex;
    if (index < 0) throw MediaFailure{AVERROR(EINVAL)};
    return 1000 * (index > 9 ? index : settings.nAudioMode == 0 ? mono[index] : others[index]);
}

/// What an encoder of FFmpeg can't be told: which of several equal codes the aspect ratio gets, which groups of
/// pictures have a sequence header or are closed, and the limits of streams that have no bound of their own.
class PictureCoder final : public CodecCoder {
public:
    PictureCoder(CodecPtr codec, const GOMOTION_VIDEO_BLOCK& settings)
        : CodecCoder(std::move(codec)), crew_(*codec_), settings_(settings), limits_(LimitsOf(settings)) {}

    void Describe(AVStream& stream) const override {
        CodecCoder::Describe(stream);
        BYTE* const data = SideDataOf(stream, AV_PKT_DATA_CPB_PROPERTIES).data();
        auto& buffer = *reinterpret_cast<AVCPBProperties*>(CheckMedia(data));
        if (buffer.buffer_size == 0) buffer.buffer_size = limits_.bufferBits;
        // Without a bound, fine pictures need more than their level has. The film's clock would fall behind them, and
        // players would leave out the sound.
        if (buffer.max_bitrate == 0) buffer.max_bitrate = LevelLimits(4).highestRate;
    }
    void Encode(FramePtr frame, const TakePacket& take) override {
        CodecCoder::Encode(std::move(frame), [&](PacketPtr packet) {
            FinishHeader({packet->data, static_cast<std::size_t>(packet->size)});
            take(std::move(packet));
        });
    }

private:
    /// The encoder begins every group with a sequence header.
    void FinishHeader(std::span<BYTE> picture) {
        constexpr BYTE sequenceHeader[] = {0x00, 0x00, 0x01, 0xB3}, groupHeader[] = {0x00, 0x00, 0x01, 0xB8};
        if (picture.size() < 8 || !std::ranges::equal(sequenceHeader, picture.first(4))) return;
        if (group_ == 0 || IsDue(settings_.nSequenceHeaderPeriod)) {
            SetAspectCode(picture[7]);
            if (IsMpeg2(settings_) && DiscOf(settings_, *codec_) != Disc::None) AllowFields(picture);
        } else {  // Zeros may stand before any header, and pictures keep the size that the bit rate was made of.
            std::fill(picture.begin(), std::ranges::search(picture, groupHeader).begin(), BYTE{0});
        }
        ++group_;
        // It looks at this when it chooses the first picture of the next group.
        const int others = codec_->flags & ~AV_CODEC_FLAG_CLOSED_GOP;
        codec_->flags = others | (IsDue(settings_.nClosedGop) ? AV_CODEC_FLAG_CLOSED_GOP : 0);
    }
    bool IsDue(LONG period) const { return period > 0 && group_ % period == 0; }
    void SetAspectCode(BYTE& codes) const {
        if (settings_.nAspectCode < 1 || settings_.nAspectCode > 14) return;
        codes = static_cast<BYTE>(settings_.nAspectCode << 4 | (codes & 0x0F));
    }
    /// Discs know no sequences that are progressive: there, each picture says so for itself.
    void AllowFields(std::span<BYTE> picture) const {
        constexpr BYTE extension[] = {0x00, 0x00, 0x01, 0xB5}, isProgressive = 0x08;
        constexpr int linesInTwoBlocks = 32;  // of which such pictures have whole ones
        const auto found = std::ranges::search(picture, extension);
        if (found.size() == 4 && codec_->height % linesInTwoBlocks == 0) found.data()[5] &= ~isProgressive;
    }

    SliceCrew crew_;
    const GOMOTION_VIDEO_BLOCK settings_;
    const StreamLimits limits_;
    LONG group_ = 0;  ///< of pictures, that comes next
};

/// 20 looks for motion as far as MPEG allows, and 1 not at all.
void SetMotionSearch(AVCodecContext& codec, LONG quality) {
    constexpr LONG best = 20, halfPixelsPerStep = 8;
    if (quality < best) codec.me_range = static_cast<int>(quality * halfPixelsPerStep);
    if (quality == 1) CheckMedia(av_opt_set(codec.priv_data, "motion_est", "zero", 0));
    // The last refinement of B-pictures would take half as long again, for a twentieth of a decibel.
    codec.bidir_refine = 0;
}

}  // namespace

bool IsDvdSize(LONG width, LONG height) {
    const bool isWhole = height == 480 || height == 576, isHalf = height == 240 || height == 288;
    return width == 352 ? isWhole || isHalf : isWhole && (width == 720 || width == 704);
}

bool IsMpeg2(const GOMOTION_VIDEO_BLOCK& settings) { return settings.nStreamType == 0; }

Disc DiscOf(const GOMOTION_VIDEO_BLOCK& settings, const AVCodecContext& codec) {
    constexpr LONG videoCd = 2;
    if (settings.nStreamType == videoCd) return Disc::VideoCd;
    if (!IsMpeg2(settings)) return Disc::None;
    if (codec.width == 480 && (codec.height == 480 || codec.height == 576)) return Disc::SuperVideoCd;
    return IsDvdSize(codec.width, codec.height) ? Disc::Dvd : Disc::None;
}

std::unique_ptr<CodecCoder> OpenPictureCoder(const GOMOTION_VIDEO_BLOCK& settings, DWORD fieldOrder, int width,
                                             int height) {
    CodecPtr codec = NewEncoder(IsMpeg2(settings) ? "mpeg2video" : "mpeg1video");
    const AVRational rate = FrameRate(settings.nFrameRateCode);
    codec->width = width;
    codec->height = height;
    codec->pix_fmt = AV_PIX_FMT_YUV420P;
    codec->time_base = av_inv_q(rate);
    codec->framerate = rate;
    SliceCrew::Prepare(*codec);
    codec->gop_size = std::max<int>(settings.nGopSize, 1);
    const bool isSimpleProfile = IsMpeg2(settings) && settings.nProfile == SimpleProfile;
    codec->max_b_frames = isSimpleProfile ? 0 : std::clamp<int>(settings.nAnchorDistance - 1, 0, codec->gop_size - 1);
    if (settings.nClosedGop != 0) {
        codec->flags |= AV_CODEC_FLAG_CLOSED_GOP;
        CheckMedia(av_opt_set_int(codec.get(), "sc_threshold", 1000000000, AV_OPT_SEARCH_CHILDREN));
    }
    SetMotionSearch(*codec, settings.nMotionQuality);
    const bool isHighDefinition = height > HighestDefinedLines;
    codec->color_primaries = isHighDefinition ? AVCOL_PRI_BT709 : AVCOL_PRI_SMPTE170M;
    codec->color_trc = isHighDefinition ? AVCOL_TRC_BT709 : AVCOL_TRC_SMPTE170M;
    codec->colorspace = isHighDefinition ? AVCOL_SPC_BT709 : AVCOL_SPC_SMPTE170M;
    if (IsMpeg2(settings)) {
        codec->profile = settings.nProfile;
        codec->level = settings.nLevel;
        if (fieldOrder != 0) codec->flags |= AV_CODEC_FLAG_INTERLACED_DCT | AV_CODEC_FLAG_INTERLACED_ME;
        CheckMedia(av_opt_set_int(codec->priv_data, "seq_disp_ext", 1, 0));
        CheckMedia(av_opt_set_int(codec->priv_data, "video_format", settings.nVideoFormat, 0));
    }
    SetRate(*codec, settings);
    const Disc disc = DiscOf(settings, *codec);
    // The finer pictures of DVDs would take twice the time with it, and DVDs catch up.
    const bool isCd = disc == Disc::VideoCd || disc == Disc::SuperVideoCd;
    if (codec->rc_buffer_size > 0 && isCd) KeepToBuffer(*codec);
    // Players wind by the places of other pictures, which the program that makes the disc fills in.
    if (disc == Disc::SuperVideoCd) CheckMedia(av_opt_set_int(codec->priv_data, "scan_offset", 1, 0));
    OpenEncoder(*codec);
    return std::make_unique<PictureCoder>(std::move(codec), settings);
}

std::unique_ptr<CodecCoder> OpenSoundCoder(const GOMOTION_VIDEO_BLOCK& settings, bool isSong) {
    const auto open = [settings] {
        CodecPtr codec = NewEncoder("libtwolame");
        codec->sample_fmt = AV_SAMPLE_FMT_S16;
        codec->sample_rate = settings.nAudioRate;
        codec->time_base = {1, settings.nAudioRate};
        codec->bit_rate = SoundRate(settings);
        av_channel_layout_default(&codec->ch_layout, settings.nAudioMode == 0 ? 1 : 2);
        constexpr const char* modes[] = {"mono", "stereo", "dual_channel", "joint_stereo"};
        if (settings.nAudioMode < 0 || settings.nAudioMode > 3) throw MediaFailure{AVERROR(EINVAL)};
        CheckMedia(av_opt_set(codec->priv_data, "mode", modes[settings.nAudioMode], 0));
        OpenEncoder(*codec);
        return codec;
    };
    return isSong ? NewSongCoder(open) : std::make_unique<CodecCoder>(open());
}
