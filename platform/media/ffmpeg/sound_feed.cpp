#include "platform/media/ffmpeg/sound_feed.h"

#include <algorithm>

namespace {

/// For encoders without a frame size.
constexpr int UsualFrameSize = 1024;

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
    if (frame->nb_samples >= samples) return frame;
    FramePtr whole = SilenceLike(*frame, samples);
    CheckMedia(av_samples_copy(whole->extended_data, frame->extended_data, 0, 0, frame->nb_samples,
                               frame->ch_layout.nb_channels, static_cast<AVSampleFormat>(frame->format)));
    return whole;
}

SoundFeed::SoundFeed(const WAVEFORMATEX& format, const AVCodecContext& encoder)
    : blockAlign_(format.nBlockAlign),
      isPacked24_(format.wBitsPerSample == 24),
      frameSize_(encoder.frame_size > 0 ? encoder.frame_size : UsualFrameSize),
      sampleFormat_(encoder.sample_fmt),
      rate_(encoder.sample_rate),
      channels_(encoder.ch_layout) {
    if (format.nChannels == 0 || blockAlign_ != format.nChannels * format.wBitsPerSample / 8)
        throw MediaFailure{AVERROR(EINVAL)};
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
    samples_.reset(CheckMedia(av_audio_fifo_alloc(sampleFormat_, channels_.nb_channels, frameSize_ * 4)));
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
    const int room = CheckMedia(swr_get_out_samples(converter_.get(), samples));
    if (room == 0) return;
    const FramePtr converted = NewSamples(room);
    const int count =
        CheckMedia(swr_convert(converter_.get(), converted->extended_data, room, data ? &data : nullptr, samples));
    CheckMedia(av_audio_fifo_write(samples_.get(), reinterpret_cast<void**>(converted->extended_data), count));
}

FramePtr SoundFeed::NextFrame() {
    const int samples = std::min(av_audio_fifo_size(samples_.get()), frameSize_);
    if (samples == 0 || (samples < frameSize_ && !hasEnded_)) return nullptr;
    FramePtr frame = NewSamples(samples);
    frame->pts = position_;
    CheckMedia(av_audio_fifo_read(samples_.get(), reinterpret_cast<void**>(frame->extended_data), samples));
    position_ += samples;
    return frame;
}

FramePtr SoundFeed::NewSamples(int count) const {
    FramePtr frame = NewFrame();
    frame->format = sampleFormat_;
    frame->nb_samples = count;
    frame->sample_rate = rate_;
    frame->ch_layout = channels_;
    CheckMedia(av_frame_get_buffer(frame.get(), 0));
    return frame;
}
