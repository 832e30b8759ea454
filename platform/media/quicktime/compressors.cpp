#include "platform/media/quicktime/compressors.h"

extern "C" {
#include <libavutil/cpu.h>
}

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <cstring>
#include <future>
#include <optional>
#include <utility>

#include "platform/media/ffmpeg/releases.h"
#include "platform/media/quicktime/codes.h"
#include "platform/media/quicktime/encoders.h"
#include "platform/media/quicktime/rpza.h"

namespace {

using namespace std::chrono_literals;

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

/// The encoder knows no rates, only the quality of each picture. What a picture took then tells what the next one will:
/// its bytes times its quality stay nearly the same.
class SorensonRates {
public:
    SorensonRates(const AVCodecContext& codec, const PictureCompression& compression)
        : wanted_(std::make_shared<PictureCompression>(compression)),
          fixed_(static_cast<int>(Graded(compression.quality, 12000, 120))),
          group_(codec.gop_size),
          target_(compression.dataRate ? compression.dataRate / av_q2d(codec.framerate) : 0) {
        // Half a byte for each pixel of a key frame at a middling quality.
        key_ = compression.width * compression.height * 150.0;
        other_ = key_ / 4;
    }

    /// Whether what pictures take has no say.
    bool IsFixed() const { return wanted_->sizes.empty() && target_ <= 0; }
    bool IsKeyNext() const { return count_ % group_ == 0; }
    int NextQuality() const {
        double quality = fixed_;
        if (!wanted_->sizes.empty()) {
            const double cost =
                wanted_->measured.empty() ? (IsKeyNext() ? key_ : other_) : double{NowIn(wanted_->measured)} * fixed_;
            quality = cost * correction_ / NextSize();
        } else if (target_ > 0) {
            const double group = group_, wanted = target_ * group;
            quality = (key_ + other_ * (group - 1)) / std::max(wanted + saved_ / 2, wanted / 5);
        }
        return static_cast<int>(std::clamp(quality, 60.0, 30000.0));
    }
    /// What the next picture took.
    void Take(double bytes, int quality) {
        const bool isKey = IsKeyNext();
        double& cost = isKey ? key_ : other_;
        const double now = bytes * quality;
        cost = (isKey ? hasKey_ : hasOther_) ? 0.6 * cost + 0.4 * now : now;
        (isKey ? hasKey_ : hasOther_) = true;
        saved_ += target_ - bytes;
        // Other qualities don't take quite what the first pass lets expect.
        if (!wanted_->sizes.empty())
            correction_ = std::clamp(correction_ * (0.7 + 0.3 * bytes / NextSize()), 0.25, 4.0);
        ++count_;
    }

private:
    float NowIn(const std::vector<float>& values) const {
        return values[std::min(static_cast<std::size_t>(count_), values.size() - 1)];
    }
    double NextSize() const { return std::max(NowIn(wanted_->sizes), 1.0F); }

    std::shared_ptr<const PictureCompression> wanted_;
    int fixed_;
    int group_;
    double target_;  ///< bytes a picture; 0 without a rate
    std::int64_t count_ = 0;
    double key_, other_;  ///< bytes times quality
    bool hasKey_ = false, hasOther_ = false;
    double saved_ = 0;
    double correction_ = 1;
};

class SorensonCoder final : public CodecCoder {
public:
    SorensonCoder(CodecPtr codec, SorensonRates rates) : CodecCoder(std::move(codec)), rates_(std::move(rates)) {}

    void Encode(FramePtr frame, const TakePacket& take) override {
        if (!frame) return CodecCoder::Encode(nullptr, take);
        const int quality = frame->quality = rates_.NextQuality();
        CodecCoder::Encode(std::move(frame), [&](PacketPtr packet) {
            rates_.Take(packet->size, quality);
            take(std::move(packet));
        });
    }

private:
    SorensonRates rates_;
};

/// The encoder keeps one processor busy, for nearly as long as a film plays. So stretches of the film, each from a key
/// frame on, are coded side by side. Their qualities are those that they'd have one after another: a stretch for which
/// its predecessors leave more or less than was expected is coded again.
class SorensonStretches final : public CodecCoder {
public:
    /// How many there is work and room for.
    static std::size_t AtOnce(const AVCodecContext& codec) {
        constexpr std::int64_t most = 8, pixels = 100'000'000;  // as many wait for their turn
        return std::min({most, std::int64_t{av_cpu_count()}, pixels / codec.width / codec.height / LengthOf(codec)});
    }

    SorensonStretches(CodecPtr codec, SorensonRates rates) : CodecCoder(std::move(codec)), rates_(std::move(rates)) {}

    void Encode(FramePtr frame, const TakePacket& take) override {
        if (!frame) {
            Finish(take);
            Begin();
            return Finish(take);
        }
        if (next_.empty() || next_.back().frames.size() == length_) next_.emplace_back();
        next_.back().frames.push_back(std::move(frame));
        if (next_.size() == atOnce_ && next_.back().frames.size() == length_) {
            Finish(take);
            Begin();
        }
        // The caller goes on evenly, to show its progress and to see when it shall stop. Some are coded twice.
        const std::size_t waiting = next_.empty() ? 0 : (next_.size() - 1) * length_ + next_.back().frames.size();
        while (waiting > length_ + coded_ * 3 / 4 && work_.valid() &&
               work_.wait_for(5ms) == std::future_status::timeout) {
        }
    }
    void GiveUp() override { isGivenUp_ = true; }

private:
    struct Picture {
        double cost = 0;  ///< bytes times quality
        int quality = 0;
        PacketPtr packet;  ///< none while the cost is a guess
    };
    struct Stretch {
        std::vector<FramePtr> frames;
        std::vector<Picture> pictures;
        std::optional<SorensonRates> rates;  ///< before it
    };

    /// With few pictures, the work around them would take too long.
    static std::int64_t LengthOf(const AVCodecContext& codec) {
        constexpr int least = 15;
        return std::int64_t{codec.gop_size} * ((least + codec.gop_size - 1) / codec.gop_size);
    }

    void Begin() {
        now_ = std::exchange(next_, {});
        coded_ = 0;
        work_ = std::async([this] { CodeNow(); });
    }
    void Finish(const TakePacket& take) {
        if (!work_.valid()) return;
        work_.get();
        for (Stretch& stretch : now_)
            for (Picture& picture : stretch.pictures) take(std::move(picture.packet));
        now_.clear();
    }

    void CodeNow() {
        std::vector<Stretch*> stale;
        for (Stretch& stretch : now_) stale.push_back(&stretch);
        SideBySide(stale, [this](Stretch& stretch) { Guess(stretch); });
        for (;;) {
            stale.clear();
            SorensonRates rates = rates_;
            for (Stretch& stretch : now_)
                if (!Follows(stretch, rates)) stale.push_back(&stretch);
            if (stale.empty()) {
                rates_ = std::move(rates);
                return;
            }
            SideBySide(stale, [this](Stretch& stretch) { Code(stretch); });
        }
    }
    template <typename Work>
    static void SideBySide(const std::vector<Stretch*>& stretches, const Work& work) {
        std::vector<std::future<void>> all;
        for (Stretch* const stretch : stretches) all.push_back(std::async([&work, stretch] { work(*stretch); }));
        for (std::future<void>& one : all) one.get();
    }

    /// A few pictures tell what all will take.
    void Guess(Stretch& stretch) {
        constexpr std::ptrdiff_t most = 5;
        stretch.pictures.resize(stretch.frames.size());
        if (rates_.IsFixed()) return;
        const int quality = rates_.NextQuality();
        CodecCoder coder(OpenAnother());
        double key = 0, others = 0;
        const auto count = std::min(most, std::ssize(stretch.frames));
        for (auto frame = stretch.frames.end() - count; frame != stretch.frames.end(); ++frame)
            CodeOne(coder, **frame, quality, [&](const PacketPtr& packet) {
                (key > 0 ? others : key) += static_cast<double>(packet->size) * quality;
            });
        for (Picture& picture : stretch.pictures) picture.cost = count > 1 ? others / (count - 1) : key;
        for (std::size_t i = 0; i < stretch.pictures.size(); i += codec_->gop_size) stretch.pictures[i].cost = key;
    }
    /// Whether its pictures have nearly the qualities that these rates give them. Goes on to the rates behind it.
    static bool Follows(Stretch& stretch, SorensonRates& rates) {
        constexpr double nearly = 0.1;
        stretch.rates = rates;
        bool isCoded = true;
        double distance = 0;
        for (const Picture& picture : stretch.pictures) {
            const int quality = rates.NextQuality();
            rates.Take(picture.cost / quality, quality);
            isCoded = isCoded && picture.packet;
            if (isCoded) distance += std::pow(std::log(static_cast<double>(picture.quality) / quality), 2);
        }
        if (!isCoded || distance > nearly * nearly * static_cast<double>(stretch.pictures.size())) return false;
        rates = *stretch.rates;
        for (const Picture& picture : stretch.pictures) rates.Take(picture.packet->size, picture.quality);
        return true;
    }
    void Code(Stretch& stretch) {
        SorensonRates rates = *stretch.rates;
        CodecCoder coder(OpenAnother());
        for (std::size_t i = 0; i < stretch.frames.size(); ++i) {
            const int quality = rates.NextQuality();
            CodeOne(coder, *stretch.frames[i], quality, [&](PacketPtr packet) {
                rates.Take(packet->size, quality);
                stretch.pictures[i] = {static_cast<double>(packet->size) * quality, quality, std::move(packet)};
            });
            ++coded_;
        }
    }
    void CodeOne(CodecCoder& coder, const AVFrame& frame, int quality, const TakePacket& take) const {
        if (isGivenUp_) throw MediaFailure{AVERROR_EXIT};
        FramePtr copy(av_frame_clone(&frame));
        if (!copy) throw MediaFailure{AVERROR(ENOMEM)};
        copy->quality = quality;
        coder.Encode(std::move(copy), take);
    }
    CodecPtr OpenAnother() const {
        CodecPtr codec = NewEncoder(codec_->codec->name);
        codec->width = codec_->width;
        codec->height = codec_->height;
        codec->pix_fmt = codec_->pix_fmt;
        codec->time_base = codec_->time_base;
        codec->framerate = codec_->framerate;
        codec->gop_size = codec_->gop_size;
        codec->max_b_frames = codec_->max_b_frames;
        codec->flags = codec_->flags;
        OpenEncoder(*codec);
        return codec;
    }

    const std::size_t atOnce_ = AtOnce(*codec_);
    const std::size_t length_ = LengthOf(*codec_);
    SorensonRates rates_;                 ///< behind all that is finished
    std::vector<Stretch> now_, next_;     ///< being coded, and waiting
    std::atomic<std::size_t> coded_ = 0;  ///< pictures of those now
    std::atomic<bool> isGivenUp_ = false;
    std::future<void> work_;  // ends before the others
};

std::unique_ptr<TrackCoder> NewSorensonCoder(CodecPtr codec, const PictureCompression& compression) {
    SorensonRates rates(*codec, compression);
    if (SorensonStretches::AtOnce(*codec) > 1)
        return std::make_unique<SorensonStretches>(std::move(codec), std::move(rates));
    return std::make_unique<SorensonCoder>(std::move(codec), std::move(rates));
}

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

/// Only the codecs of television code fields apart. The others know whole pictures, whatever the movie says of them.
DWORD SetFields(AVCodecContext& codec, DWORD fieldOrder) {
    if (fieldOrder) codec.flags |= AV_CODEC_FLAG_INTERLACED_DCT | AV_CODEC_FLAG_INTERLACED_ME;
    return fieldOrder;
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

FramePtr SilenceLike(const AVFrame& frame, int samples) {
    FramePtr silence = NewFrame();
    CheckMedia(av_frame_copy_props(silence.get(), &frame));
    silence->format = frame.format;
    silence->sample_rate = frame.sample_rate;
    silence->nb_samples = samples;
    CheckMedia(av_channel_layout_copy(&silence->ch_layout, &frame.ch_layout));
    CheckMedia(av_frame_get_buffer(silence.get(), 0));
    av_samples_set_silence(silence->extended_data, 0, samples, frame.ch_layout.nb_channels,
                           static_cast<AVSampleFormat>(frame.format));
    return silence;
}

/// Fills the last packet of a codec that only knows whole ones.
class WholePacketCoder final : public CodecCoder {
public:
    using CodecCoder::CodecCoder;

    void Encode(FramePtr frame, const TakePacket& take) override {
        const int wanted = codec_->frame_size;
        if (!frame || frame->nb_samples >= wanted) return CodecCoder::Encode(std::move(frame), take);
        FramePtr whole = SilenceLike(*frame, wanted);
        av_samples_copy(whole->extended_data, frame->extended_data, 0, 0, frame->nb_samples,
                        frame->ch_layout.nb_channels, static_cast<AVSampleFormat>(frame->format));
        CodecCoder::Encode(std::move(whole), take);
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

const char* SoundEncoderName(const SoundCompression& compression, bool isStreamed) {
    switch (compression.code) {
        case MovieCode("sowt"):
            return compression.bits == 8 ? "pcm_s8" : isStreamed ? "pcm_s16be" : "pcm_s16le";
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
        return {std::make_unique<RpzaCoder>(compression.width, compression.height, compression.pixelAspect, rate,
                                            keyFrameRate, tolerance),
                {compression.width, compression.height, AV_PIX_FMT_RGB24, {}, 0, compression.sourceAspect},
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
    DWORD fieldOrder = 0;
    switch (compression.code) {
        case MovieCode("raw "):
            // Rows have an even number of bytes, which not every reader knows.
            if (compression.hasAlpha || compression.width % 2 != 0) codec->pix_fmt = AV_PIX_FMT_ARGB;
            break;
        case MovieCode("rle "):
            if (compression.hasAlpha) codec->pix_fmt = AV_PIX_FMT_ARGB;
            break;
        case MovieCode("jpeg"):
            codec->color_range = AVCOL_RANGE_JPEG;
            codec->colorspace = AVCOL_SPC_SMPTE170M;
            // Streaming knows these tables alone.
            CheckMedia(av_opt_set(codec->priv_data, "huffman", "default", 0));
            SetRate(*codec, compression);
            break;
        case MovieCode("SVQ1"):
            codec->flags |= AV_CODEC_FLAG_QSCALE;
            break;
        case MovieCode("mp4v"):
            fieldOrder = SetFields(*codec, compression.fieldOrder);
            SetColours(*codec);
            SetRate(*codec, compression);
            break;
        case MovieCode("avc1"):
            // Odd sizes are refused; the feed repeats the last column.
            codec->width += codec->width % 2;
            codec->height += codec->height % 2;
            // The colours of each field need even lines, too.
            if (codec->height % 4 == 0) fieldOrder = SetFields(*codec, compression.fieldOrder);
            // Without this readers take the upper field for the first one.
            if (fieldOrder == 2) CheckMedia(av_opt_set(codec->priv_data, "x264-params", "bff=1:pic-struct=1", 0));
            SetColours(*codec);
            if (compression.dataRate)
                SetRate(*codec, compression);
            else
                CheckMedia(av_opt_set_double(codec->priv_data, "crf",
                                             40 - 24.0 * std::min(compression.quality, HighestQuality) / HighestQuality,
                                             0));
            break;
        default:
            break;
    }
    OpenEncoder(*codec);
    const PictureForm form = FormFor(*codec, fieldOrder, compression.sourceAspect);
    std::unique_ptr<TrackCoder> coder;
    if (compression.code == MovieCode("SVQ1"))
        coder = NewSorensonCoder(std::move(codec), compression);
    else
        coder = std::make_unique<PlainCoder>(std::move(codec), compression.hasAlpha);
    return {std::move(coder), form, av_inv_q(rate)};
}

SoundEncoder OpenSoundEncoder(const WAVEFORMATEX& source, const SoundCompression& compression, bool isStreamed) {
    CodecPtr codec = NewEncoder(SoundEncoderName(compression, isStreamed));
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
    SoundFeed feed(source, *codec);
    std::unique_ptr<TrackCoder> coder;
    if (compression.code == MovieCode("ima4"))
        coder = std::make_unique<WholePacketCoder>(std::move(codec));
    else if (compression.code == MovieCode("mp4a"))
        coder = std::make_unique<AacCoder>(std::move(codec));
    else
        coder = std::make_unique<CodecCoder>(std::move(codec));
    return {std::move(coder), std::move(feed)};
}
