#include "platform/media/quicktime/sorenson.h"

extern "C" {
#include <libavutil/cpu.h>
}

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <future>
#include <optional>
#include <utility>
#include <vector>

namespace {

using namespace std::chrono_literals;

/// The encoder knows no rates, only the quality of each picture. What a picture took then tells what the next one will:
/// its bytes times its quality stay nearly the same.
class SorensonRates {
public:
    SorensonRates(const AVCodecContext& codec, const PictureCompression& compression)
        : wanted_(std::make_shared<PictureCompression>(compression)),
          fixed_(codec.global_quality),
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

    SorensonStretches(CodecPtr codec, SorensonRates rates, std::size_t atOnce)
        : CodecCoder(std::move(codec)), atOnce_(atOnce), rates_(std::move(rates)) {}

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
        // The next ones are read in step with the coding: when few are coded again, there are processors left for it.
        const std::size_t waiting = next_.empty() ? 0 : (next_.size() - 1) * length_ + next_.back().frames.size();
        const auto most = static_cast<double>((atOnce_ + 1) * length_);
        while (end_ + static_cast<double>(waiting) - reached_ > most && work_.valid() &&
               work_.wait_for(5ms) == std::future_status::timeout) {
        }
    }
    void GiveUp() override { isGivenUp_ = true; }
    double Reached() const override { return reached_ / av_q2d(codec_->framerate); }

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
        for (const Stretch& stretch : now_) end_ += static_cast<double>(stretch.frames.size());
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
                reached_ = end_;
                return;
            }
            SideBySide(stale, [this](Stretch& stretch) { Code(stretch); });
        }
    }
    template <typename Work>
    void SideBySide(const std::vector<Stretch*>& stretches, const Work& work) {
        double pictures = 0;
        for (const Stretch* const stretch : stretches) pictures += static_cast<double>(stretch->frames.size());
        // Mostly, some are coded again, and the rest is theirs.
        step_ = (end_ - reached_) * (rates_.IsFixed() ? 1 : 0.75) / pictures;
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
        }
    }
    void CodeOne(CodecCoder& coder, const AVFrame& frame, int quality, const TakePacket& take) {
        if (isGivenUp_) throw MediaFailure{AVERROR_EXIT};
        FramePtr copy(av_frame_clone(&frame));
        if (!copy) throw MediaFailure{AVERROR(ENOMEM)};
        copy->quality = quality;
        coder.Encode(std::move(copy), take);
        reached_ += step_;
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

    const std::size_t atOnce_;                      ///< stretches
    const std::size_t length_ = LengthOf(*codec_);  ///< pictures of each
    SorensonRates rates_;                           ///< behind all that is finished
    std::vector<Stretch> now_, next_;               ///< being coded, and waiting
    double end_ = 0;                                ///< of those now, in pictures of the film
    std::atomic<double> reached_ = 0;               ///< about so many of them are coded
    double step_ = 0;                               ///< by which each picture brings it on
    std::atomic<bool> isGivenUp_ = false;
    std::future<void> work_;  // ends before the others
};

}  // namespace

std::unique_ptr<TrackCoder> NewSorensonCoder(CodecPtr codec, const PictureCompression& compression) {
    SorensonRates rates(*codec, compression);
    const std::size_t atOnce = SorensonStretches::AtOnce(*codec);
    // Where each picture has a size of its own, its quality hangs on all before: most would be coded several times.
    if (atOnce > 1 && compression.sizes.empty())
        return std::make_unique<SorensonStretches>(std::move(codec), std::move(rates), atOnce);
    return std::make_unique<SorensonCoder>(std::move(codec), std::move(rates));
}
