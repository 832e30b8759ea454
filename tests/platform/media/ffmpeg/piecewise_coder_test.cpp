#include "platform/media/ffmpeg/piecewise_coder.h"

#include <gtest/gtest.h>

#include <cmath>
#include <string>

#include "platform/media/ffmpeg/releases.h"

namespace {

CodecPtr OpenEncoder(const char* name, int rate, int bitrate) {
    CodecPtr codec = NewEncoder(name);
    codec->sample_fmt = *SampleFormatsOf(*codec->codec);
    codec->sample_rate = rate;
    codec->time_base = {1, rate};
    codec->bit_rate = bitrate;
    av_channel_layout_default(&codec->ch_layout, 1);
    OpenEncoder(*codec);
    return codec;
}

/// A tone that rises, with its times: what an encoder makes of each frame depends on those before it.
std::string Coded(CodecCoder&& coder) {
    const AVCodecContext& codec = coder.Codec();
    std::string film;
    const auto take = [&](PacketPtr packet) {
        film += std::to_string(packet->pts) + std::string(reinterpret_cast<const char*>(packet->data), packet->size);
    };
    FramePtr song = NewFrame();
    song->format = codec.sample_fmt;
    song->nb_samples = 230 * codec.frame_size + 100;
    song->sample_rate = codec.sample_rate;
    song->pts = 0;
    CheckMedia(av_channel_layout_copy(&song->ch_layout, &codec.ch_layout));
    CheckMedia(av_frame_get_buffer(song.get(), 0));
    for (int i = 0; i < song->nb_samples; ++i) {
        const double time = static_cast<double>(i) / codec.sample_rate;
        const double sample = std::sin(2000 * time * time) * std::abs(std::sin(3 * time));
        if (codec.sample_fmt == AV_SAMPLE_FMT_FLTP)
            reinterpret_cast<float*>(song->data[0])[i] = static_cast<float>(sample);
        else
            reinterpret_cast<std::int16_t*>(song->data[0])[i] = static_cast<std::int16_t>(sample * 32767);
    }
    EncodeBlock(coder, std::move(song), take);
    coder.Encode(nullptr, take);
    return film;
}

TEST(PiecewiseCoder, GivesWhatASingleEncoderDoes) {
    const struct {
        const char* name;
        int rate, bitrate;
    } encoders[] = {{"libtwolame", 44100, 192000},
                    {"libtwolame", 48000, 32000},
                    {"wmav2", 44100, 128000},
                    {"wmav2", 16000, 24000},
                    {"wmav1", 22050, 32000}};
    for (const auto& [name, rate, bitrate] : encoders) {
        const auto open = [&] { return OpenEncoder(name, rate, bitrate); };
        EXPECT_TRUE(Coded(PiecewiseCoder(open)) == Coded(CodecCoder(open()))) << name << ' ' << rate;
    }
}

}  // namespace
