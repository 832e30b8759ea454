#pragma once

#include <functional>
#include <memory>
#include <utility>
#include <vector>

#include "platform/media/ffmpeg/media_file.h"

/// Of a track that has several, as where clips of different cameras were joined.
struct TrackCodings {
    /// For each one what makes it look as if all had it, and nothing for unused ones. None at all where the track is
    /// too long. The file is read with those of the first.
    std::vector<FilePatches> views;
    std::vector<std::pair<std::uint64_t, std::size_t>> places;  ///< from there on in the file, the data have this one

    std::size_t At(std::int64_t place) const;
};

/// Changes a packet where its decoder would get something wrong.
using PacketMend = std::function<void(AVPacket& packet, const AVCodecParameters& codec)>;

/// What a format knows about a track and FFmpeg doesn't.
struct TrackFacts {
    const char* readers;  ///< see MediaContainer
    int stream;
    std::int64_t begin = 0;  ///< of the film, in microseconds. Tracks that count from their own beginnings drift apart
    double delay = 0;        ///< of pictures behind the steady rate of the first one, in the stream's unit
    int turns = 0;           ///< of pictures: see Turned
    PacketMend mend = nullptr;
    std::shared_ptr<const TrackCodings> codings = nullptr;  ///< where there is more than one
    FilePatches patches = {};                               ///< see MediaContainer
};

/// A time that lies so many seconds beyond that of the next packet is damaged.
constexpr int LongestLeap = 10;

/// One stream of a container, decoded in order from any time on. Times are in the stream's unit, from the film's
/// beginning.
class TrackReader {
public:
    TrackReader(LPCSTR path, const TrackFacts& facts);

    const AVStream& Stream() const { return *container_->streams[stream_]; }
    const AVCodecContext& Codec() const { return *codec_; }
    /// Of all sound, whatever it is coded at.
    int SampleRate() const { return rate_; }
    /// Where the track begins. Coders can give something from before that.
    std::int64_t Start() const;
    /// The time of the last packet that was read, or the track's beginning.
    std::int64_t Reached() const { return reached_ == AV_NOPTS_VALUE ? Start() : reached_ - begin_; }
    /// Whether the file ended before its index says so.
    bool HasEndedEarly() const { return hasEndedEarly_; }
    /// Whether the decoder made nothing of all that was there. It also gives nothing of what was cut off.
    bool IsUnreadable() const { return hasFailed_ && !hasGiven_; }
    /// Whether a key frame between two times is known, or nothing is known at all.
    bool MayHaveKey(std::int64_t after, std::int64_t until) const;
    /// The next frames are those from the last key frame at or before this time, as far as the container knows it.
    void SeekTo(std::int64_t time);
    /// With its time; NULL at the end. What is damaged is left out.
    FramePtr Next();

private:
    PacketPtr ReadPacket();
    PacketPtr NextPacket();
    PacketPtr End();
    void FindPalette();
    void FeedDecoder();
    void ChangeCoding();
    FramePtr AtFirstRate(FramePtr frame);

    MediaContainer container_;
    int stream_;
    int rate_;  ///< of sound, where the track begins
    PacketMend mend_;
    std::int64_t begin_;                        ///< in the stream's unit
    std::int64_t end_ = 0;                      ///< of the last frame
    std::int64_t packetTime_ = AV_NOPTS_VALUE;  ///< until a frame has it
    std::int64_t reached_ = AV_NOPTS_VALUE;     ///< of the last packet, in the order of decoding
    bool hasEndedEarly_ = false;
    bool hasFailed_ = false;     ///< with any packet
    bool hasGiven_ = false;      ///< any frame
    std::vector<BYTE> palette_;  ///< of pictures with few colours
    bool isEntering_ = true;
    std::int64_t entry_ = AV_NOPTS_VALUE;  ///< of the picture where the decoder began
    CodecPtr codec_;
    std::shared_ptr<const TrackCodings> codings_;
    std::vector<CodecPtr> codecs_;  ///< of the other codings
    std::size_t coding_ = 0;
    PacketPtr ahead_;         ///< read, and not yet decoded
    PacketPtr held_;          ///< in another coding, until the decoder has given all from before
    PacketPtr others_;        ///< that came in one packet with the last frame of speech
    ResamplerPtr converter_;  ///< while sound comes at another rate
};
