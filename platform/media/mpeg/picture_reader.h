#pragma once

#include "platform/media/mpeg/mpeg_film.h"
#include "platform/media/picture.h"

/// Decodes the frames of a film, in order or from anywhere.
class PictureReader {
public:
    /// S_OK, or why the stream can't be read.
    static HRESULT Open(std::shared_ptr<MpegFilm> film, std::size_t stream, std::unique_ptr<PictureReader>& reader);
    ~PictureReader();

    /// S_FALSE behind the last frame.
    HRESULT Read(std::int64_t frame, IMediaPicture** picture);

private:
    class Decoder;
    explicit PictureReader(std::unique_ptr<Decoder> decoder);
    std::unique_ptr<Decoder> decoder_;
};
