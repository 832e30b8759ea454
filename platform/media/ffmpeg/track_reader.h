#pragma once

#include "platform/media/ffmpeg/decoded_picture.h"
#include "platform/media/ffmpeg/media_file.h"

/// What a format knows about a track and FFmpeg doesn't.
struct TrackFacts {
    const char* readers;  ///< see MediaContainer
    int stream;
    std::int64_t begin = 0;  ///< of the film, in microseconds. Tracks that count from their own beginnings drift apart
    AVColorSpace colours = AVCOL_SPC_UNSPECIFIED;  ///< of pictures that don't say
    int turns = 0;                                 ///< of pictures, by quarters, clockwise
};

/// One stream of a container, decoded in order from any time on. Times are in the stream's unit, from the film's
/// beginning.
class TrackReader {
public:
    TrackReader(LPCSTR path, const TrackFacts& facts);

    const AVStream& Stream() const { return *container_->streams[stream_]; }
    const AVCodecContext& Codec() const { return *codec_; }
    /// The next frames are those from the last key frame at or before this time.
    void SeekTo(std::int64_t time);
    /// With its time; NULL at the end.
    FramePtr Next();

private:
    MediaContainer container_;
    int stream_;
    std::int64_t begin_;    ///< in the stream's unit
    std::int64_t end_ = 0;  ///< of the last frame
    CodecPtr codec_;
};

/// The pictures of a track at a steady rate: frame n is the last picture that begins before (n + 1/2) / rate.
class SteadyPictures {
public:
    SteadyPictures(LPCSTR path, const TrackFacts& facts, AVRational rate)
        : track_(path, facts), rate_(rate), turns_(facts.turns) {}
    /// The same object as long as the same picture shows. NULL for a track without any.
    ComPtr<DecodedPicture> Read(std::int64_t frame);
    const TrackReader& Track() const { return track_; }

private:
    struct Picture {
        ComPtr<DecodedPicture> picture;
        std::int64_t time = 0;
    };
    Picture Next();

    TrackReader track_;
    AVRational rate_;
    int turns_;
    Picture shown_;
    Picture next_;
    bool isOpen_ = false;
};

/// The sound of a track, from any sample on the same as in one go.
class SteadySound {
public:
    /// `runUp`: how many packets the decoder needs before it is right. `frame`: the length of coded frames, where the
    /// container's times are too coarse to tell samples; else 1.
    SteadySound(LPCSTR path, const TrackFacts& facts, int runUp, int frame)
        : track_(path, facts), runUp_(runUp), frame_(frame) {}
    /// Planar floats or whatever the decoder gives: the frame that holds the sample, and the sample's place in it.
    const AVFrame* At(std::int64_t position, int* offset);
    const TrackReader& Track() const { return track_; }

private:
    std::int64_t PositionOf(const AVFrame& frame);
    void SeekTo(std::int64_t position);

    TrackReader track_;
    int runUp_;
    int frame_;
    FramePtr now_;
    std::int64_t start_ = 0;
    std::int64_t end_ = -1;
};
