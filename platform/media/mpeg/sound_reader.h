#pragma once

#include "platform/media/mpeg/mpeg_film.h"

/// Decodes the sound of a film as 16-bit samples, in order or from anywhere.
class SoundReader {
public:
    /// S_OK, or why the stream can't be read.
    static HRESULT Open(std::shared_ptr<MpegFilm> film, std::size_t stream, std::unique_ptr<SoundReader>& reader);
    ~SoundReader();

    /// Samples of all channels, each `count` times. Fewer than asked for at the end, and S_FALSE behind it.
    HRESULT Read(std::int64_t position, std::int16_t* samples, int count, int* read);

private:
    class Decoder;
    explicit SoundReader(std::unique_ptr<Decoder> decoder);
    std::unique_ptr<Decoder> decoder_;
};
