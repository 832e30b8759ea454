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

    std::size_t AddTrack(std::unique_ptr<TrackCoder> coder) {
        tracks_.emplace_back(std::move(coder));
        return tracks_.size() - 1;
    }
    /// Waits while the track has enough to do.
    void Add(std::size_t track, FramePtr frame) {
        tracks_[track].Push(std::move(frame));
        WriteReady();
    }
    /// Ends one track and writes the rest of it. For containers that want one track after the other.
    void End(std::size_t track) {
        tracks_[track].Push(nullptr);
        while (PacketPtr packet = tracks_[track].Await()) write_(track, std::move(packet));
    }
    void Finish() {
        for (EncoderThread& track : tracks_) track.Push(nullptr);
        for (std::size_t i = 0; i < tracks_.size(); ++i)
            while (PacketPtr packet = tracks_[i].Await()) write_(i, std::move(packet));
    }

private:
    void WriteReady() {
        for (std::size_t i = 0; i < tracks_.size(); ++i)
            while (PacketPtr packet = tracks_[i].TakeReady()) write_(i, std::move(packet));
    }

    WritePacket write_;
    std::deque<EncoderThread> tracks_;
};
