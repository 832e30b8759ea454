#pragma once

#include <span>

#include "platform/media/ffmpeg/ffmpeg.h"

// What FFmpeg 5, 6 and later releases don't call the same.

#if LIBAVCODEC_VERSION_INT < AV_VERSION_INT(60, 31, 0)

inline bool HasFields(const AVFrame& frame) { return frame.interlaced_frame; }
inline void SetFields(AVFrame& frame, bool hasFields, bool isUpperFirst = false) {
    frame.interlaced_frame = hasFields;
    frame.top_field_first = isUpperFirst;
}
inline std::int64_t DurationOf(const AVFrame& frame) { return frame.pkt_duration; }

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
inline void SetFields(AVFrame& frame, bool hasFields, bool isUpperFirst = false) {
    frame.flags &= ~(AV_FRAME_FLAG_INTERLACED | AV_FRAME_FLAG_TOP_FIELD_FIRST);
    if (hasFields) frame.flags |= AV_FRAME_FLAG_INTERLACED;
    if (isUpperFirst) frame.flags |= AV_FRAME_FLAG_TOP_FIELD_FIRST;
}
inline std::int64_t DurationOf(const AVFrame& frame) { return frame.duration; }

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
