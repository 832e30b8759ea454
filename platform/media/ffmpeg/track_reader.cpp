#include "platform/media/ffmpeg/track_reader.h"

#include "platform/media/ffmpeg/picture_scaler.h"

TrackReader::TrackReader(LPCSTR path, const TrackFacts& facts)
    : container_(path, facts.readers), stream_(facts.stream) {
    if (stream_ < 0 || stream_ >= static_cast<int>(container_->nb_streams)) throw MediaFailure{AVERROR(EINVAL)};
    for (int i = 0; i < static_cast<int>(container_->nb_streams); ++i)
        container_->streams[i]->discard = i == stream_ ? AVDISCARD_DEFAULT : AVDISCARD_ALL;
    begin_ = av_rescale_q(facts.begin, AV_TIME_BASE_Q, Stream().time_base);
    AVCodecParameters& codec = *Stream().codecpar;
    if (codec.color_space == AVCOL_SPC_UNSPECIFIED) codec.color_space = facts.colours;
    codec_ = OpenDecoder(Stream());
}

void TrackReader::SeekTo(std::int64_t time) {
    CheckMedia(avformat_seek_file(container_.get(), stream_, INT64_MIN, begin_ + time, begin_ + time, 0));
    avcodec_flush_buffers(codec_.get());
}

FramePtr TrackReader::Next() {
    FramePtr frame = NewFrame();
    for (;;) {
        const int result = avcodec_receive_frame(codec_.get(), frame.get());
        if (result == 0) {
            // Only the first frame of a packet has a time.
            const std::int64_t time = frame->best_effort_timestamp;
            frame->pts = time == AV_NOPTS_VALUE ? end_ : time - begin_;
            const bool isSound = frame->nb_samples > 0;
            end_ = frame->pts + (isSound ? av_rescale_q(frame->nb_samples, {1, frame->sample_rate}, Stream().time_base)
                                         : frame->pkt_duration);
            return frame;
        }
        if (result == AVERROR_EOF) return nullptr;
        if (result != AVERROR(EAGAIN)) continue;  // damage
        const PacketPtr packet = NewPacket();
        const int read = av_read_frame(container_.get(), packet.get());
        if (read == AVERROR_EOF) {
            avcodec_send_packet(codec_.get(), nullptr);
            continue;
        }
        CheckMedia(read);
        if (packet->stream_index == stream_) avcodec_send_packet(codec_.get(), packet.get());
    }
}

SteadyPictures::Picture SteadyPictures::Next() {
    FramePtr frame = track_.Next();
    if (!frame) return {};
    const std::int64_t time = frame->pts;
    const AVCodecParameters& stream = *track_.Stream().codecpar;
    const bool isOnSide = turns_ % 2 != 0;
    return {ComPtr<DecodedPicture>::Adopt(new DecodedPicture(Turned(std::move(frame), turns_),
                                                             isOnSide ? stream.height : stream.width,
                                                             isOnSide ? stream.width : stream.height)),
            time};
}

ComPtr<DecodedPicture> SteadyPictures::Read(std::int64_t number) {
    const AVRational unit = track_.Stream().time_base;
    // The end of what may have begun, in half frames.
    const std::int64_t limit = av_rescale_q_rnd(2 * number + 1, {rate_.den, rate_.num * 2}, unit, AV_ROUND_UP);
    const bool isBehind = shown_.picture && shown_.time >= limit;
    const bool isFar = next_.picture && av_compare_ts(limit - next_.time, unit, 2, {1, 1}) > 0;
    if (!isOpen_ || isBehind || isFar) {
        for (std::int64_t back = 0;; back = back ? back * 4 : av_rescale_q(1, {1, 1}, unit)) {
            track_.SeekTo(limit - 1 - back);
            shown_ = {};
            next_ = Next();
            isOpen_ = true;
            // An index can name a key frame behind the wanted time.
            if (!next_.picture || next_.time < limit || limit - 1 - back <= 0) break;
        }
    }
    while (next_.picture && next_.time < limit) {
        shown_ = std::move(next_);
        next_ = Next();
    }
    return shown_.picture ? shown_.picture : next_.picture;
}

std::int64_t SteadySound::PositionOf(const AVFrame& frame) {
    const std::int64_t position = av_rescale_q(frame.pts, track_.Stream().time_base, {1, track_.Codec().sample_rate});
    return (position + frame_ / 2) / frame_ * frame_;
}

/// Where the index of a container is coarse or wrong, the first try may land behind the wanted place.
void SteadySound::SeekTo(std::int64_t position) {
    const AVRational unit = track_.Stream().time_base, sample{1, track_.Codec().sample_rate};
    const std::int64_t length = std::max(track_.Codec().frame_size, 2048);
    for (std::int64_t back = (runUp_ + 1) * length;; back *= 4) {
        const std::int64_t from = position - back;  // coders begin before the film does
        track_.SeekTo(av_rescale_q(from, sample, unit));
        now_ = track_.Next();
        start_ = now_ ? PositionOf(*now_) : 0;
        end_ = now_ ? start_ + now_->nb_samples : 0;
        if (from <= 0 || (now_ && start_ + runUp_ * length <= position)) return;
    }
}

const AVFrame* SteadySound::At(std::int64_t position, int* offset) {
    if (!now_ || position < start_ || position > end_ + track_.Codec().sample_rate) SeekTo(position);
    while (now_ && end_ <= position) {
        now_ = track_.Next();
        start_ = end_;
        if (now_) end_ += now_->nb_samples;
    }
    *offset = static_cast<int>(position - start_);  // below 0: the track hasn't begun
    return now_.get();
}
