#pragma once

#include <deque>
#include <functional>

#include "platform/media/ffmpeg/encoder_thread.h"

/// A film on its way into a file: any number of tracks, each coded on a thread of its own, so that pictures, sound and
/// the caller go on side by side. Packets are written on the caller's thread.
class FilmWriter {
public:
    using WritePacket = std::function<void(std::size_t track, PacketPtr packet)>;
    explicit FilmWriter(WritePacket write) : write_(std::move(write)) {}

    std::size_t AddTrack(std::unique_ptr<TrackCoder> coder);
    /// Waits while the track has enough to do.
    void Add(std::size_t track, FramePtr frame);
    /// Ends one track and writes the rest of it. For containers that want one track after the other.
    void End(std::size_t track);
    /// Ends those that still go on.
    void Finish();

private:
    struct Track {
        explicit Track(std::unique_ptr<TrackCoder> coder) : thread(std::move(coder)) {}
        EncoderThread thread;
        bool hasEnded = false;
    };
    void WriteReady();
    void WriteRest(std::size_t track);

    WritePacket write_;
    std::deque<Track> tracks_;
};
