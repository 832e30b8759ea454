#include "platform/media/ffmpeg/track_reader.h"

#include <algorithm>
#include <cmath>
#include <string_view>
#include <utility>

#include "platform/media/ffmpeg/picture_scaler.h"
#include "platform/media/ffmpeg/releases.h"

namespace {

/// Damaged containers have no last packet.
constexpr int MostFailures = 1000;

// In seconds. Up to the first, going on is quicker than going back to a key frame; up to the second, a key frame in
// between must be known.
constexpr int NearPictures = 2;
constexpr int FarPictures = 30;

constexpr int LongestPacket = 10;  ///< of sound, in seconds

bool IsLonger(std::int64_t time, AVRational unit, int seconds) {
    return av_compare_ts(time, unit, seconds, {1, 1}) > 0;
}

/// A film whose middle was cut out keeps the pictures that later ones need, with times from even before its beginning.
/// Then only a time before all of them leads to the first picture.
std::int64_t BeforeCuts(AVStream& stream) {
    const int entries = avformat_index_get_entries_count(&stream);
    if (entries == 0) return INT64_MAX;
    const std::int64_t first = avformat_index_get_entry(&stream, 0)->timestamp;
    std::int64_t least = first;
    for (int i = 1; i < entries; ++i) least = std::min(least, avformat_index_get_entry(&stream, i)->timestamp);
    return least < first ? least - 1 : INT64_MAX;
}

}  // namespace

std::size_t TrackCodings::At(std::int64_t place) const {
    const auto next = std::ranges::upper_bound(places, static_cast<std::uint64_t>(place), {},
                                               [](const auto& part) { return part.first; });
    return next == places.begin() ? 0 : std::prev(next)->second;
}

TrackReader::TrackReader(LPCSTR path, const TrackFacts& facts)
    : container_(path, facts.readers, facts.codings ? facts.codings->views.front() : FilePatches()),
      stream_(facts.stream),
      mend_(facts.mend),
      codings_(facts.codings) {
    if (stream_ < 0 || stream_ >= static_cast<int>(container_->nb_streams)) throw MediaFailure{AVERROR(EINVAL)};
    for (int i = 0; i < static_cast<int>(container_->nb_streams); ++i)
        container_->streams[i]->discard = i == stream_ ? AVDISCARD_DEFAULT : AVDISCARD_ALL;
    begin_ = av_rescale_q(facts.begin, AV_TIME_BASE_Q, Stream().time_base);
    rate_ = Stream().codecpar->sample_rate;
    codec_ = OpenDecoder(Stream());
    if (codings_) codecs_.resize(codings_->views.size());
    for (std::size_t i = 1; i < codecs_.size(); ++i) {
        if (codings_->views[i].empty()) continue;
        const MediaContainer container(path, facts.readers, codings_->views[i]);
        codecs_[i] = OpenDecoder(*container->streams[stream_]);
    }
    FindPalette();
}

/// It comes with the first packet alone, and decoders need it wherever they begin.
void TrackReader::FindPalette() {
    const AVCodecParameters& codec = *Stream().codecpar;
    const int bits = codec.bits_per_coded_sample;
    if (codec.codec_type != AVMEDIA_TYPE_VIDEO || bits < 1 || bits > 8) return;
    const PacketPtr packet = NextPacket();
    std::size_t size = 0;
    if (!packet) return;
    if (const BYTE* const data = av_packet_get_side_data(packet.get(), AV_PKT_DATA_PALETTE, &size))
        palette_.assign(data, data + size);
}

std::int64_t TrackReader::Start() const {
    const std::int64_t start = Stream().start_time;
    return start == AV_NOPTS_VALUE ? 0 : start - begin_;
}

bool TrackReader::MayHaveKey(std::int64_t after, std::int64_t until) const {
    const AVIndexEntry* const key =
        avformat_index_get_entry_from_timestamp(container_->streams[stream_], begin_ + until, AVSEEK_FLAG_BACKWARD);
    return !key || key->timestamp > begin_ + after;
}

void TrackReader::SeekTo(std::int64_t time) {
    const std::int64_t first = begin_ + Start();
    // Some readers refuse what lies before the first picture, and others lose their way there.
    const bool isFilm = codec_->codec_type == AVMEDIA_TYPE_VIDEO;
    std::int64_t wanted = std::max(begin_ + time, isFilm ? std::min<std::int64_t>(first, 0) : INT64_MIN);
    if (time < Start()) wanted = std::min(wanted, BeforeCuts(*container_->streams[stream_]));
    if (avformat_seek_file(container_.get(), stream_, INT64_MIN, wanted, wanted, 0) < 0)
        CheckMedia(avformat_seek_file(container_.get(), stream_, INT64_MIN, first, INT64_MAX, 0));
    avcodec_flush_buffers(codec_.get());
    converter_.reset();
    held_.reset();
    isEntering_ = true;
    hasEndedEarly_ = false;
    reached_ = AV_NOPTS_VALUE;
    end_ = std::max(time, Start());
}

FramePtr TrackReader::Next() {
    FramePtr frame = NewFrame();
    for (;;) {
        const int result = avcodec_receive_frame(codec_.get(), frame.get());
        if (result == AVERROR_EOF && !held_) return nullptr;
        if (result == AVERROR_EOF) ChangeCoding();
        if (result == AVERROR(ENOMEM)) throw MediaFailure{result};
        if (result == AVERROR(EAGAIN)) FeedDecoder();
        if (result < 0) continue;
        // Pictures that show before the entry need others from before it. Only the decoder of H.264 gives them anyway.
        const bool isWhole = entry_ == AV_NOPTS_VALUE || frame->pts == AV_NOPTS_VALUE || frame->pts >= entry_;
        if (!isWhole && codec_->codec_id == AV_CODEC_ID_H264) continue;
        // Only the first frame of a packet has a time, and some decoders of sound lose that.
        const bool isSound = frame->nb_samples > 0;
        std::int64_t& time = frame->best_effort_timestamp;
        if (isSound && time == AV_NOPTS_VALUE) time = packetTime_;
        packetTime_ = AV_NOPTS_VALUE;
        frame->pts = time == AV_NOPTS_VALUE ? end_ : time - begin_;
        end_ = frame->pts + (isSound ? av_rescale_q(frame->nb_samples, {1, frame->sample_rate}, Stream().time_base)
                                     : DurationOf(*frame));
        return isSound ? AtFirstRate(std::move(frame)) : std::move(frame);
    }
}

/// Cameras record at 32 or 48 kHz, and a tape can have both: only the container notices where that changes. Where clips
/// of several cameras were joined, only the decoder does.
FramePtr TrackReader::AtFirstRate(FramePtr frame) {
    if (std::string_view(container_->iformat->name) == "dv") frame->sample_rate = TapeRateOf(Stream(), *frame);
    if (frame->sample_rate == rate_ || frame->sample_rate <= 0) {
        converter_.reset();
        return frame;
    }
    FramePtr converted = NewFrame();
    CheckMedia(av_frame_copy_props(converted.get(), frame.get()));
    CheckMedia(av_channel_layout_copy(&converted->ch_layout, &frame->ch_layout));
    converted->format = frame->format;
    converted->sample_rate = rate_;
    // A converter takes only what it began with.
    if (converter_ && swr_convert_frame(converter_.get(), converted.get(), frame.get()) >= 0) return converted;
    converter_.reset(CheckMedia(swr_alloc()));
    CheckMedia(swr_convert_frame(converter_.get(), converted.get(), frame.get()));
    return converted;
}

void TrackReader::ChangeCoding() {
    avcodec_flush_buffers(codec_.get());
    codecs_[coding_] = std::move(codec_);
    coding_ = codings_->At(held_->pos);
    codec_ = std::move(codecs_[coding_]);
}

void TrackReader::FeedDecoder() {
    PacketPtr packet = held_ ? std::move(held_) : NextPacket();
    if (packet && codings_ && codings_->At(packet->pos) != coding_) {
        held_ = std::move(packet);
        avcodec_send_packet(codec_.get(), nullptr);
        return;
    }
    if (packet && mend_) mend_(*packet, *Stream().codecpar);
    packetTime_ = packet ? packet->pts : AV_NOPTS_VALUE;
    if (packet && std::exchange(isEntering_, false)) {
        entry_ = packet->pts;
        const bool hasPalette = av_packet_get_side_data(packet.get(), AV_PKT_DATA_PALETTE, nullptr);
        if (!palette_.empty() && !hasPalette)
            std::ranges::copy(palette_,
                              CheckMedia(av_packet_new_side_data(packet.get(), AV_PKT_DATA_PALETTE, palette_.size())));
    }
    // What can't be decoded is missing.
    if (avcodec_send_packet(codec_.get(), packet.get()) == AVERROR(ENOMEM)) throw MediaFailure{AVERROR(ENOMEM)};
}

/// NULL at the end.
PacketPtr TrackReader::NextPacket() {
    PacketPtr packet = NewPacket();
    for (int failures = 0; failures < MostFailures;) {
        const int result = av_read_frame(container_.get(), packet.get());
        if (result == AVERROR_EOF) return End();
        if (result == AVERROR(EIO) || result == AVERROR(ENOMEM)) throw MediaFailure{result};
        if (result < 0) {
            ++failures;
            continue;
        }
        if (packet->stream_index == stream_) {
            reached_ = packet->dts;
            return packet;
        }
        av_packet_unref(packet.get());
    }
    return End();
}

PacketPtr TrackReader::End() {
    AVStream* const stream = container_->streams[stream_];
    const int entries = avformat_index_get_entries_count(stream);
    const AVIndexEntry* const last = entries > 0 ? avformat_index_get_entry(stream, entries - 1) : nullptr;
    hasEndedEarly_ = last && (reached_ == AV_NOPTS_VALUE || reached_ < last->timestamp);
    return nullptr;
}

SteadyPictures::SteadyPictures(LPCSTR path, const TrackFacts& facts, AVRational rate)
    : track_(path, facts), rate_(rate), turns_(facts.turns) {
    const AVCodecParameters& stream = *track_.Stream().codecpar;
    if (stream.width <= 0 || stream.height <= 0) throw MediaFailure{AVERROR_INVALIDDATA};
    if (stream.codec_id == AV_CODEC_ID_DVVIDEO && stream.codec_tag == 0)
        tape_.emplace(PictureShape{stream.width, stream.height, av_q2d(track_.Stream().sample_aspect_ratio)});
    const double length = 1 / (av_q2d(rate) * av_q2d(track_.Stream().time_base));
    shift_ = std::llround(std::remainder(static_cast<double>(track_.Start()), length));
}

SteadyPictures::Picture SteadyPictures::Next() {
    FramePtr frame = track_.Next();
    const std::int64_t time = frame ? frame->pts : 0;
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
    // An index can name a key frame behind the wanted time.
    for (std::int64_t back = 0;; back = std::max(back * 4, second)) {
        const std::int64_t from = limit - 1 - back;
        track_.SeekTo(from);
        next_ = Next();
        if ((next_.frame && next_.time < limit) || from < track_.Start()) return;
    }
}

ComPtr<DecodedPicture> SteadyPictures::Read(std::int64_t number) {
    const AVRational unit = track_.Stream().time_base;
    // The end of what may have begun, in half frames.
    const std::int64_t limit = av_rescale_q_rnd(2 * number + 1, {rate_.den, rate_.num * 2}, unit, AV_ROUND_UP) + shift_;
    const auto exists = [](const Picture& picture) { return picture.frame || picture.shown; };
    const std::int64_t distance = exists(next_) ? limit - next_.time : 0;
    const bool isFar = IsLonger(distance, unit, FarPictures) ||
                       (IsLonger(distance, unit, NearPictures) && track_.MayHaveKey(next_.time, limit - 1));
    if (!isOpen_ || (exists(now_) && now_.time >= limit) || isFar) SeekTo(limit);
    const std::int64_t latest = limit - av_rescale_q(5, {rate_.den, rate_.num * 4}, unit);
    const std::int64_t before = std::exchange(number_, number);
    while (number != before && exists(next_) && next_.time < limit) {
        now_ = std::move(next_);
        next_ = Next();
        if (number == before + 1 && now_.time >= latest) break;
    }
    return Show(exists(now_) ? now_ : next_);
}

bool SteadyPictures::IsLost(std::int64_t number) const {
    if (next_.frame || next_.shown || !track_.HasEndedEarly()) return false;
    return av_compare_ts(number - 1, av_inv_q(rate_), now_.time, track_.Stream().time_base) > 0;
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
    // Times wander a little, and samples don't. But what was lost mustn't draw the rest forward.
    const std::int64_t start = PositionOf(now_->pts), tolerance = track_.SampleRate() / 20;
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
