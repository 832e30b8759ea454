#include "platform/media/ffmpeg/steady_sound.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {
constexpr int LongestPacket = 10;  ///< of sound, in seconds
}

SteadySound::SteadySound(LPCSTR path, const TrackFacts& facts, int runUp, int frame)
    : track_(path, facts), runUp_(runUp), frame_(frame) {
    if (track_.SampleRate() <= 0 || frame <= 0) throw MediaFailure{AVERROR_INVALIDDATA};
    first_ = av_rescale_q(track_.Start(), track_.Stream().time_base, {1, track_.SampleRate()});
}

/// Whole coded frames from the first sample on.
std::int64_t SteadySound::PositionOf(std::int64_t time) const {
    const std::int64_t samples = av_rescale_q(time, track_.Stream().time_base, {1, track_.SampleRate()}) - first_;
    return first_ + av_rescale(samples, 1, frame_) * frame_;
}

/// Whether it is certain what sounds then. Decoders that begin in the middle leave out what began before, but not in
/// the time of their first frame: the next one that has a time tells where that stands.
bool SteadySound::Enter(std::int64_t time) {
    track_.SeekTo(time);
    ahead_.clear();
    now_ = track_.Next();
    if (!now_) return false;
    std::int64_t samples = now_->nb_samples;
    start_ = PositionOf(now_->pts);
    end_ = start_ + samples;
    const std::int64_t most = std::int64_t{LongestPacket} * track_.SampleRate();
    while (FramePtr frame = samples < most ? track_.Next() : nullptr) {
        ahead_.push_back(std::move(frame));
        if (ahead_.back()->best_effort_timestamp != AV_NOPTS_VALUE) {
            start_ = PositionOf(ahead_.back()->pts) - samples;
            end_ = start_ + now_->nb_samples;
            return true;
        }
        samples += ahead_.back()->nb_samples;
    }
    return samples >= most;
}

void SteadySound::SeekTo(std::int64_t position) {
    const AVRational unit = track_.Stream().time_base, sample{1, track_.SampleRate()};
    const std::int64_t length = std::max(track_.Codec().frame_size, 2048), needed = runUp_ * length;
    // Where the index of a container is coarse or wrong, the first try can land behind the wanted place. Coders begin
    // before their track does.
    for (std::int64_t back = needed + length;; back *= 4) {
        const std::int64_t from = position - back;
        const bool isCertain = Enter(av_rescale_q(from, sample, unit));
        if ((isCertain && start_ + needed <= position) || from < first_ - needed) break;
    }
    from_ = std::min(start_, position);
}

void SteadySound::Step() {
    if (ahead_.empty()) {
        now_ = track_.Next();
    } else {
        now_ = std::move(ahead_.front());
        ahead_.pop_front();
    }
    from_ = end_;
    if (!now_) return;
    // Times wander a little, by a frame where that began in the packet before, and samples don't. But what was lost
    // mustn't draw the rest forward. Most frames have no time of their own.
    const std::int64_t start = now_->best_effort_timestamp == AV_NOPTS_VALUE ? end_ : PositionOf(now_->pts);
    const std::int64_t tolerance = std::max(track_.SampleRate() / 20, now_->nb_samples * 5 / 4);
    start_ = std::abs(start - end_) > tolerance ? start : end_;
    end_ = start_ + now_->nb_samples;
}

const AVFrame* SteadySound::At(std::int64_t position, int* offset) {
    const bool isBehindEnd = !now_ && end_ >= 0 && position >= end_;
    if (isBehindEnd) return nullptr;
    if (!now_ || position < from_ || position > end_ + track_.SampleRate()) SeekTo(position);
    while (now_ && end_ <= position) Step();
    *offset = static_cast<int>(position - start_);
    return now_.get();
}
