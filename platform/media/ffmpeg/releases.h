#pragma once

#include <algorithm>
#include <cmath>
#include <span>

#include "platform/media/ffmpeg/ffmpeg.h"

// What FFmpeg 5, 6 and later releases don't call the same.

#if LIBAVCODEC_VERSION_INT < AV_VERSION_INT(60, 31, 0)

inline bool HasFields(const AVFrame& frame) { return frame.interlaced_frame; }
inline bool IsUpperFirst(const AVFrame& frame) { return frame.top_field_first; }
inline void SetFields(AVFrame& frame, bool hasFields, bool isUpperFirst = false) {
    frame.interlaced_frame = hasFields;
    frame.top_field_first = isUpperFirst;
}
inline std::int64_t DurationOf(const AVFrame& frame) { return frame.pkt_duration; }
inline void SetDuration(AVFrame& frame, std::int64_t duration) { frame.pkt_duration = duration; }

/// Nothing where the stream has none.
inline std::span<BYTE> SideDataOf(const AVStream& stream, AVPacketSideDataType type) {
    std::size_t size = 0;
    BYTE* const data = av_stream_get_side_data(&stream, type, &size);
    return {data, data ? size : 0};
}
inline BYTE* AddSideData(AVStream& stream, AVPacketSideDataType type, std::size_t size) {
    return CheckMedia(av_stream_new_side_data(&stream, type, size));
}

#else

inline bool HasFields(const AVFrame& frame) { return frame.flags & AV_FRAME_FLAG_INTERLACED; }
inline bool IsUpperFirst(const AVFrame& frame) { return frame.flags & AV_FRAME_FLAG_TOP_FIELD_FIRST; }
inline void SetFields(AVFrame& frame, bool hasFields, bool isUpperFirst = false) {
    frame.flags &= ~(AV_FRAME_FLAG_INTERLACED | AV_FRAME_FLAG_TOP_FIELD_FIRST);
    if (hasFields) frame.flags |= AV_FRAME_FLAG_INTERLACED;
    if (isUpperFirst) frame.flags |= AV_FRAME_FLAG_TOP_FIELD_FIRST;
}
inline std::int64_t DurationOf(const AVFrame& frame) { return frame.duration; }
inline void SetDuration(AVFrame& frame, std::int64_t duration) { frame.duration = duration; }

/// Nothing where the stream has none.
inline std::span<BYTE> SideDataOf(const AVStream& stream, AVPacketSideDataType type) {
    const AVCodecParameters& codec = *stream.codecpar;
    const AVPacketSideData* const found =
        av_packet_side_data_get(codec.coded_side_data, codec.nb_coded_side_data, type);
    return found ? std::span(found->data, found->size) : std::span<BYTE>();
}
inline BYTE* AddSideData(AVStream& stream, AVPacketSideDataType type, std::size_t size) {
    AVCodecParameters& codec = *stream.codecpar;
    return CheckMedia(av_packet_side_data_new(&codec.coded_side_data, &codec.nb_coded_side_data, type, size, 0))->data;
}

#endif

#if LIBAVFORMAT_VERSION_MAJOR < 60

/// Of the recording on a tape that this sound belongs to.
inline int TapeRateOf(const AVStream& stream, const AVFrame&) { return stream.codecpar->sample_rate; }

#else

/// Of the recording on a tape that this sound belongs to. The reader tells only where it changes, which is lost when it
/// is sent to another place, but it always knows how long the sound lasts.
inline int TapeRateOf(const AVStream& stream, const AVFrame& frame) {
    if (frame.duration <= 0) return stream.codecpar->sample_rate;
    // It is rounded, and all rates of tapes end with two zeros.
    const double rate = frame.nb_samples / (static_cast<double>(frame.duration) * av_q2d(stream.time_base));
    return static_cast<int>(std::lround(rate / 100)) * 100;
}

#endif

#if LIBAVFORMAT_VERSION_MAJOR < 61

/// No sound is read that lies in several streams.
inline bool IsPartOfSound(const AVFormatContext&, const AVStream&) { return false; }

#else

/// Immersive sound is read as streams that nobody mixes: one alone lacks voices or sides.
inline bool IsPartOfSound(const AVFormatContext& container, const AVStream& stream) {
    bool isIn = false;
    unsigned parts = 0;
    for (const AVStreamGroup* const group : std::span(container.stream_groups, container.nb_stream_groups)) {
        if (group->type != AV_STREAM_GROUP_PARAMS_IAMF_AUDIO_ELEMENT) continue;
        const std::span streams(group->streams, group->nb_streams);
        isIn |= std::ranges::find(streams, &stream) != streams.end();
        parts += group->nb_streams;
    }
    return isIn && parts > 1;
}

#endif

#if LIBAVCODEC_VERSION_INT < AV_VERSION_INT(61, 13, 100)

/// Ends with 0; NULL where the encoder takes any.
inline const int* SampleRatesOf(const AVCodec& encoder) { return encoder.supported_samplerates; }
/// The first is what the encoder likes best.
inline const AVSampleFormat* SampleFormatsOf(const AVCodec& encoder) { return encoder.sample_fmts; }

#else

template <typename Value>
const Value* SupportedBy(const AVCodec& encoder, AVCodecConfig what) {
    const void* values = nullptr;
    CheckMedia(avcodec_get_supported_config(nullptr, &encoder, what, 0, &values, nullptr));
    return static_cast<const Value*>(values);
}
/// Ends with 0; NULL where the encoder takes any.
inline const int* SampleRatesOf(const AVCodec& encoder) {
    return SupportedBy<int>(encoder, AV_CODEC_CONFIG_SAMPLE_RATE);
}
/// The first is what the encoder likes best.
inline const AVSampleFormat* SampleFormatsOf(const AVCodec& encoder) {
    return SupportedBy<AVSampleFormat>(encoder, AV_CODEC_CONFIG_SAMPLE_FORMAT);
}

#endif
