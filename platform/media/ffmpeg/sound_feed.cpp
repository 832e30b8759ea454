#include "platform/media/ffmpeg/sound_feed.h"

#include <algorithm>
#include <utility>

namespace {

/// For each channel: where the rate changes, FFmpeg can write a sample more than there is room for.
constexpr int Spare = 1;

const WAVEFORMATEXTENSIBLE* ExtensionOf(const WAVEFORMATEX& format) {
    const bool isWhole = format.cbSize >= sizeof(WAVEFORMATEXTENSIBLE) - sizeof(WAVEFORMATEX);
    return format.wFormatTag == WAVE_FORMAT_EXTENSIBLE && isWhole
               ? reinterpret_cast<const WAVEFORMATEXTENSIBLE*>(&format)
               : nullptr;
}

AVSampleFormat SampleFormatOf(const WAVEFORMATEX& format) {
    const WAVEFORMATEXTENSIBLE* const extension = ExtensionOf(format);
    const DWORD tag = extension ? extension->SubFormat.Data1 : format.wFormatTag;
    const int bits = format.wBitsPerSample;
    if (tag == WAVE_FORMAT_PCM && bits == 8) return AV_SAMPLE_FMT_U8;
    if (tag == WAVE_FORMAT_PCM && bits == 16) return AV_SAMPLE_FMT_S16;
    if (tag == WAVE_FORMAT_PCM && (bits == 24 || bits == 32)) return AV_SAMPLE_FMT_S32;
    if (tag == WAVE_FORMAT_IEEE_FLOAT && bits == 32) return AV_SAMPLE_FMT_FLT;
    if (tag == WAVE_FORMAT_IEEE_FLOAT && bits == 64) return AV_SAMPLE_FMT_DBL;
    throw MediaFailure{AVERROR(EINVAL)};
}

AVChannelLayout ChannelsOf(const WAVEFORMATEX& format) {
    AVChannelLayout channels{};
    const WAVEFORMATEXTENSIBLE* const extension = ExtensionOf(format);
    const bool isNamed = extension && av_channel_layout_from_mask(&channels, extension->dwChannelMask) == 0;
    return isNamed && channels.nb_channels == format.nChannels ? channels : UsualChannels(format.nChannels);
}

}  // namespace

int FrameSizeOf(const AVCodecContext& encoder) {
    constexpr int usual = 1024;  // for encoders that take any
    return encoder.frame_size > 0 ? encoder.frame_size : usual;
}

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

FramePtr FilledUp(FramePtr frame, int samples) {
    const int missing = (samples - frame->nb_samples % samples) % samples;
    if (missing == 0) return frame;
    FramePtr whole = SilenceLike(*frame, frame->nb_samples + missing);
    CheckMedia(av_samples_copy(whole->extended_data, frame->extended_data, 0, 0, frame->nb_samples,
                               frame->ch_layout.nb_channels, static_cast<AVSampleFormat>(frame->format)));
    return whole;
}

FramePtr PartOf(const AVFrame& frame, int first, int count) {
    FramePtr part = NewFrame();
    CheckMedia(av_frame_ref(part.get(), &frame));
    const auto format = static_cast<AVSampleFormat>(frame.format);
    const bool isPlanar = av_sample_fmt_is_planar(format);
    const int planes = isPlanar ? frame.ch_layout.nb_channels : 1;
    const int bytes = av_get_bytes_per_sample(format) * (isPlanar ? 1 : frame.ch_layout.nb_channels);
    for (int i = 0; i < planes; ++i) {
        part->extended_data[i] += std::ptrdiff_t{first} * bytes;
        if (i < AV_NUM_DATA_POINTERS) part->data[i] = part->extended_data[i];
    }
    part->linesize[0] = count * bytes;
    part->nb_samples = count;
    part->pts += first;
    return part;
}

SoundFeed::SoundFeed(const WAVEFORMATEX& format, const AVCodecContext& encoder, int framesAtOnce)
    : blockAlign_(format.nBlockAlign),
      isPacked24_(format.wBitsPerSample == 24),
      size_(FrameSizeOf(encoder) * framesAtOnce),
      sampleFormat_(encoder.sample_fmt),
      rate_(encoder.sample_rate),
      channels_(encoder.ch_layout) {
    const bool isWhole = format.nChannels > 0 && blockAlign_ == format.nChannels * format.wBitsPerSample / 8;
    if (!isWhole || channels_.nb_channels > AV_NUM_DATA_POINTERS) throw MediaFailure{AVERROR(EINVAL)};
    if (channels_.order != AV_CHANNEL_ORDER_NATIVE) av_channel_layout_default(&channels_, channels_.nb_channels);
    AVChannelLayout source = ChannelsOf(format);
    SwrContext* converter = nullptr;
    CheckMedia(swr_alloc_set_opts2(&converter, &channels_, sampleFormat_, rate_, &source, SampleFormatOf(format),
                                   static_cast<int>(format.nSamplesPerSec), 0, nullptr));
    converter_.reset(converter);
    // Several channels in one are no louder than each of them, also for encoders that take more than the loudest
    // sample.
    CheckMedia(av_opt_set_double(converter, "rematrix_maxval", 1, 0));
    if (format.nChannels == 1 && channels_.nb_channels == 2) {
        // As loud on both sides; FFmpeg would take 3 dB off.
        const double both[] = {1, 1};
        CheckMedia(swr_set_matrix(converter, both, 1));
    }
    CheckMedia(swr_init(converter));
    const int bytes =
        CheckMedia(av_samples_get_buffer_size(nullptr, channels_.nb_channels, size_ + Spare, sampleFormat_, 0));
    buffers_.reset(CheckMedia(av_buffer_pool_init(static_cast<std::size_t>(bytes), nullptr)));
}

void SoundFeed::Add(const void* data, DWORD bytes) {
    const int count = static_cast<int>(bytes / blockAlign_);
    const auto* source = static_cast<const BYTE*>(data);
    if (!isPacked24_) return Convert(source, count);
    widened_.resize(bytes / 3);
    for (std::size_t i = 0; i < widened_.size(); ++i)
        widened_[i] = static_cast<std::int32_t>(source[3 * i] << 8 | source[3 * i + 1] << 16 |
                                                static_cast<DWORD>(source[3 * i + 2]) << 24);
    Convert(reinterpret_cast<const BYTE*>(widened_.data()), count);
}

void SoundFeed::End() {
    Convert(nullptr, 0);
    hasEnded_ = true;
}

/// Without data it gives what the rate converter still holds.
void SoundFeed::Convert(const BYTE* data, int samples) {
    for (;;) {
        if (!next_) next_ = NewSamples();
        const FramePtr rest = PartOf(*next_, filled_, size_ - filled_);
        filled_ += CheckMedia(
            swr_convert(converter_.get(), rest->extended_data, rest->nb_samples, data ? &data : nullptr, samples));
        if (filled_ < size_) return;
        ready_.push_back(std::move(next_));
        filled_ = samples = 0;  // the converter keeps what had no room
    }
}

FramePtr SoundFeed::NextFrame() {
    FramePtr frame;
    if (!ready_.empty()) {
        frame = std::move(ready_.front());
        ready_.pop_front();
    } else if (hasEnded_ && filled_ > 0) {
        frame = PartOf(*next_, 0, std::exchange(filled_, 0));
    } else {
        return nullptr;
    }
    frame->pts = position_;
    position_ += frame->nb_samples;
    return frame;
}

FramePtr SoundFeed::NewSamples() const {
    FramePtr frame = NewFrame();
    frame->format = sampleFormat_;
    frame->nb_samples = size_;
    frame->sample_rate = rate_;
    frame->ch_layout = channels_;
    frame->buf[0] = CheckMedia(av_buffer_pool_get(buffers_.get()));
    CheckMedia(av_samples_fill_arrays(frame->data, frame->linesize, frame->buf[0]->data, channels_.nb_channels,
                                      size_ + Spare, sampleFormat_, 0));
    return frame;
}
