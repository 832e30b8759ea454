#pragma once

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libavutil/imgutils.h>
#include <libavutil/opt.h>
#include <libswresample/swresample.h>
#include <libswscale/swscale.h>
}

#include <memory>

#include "platform/base/types.h"

// Internal to the media layer: owners of what FFmpeg's libraries hand out, and their results as exceptions.

/// What a call to the libraries couldn't do. It never leaves the layer.
struct MediaFailure {
    int code;
};

/// There is no room left for what is written.
constexpr HRESULT MEDIA_E_DISKFULL = MakeHresult(0x8004E002);

/// Disks fail, or are pulled out.
constexpr HRESULT MEDIA_E_READ = MakeHresult(0x8004E008);
constexpr HRESULT MEDIA_E_WRITE = MakeHresult(0x8004E009);

/// No codec writes what is asked for.
constexpr HRESULT MEDIA_E_ENCODER = MakeHresult(0x8004E011);

/// Pictures are larger than their codec can have them.
constexpr HRESULT MEDIA_E_FRAMESIZE = MakeHresult(0x8004E03E);

/// Only players with a licence can read the film.
constexpr HRESULT MEDIA_E_PROTECTED = MakeHresult(0x8004E1F3);

/// Who is asked whether the film goes on said no.
constexpr HRESULT MEDIA_E_CANCELLED = MakeHresult(0x8004E00C);

/// The same for those outside.
HRESULT ResultOf(const MediaFailure& failure);

inline int CheckMedia(int result) {
    if (result < 0) throw MediaFailure{result};
    return result;
}

template <typename T>
T* CheckMedia(T* made) {
    if (!made) throw MediaFailure{AVERROR(ENOMEM)};
    return made;
}

template <auto Free>
struct MediaDeleter {
    template <typename T>
    void operator()(T* object) const {
        if constexpr (std::is_invocable_v<decltype(Free), T**>)
            Free(&object);
        else
            Free(object);
    }
};
using CodecPtr = std::unique_ptr<AVCodecContext, MediaDeleter<avcodec_free_context>>;
using FramePtr = std::unique_ptr<AVFrame, MediaDeleter<av_frame_free>>;
using PacketPtr = std::unique_ptr<AVPacket, MediaDeleter<av_packet_free>>;
using ScalerPtr = std::unique_ptr<SwsContext, MediaDeleter<sws_freeContext>>;
using ResamplerPtr = std::unique_ptr<SwrContext, MediaDeleter<swr_free>>;
using BufferPoolPtr = std::unique_ptr<AVBufferPool, MediaDeleter<av_buffer_pool_uninit>>;

/// How many threads are worth it for pictures of that height. Where there is little to do, they only wait for each
/// other.
int DecoderThreads(AVCodecID id, int lines);
/// Options are "name=value" texts with ':' between them.
CodecPtr OpenDecoder(AVCodecID id, const char* options = "", int threads = 2);
/// For a stream of a container, which knows what its codec needs.
CodecPtr OpenDecoder(const AVStream& stream, const char* options = "");
/// To be set up, and then opened. Settings that it refuses are as if there were none.
CodecPtr NewEncoder(const char* name);
void OpenEncoder(AVCodecContext& encoder);

/// What so many channels are where nothing tells. Three have a voice in the middle: the library takes it for a bass
/// channel, and leaves it out when it mixes.
AVChannelLayout UsualChannels(int count);

inline FramePtr NewFrame() { return FramePtr(CheckMedia(av_frame_alloc())); }
inline PacketPtr NewPacket() { return PacketPtr(CheckMedia(av_packet_alloc())); }
