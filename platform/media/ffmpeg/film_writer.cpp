#include "platform/media/ffmpeg/film_writer.h"

#include <utility>

FilmWriter::~FilmWriter() {
    // All of them first, so that they end side by side.
    for (Track& track : tracks_) track.thread.GiveUp();
}

std::size_t FilmWriter::AddTrack(std::unique_ptr<TrackCoder> coder) {
    const std::size_t number = tracks_.size();
    tracks_.emplace_back(std::move(coder),
                         [this, number] { return !goesOn_ || goesOn_(number, tracks_[number].thread.Reached()); });
    return number;
}

void FilmWriter::Add(std::size_t track, FramePtr frame) {
    tracks_[track].thread.Push(std::move(frame));
    WriteReady();
}

void FilmWriter::End(std::size_t track) {
    if (!std::exchange(tracks_[track].hasEnded, true)) tracks_[track].thread.Push(nullptr);
    WriteRest(track);
}

void FilmWriter::Finish() {
    // All of them first, so that they finish side by side.
    for (Track& track : tracks_)
        if (!std::exchange(track.hasEnded, true)) track.thread.Push(nullptr);
    for (std::size_t i = 0; i < tracks_.size(); ++i) WriteRest(i);
}

void FilmWriter::WriteReady() {
    for (std::size_t i = 0; i < tracks_.size(); ++i)
        while (PacketPtr packet = tracks_[i].thread.TakeReady()) write_(i, std::move(packet));
}

void FilmWriter::WriteRest(std::size_t track) {
    while (PacketPtr packet = tracks_[track].thread.Await()) write_(track, std::move(packet));
}
