#include "platform/media/ffmpeg/steady_pictures.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "platform/media/ffmpeg/picture_scaler.h"
#include "platform/media/ffmpeg/releases.h"

namespace {

// In seconds. Up to the first, going on is quicker than going back to a key frame; up to the second, a key frame in
// between must be known.
constexpr int NearPictures = 2;
constexpr int FarPictures = 30;

/// Codecs that build pictures on later ones are made for films: each picture says what it is.
bool DescribesPictures(AVCodecID codec) {
    const AVCodecDescriptor* const facts = avcodec_descriptor_get(codec);
    return !facts || facts->props & AV_CODEC_PROP_REORDER;
}

/// Whether a decoder that began with it lacked those before. That of H.264 gives only what is whole.
bool IsIncomplete(const AVFrame& frame, AVCodecID codec) {
    const AVPictureType type = frame.pict_type;
    const bool showsChanges = type == AV_PICTURE_TYPE_P || type == AV_PICTURE_TYPE_B || type == AV_PICTURE_TYPE_S;
    // With FFmpeg 7, the grey one that a decoder shows for what it lacks has no type.
    const bool isStandIn = type == AV_PICTURE_TYPE_NONE && DescribesPictures(codec);
    return (showsChanges || isStandIn) && codec != AV_CODEC_ID_H264;
}

/// Codecs for still pictures and computers take fields as lines of one picture, and only the container tells of them.
void TellFields(AVFrame& frame, const AVCodecParameters& codec) {
    const int first = FirstFieldOf(codec);
    if (first != 0 && !HasFields(frame) && !DescribesPictures(codec.codec_id)) SetFields(frame, true, first == 1);
}

bool IsLonger(std::int64_t time, AVRational unit, int seconds) {
    return av_compare_ts(time, unit, seconds, {1, 1}) > 0;
}

}  // namespace

SteadyPictures::SteadyPictures(LPCSTR path, const TrackFacts& facts, AVRational rate)
    : track_(path, facts), rate_(rate), turns_(facts.turns) {
    const AVCodecParameters& stream = *track_.Stream().codecpar;
    if (stream.width <= 0 || stream.height <= 0) throw MediaFailure{AVERROR_INVALIDDATA};
    if (stream.codec_id == AV_CODEC_ID_DVVIDEO && stream.codec_tag == 0)
        tape_.emplace(PictureShape{stream.width, stream.height, av_q2d(track_.Stream().sample_aspect_ratio)});
    const double length = 1 / (av_q2d(rate) * av_q2d(track_.Stream().time_base));
    shift_ = std::llround(std::remainder(static_cast<double>(track_.Start()) + facts.delay, length));
}

SteadyPictures::Picture SteadyPictures::Next() {
    FramePtr frame = track_.Next();
    const std::int64_t time = frame ? frame->pts : 0;
    if (frame) TellFields(*frame, *track_.Stream().codecpar);
    if (frame && tape_) frame = tape_->Fit(std::move(frame));
    return {std::move(frame), time, {}};
}

ComPtr<DecodedPicture> SteadyPictures::Show(Picture& picture) const {
    if (picture.frame) {
        const AVCodecParameters& stream = *track_.Stream().codecpar;
        const bool isOnSide = turns_ % 2 != 0;
        picture.shown = ComPtr<DecodedPicture>::Adopt(new DecodedPicture(Turned(std::move(picture.frame), turns_),
                                                                         isOnSide ? stream.height : stream.width,
                                                                         isOnSide ? stream.width : stream.height));
    }
    return picture.shown;
}

/// To a picture that begins before the limit, or else to the first one.
void SteadyPictures::SeekTo(std::int64_t limit) {
    const std::int64_t second = av_rescale_q(1, {1, 1}, track_.Stream().time_base);
    now_ = {};
    number_ = -1;
    isOpen_ = true;
    // An index can name a key frame behind the wanted time, and that of some phones every picture.
    for (std::int64_t back = 0;; back = std::max(back * 4, second)) {
        const std::int64_t from = limit - 1 - back;
        const bool isFirst = from < track_.Start();
        track_.SeekTo(from);
        next_ = Next();
        while (!isFirst && next_.frame && next_.time < limit && IsIncomplete(*next_.frame, track_.Codec().codec_id))
            next_ = Next();
        if ((next_.frame && next_.time < limit) || isFirst) return;
    }
}

ComPtr<DecodedPicture> SteadyPictures::Read(std::int64_t number) {
    const AVRational unit = track_.Stream().time_base;
    // The end of what may have begun, in half frames.
    const std::int64_t limit = av_rescale_q_rnd(2 * number + 1, {rate_.den, rate_.num * 2}, unit, AV_ROUND_UP) + shift_;
    const std::int64_t distance = next_.IsThere() ? limit - next_.time : 0;
    const bool isFar = IsLonger(distance, unit, FarPictures) ||
                       (IsLonger(distance, unit, NearPictures) && track_.MayHaveKey(next_.time, limit - 1));
    if (!isOpen_ || (now_.IsThere() && now_.time >= limit) || isFar) SeekTo(limit);
    const std::int64_t latest = limit - av_rescale_q(5, {rate_.den, rate_.num * 4}, unit);
    const std::int64_t before = std::exchange(number_, number);
    while (number != before && next_.IsThere() && next_.time < limit) {
        now_ = std::move(next_);
        next_ = Next();
        // FFmpeg can tell the length of a field, or only a guess.
        if (now_.frame && next_.frame) SetDuration(*now_.frame, next_.time - now_.time);
        if (number == before + 1 && now_.time >= latest) break;
    }
    return Show(now_.IsThere() ? now_ : next_);
}

bool SteadyPictures::IsLost(std::int64_t number) const {
    if (next_.IsThere() || !track_.HasEndedEarly()) return false;
    return av_compare_ts(number - 1, av_inv_q(rate_), now_.time, track_.Stream().time_base) > 0;
}
