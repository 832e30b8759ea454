#include "platform/media/ffmpeg/track_reader.h"

#include <algorithm>
#include <iterator>
#include <string_view>
#include <utility>

#include "platform/media/ffmpeg/releases.h"
#include "platform/media/ffmpeg/speech_frames.h"

namespace {

/// Damaged containers have no last packet.
constexpr int MostFailures = 1000;

/// Films that were cut keep the pictures that later ones need, with times from before their beginning: that of the
/// first one leads there, and the film's beginning to a later key frame. Where the middle was cut out, only a time
/// before all of them does.
std::int64_t BeforeCuts(AVStream& stream) {
    const int entries = avformat_index_get_entries_count(&stream);
    if (entries == 0) return INT64_MAX;
    const std::int64_t first = avformat_index_get_entry(&stream, 0)->timestamp;
    std::int64_t least = first;
    for (int i = 1; i < entries; ++i) least = std::min(least, avformat_index_get_entry(&stream, i)->timestamp);
    return least < first ? least - 1 : first;
}

}  // namespace

std::size_t TrackCodings::At(std::int64_t place) const {
    const auto next = std::ranges::upper_bound(places, static_cast<std::uint64_t>(place), {},
                                               [](const auto& part) { return part.first; });
    return next == places.begin() ? 0 : std::prev(next)->second;
}

TrackReader::TrackReader(LPCSTR path, const TrackFacts& facts)
    : container_(path, facts.readers, facts.patches),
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
        FilePatches patches = facts.patches;
        std::ranges::copy(codings_->views[i], std::back_inserter(patches));
        const MediaContainer container(path, facts.readers, patches);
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
    // Many decoders of sound keep something when they are flushed, and nothing in front of the beginning covers that.
    // A new one of MetaSound leaves out two packets, which can be seconds.
    if (!isFilm && coding_ == 0 && time <= Start() && codec_->codec_id != AV_CODEC_ID_METASOUND)
        codec_ = OpenDecoder(Stream());
    else
        avcodec_flush_buffers(codec_.get());
    converter_.reset();
    ahead_.reset();
    held_.reset();
    others_.reset();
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
        hasFailed_ |= result < 0 && result != AVERROR(EAGAIN) && result != AVERROR_EOF;
        if (result < 0) continue;
        hasGiven_ = true;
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
    PacketPtr packet = held_ ? std::move(held_) : others_ ? std::move(others_) : NextPacket();
    if (packet && codings_ && codings_->At(packet->pos) != coding_) {
        held_ = std::move(packet);
        avcodec_send_packet(codec_.get(), nullptr);
        return;
    }
    if (packet && mend_) mend_(*packet, *Stream().codecpar);
    // Of a short sound, the decoder gives the only frame behind the last packet.
    if (packet) packetTime_ = packet->pts;
    if (packet && std::exchange(isEntering_, false)) {
        entry_ = packet->pts;
        const bool hasPalette = av_packet_get_side_data(packet.get(), AV_PKT_DATA_PALETTE, nullptr);
        if (!palette_.empty() && !hasPalette)
            std::ranges::copy(palette_,
                              CheckMedia(av_packet_new_side_data(packet.get(), AV_PKT_DATA_PALETTE, palette_.size())));
    }
    // Its time tells what comes before the film. The decoder would leave out twice as much of HE-AAC.
    if (packet) av_packet_shrink_side_data(packet.get(), AV_PKT_DATA_SKIP_SAMPLES, 0);
    if (packet) others_ = TakeOtherFrames(*packet, Stream());
    // What can't be decoded is missing.
    const int result = avcodec_send_packet(codec_.get(), packet.get());
    if (result == AVERROR(ENOMEM)) throw MediaFailure{result};
    hasFailed_ |= packet && result < 0;
}

/// NULL at the end.
PacketPtr TrackReader::ReadPacket() {
    PacketPtr packet = NewPacket();
    for (int failures = 0; failures < MostFailures;) {
        const int result = av_read_frame(container_.get(), packet.get());
        if (result == AVERROR_EOF) return nullptr;
        const bool isShort = result == AVERROR(ENOMEM) && !container_.HasDamagedSizes();
        if (result == AVERROR(EIO) || isShort) throw MediaFailure{result};
        if (result < 0) {
            ++failures;
            continue;
        }
        if (packet->stream_index == stream_) {
            // Decoders would make noise of it.
            if (av_packet_get_side_data(packet.get(), AV_PKT_DATA_ENCRYPTION_INFO, nullptr))
                throw MediaFailure{AVERROR(ENOKEY)};
            return packet;
        }
        av_packet_unref(packet.get());
    }
    return nullptr;
}

/// NULL at the end. Damaged times are left out: until then, nothing else would be seen or heard.
PacketPtr TrackReader::NextPacket() {
    PacketPtr packet = ahead_ ? std::move(ahead_) : ReadPacket();
    if (!packet) return End();
    const std::int64_t longest = av_rescale_q(LongestLeap, {1, 1}, Stream().time_base);
    if (reached_ == AV_NOPTS_VALUE || packet->dts > av_sat_add64(reached_, longest)) {
        ahead_ = ReadPacket();
        if (ahead_ && ahead_->dts != AV_NOPTS_VALUE && packet->dts > av_sat_add64(ahead_->dts, longest))
            packet->pts = packet->dts = AV_NOPTS_VALUE;
    }
    if (packet->dts != AV_NOPTS_VALUE) reached_ = packet->dts;
    return packet;
}

PacketPtr TrackReader::End() {
    AVStream* const stream = container_->streams[stream_];
    const int entries = avformat_index_get_entries_count(stream);
    const AVIndexEntry* const last = entries > 0 ? avformat_index_get_entry(stream, entries - 1) : nullptr;
    hasEndedEarly_ = !container_.IsUnfinished() && last && (reached_ == AV_NOPTS_VALUE || reached_ < last->timestamp);
    return nullptr;
}
