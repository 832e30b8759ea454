#pragma once

#include <deque>
#include <functional>

#include "platform/media/ffmpeg/encoder_thread.h"

/// A film on its way into a file: any number of tracks, each coded on a thread of its own, so that pictures, sound and
/// the caller go on side by side. Packets are written on the caller's thread.
class FilmWriter {
public:
    using WritePacket = std::function<void(std::size_t track, PacketPtr packet)>;
    /// Hears up to which second a track is coded, on the caller's thread: with every frame, and again and again while
    /// that waits. False gives the film up: the call fails.
    using GoesOn = std::function<bool(std::size_t track, double seconds)>;
    explicit FilmWriter(WritePacket write, GoesOn goesOn = {}) : write_(std::move(write)), goesOn_(std::move(goesOn)) {}
    ~FilmWriter();  ///< gives up what isn't coded yet
    FilmWriter(const FilmWriter&) = delete;
    FilmWriter& operator=(const FilmWriter&) = delete;

    std::size_t AddTrack(std::unique_ptr<TrackCoder> coder);
    /// Waits while the track has enough to do.
    void Add(std::size_t track, FramePtr frame);
    /// Ends one track and writes the rest of it. For containers that want one track after the other.
    void End(std::size_t track);
    /// Ends those that still go on.
    void Finish();

private:
    struct Track {
        Track(std::unique_ptr<TrackCoder> coder, EncoderThread::GoesOn goesOn)
            : thread(std::move(coder), std::move(goesOn)) {}
        EncoderThread thread;
        bool hasEnded = false;
    };
    void WriteReady();
    void WriteRest(std::size_t track);

    const WritePacket write_;
    const GoesOn goesOn_;
    std::deque<Track> tracks_;
};
