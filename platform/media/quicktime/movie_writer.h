#pragma once

#include <functional>
#include <memory>

#include "platform/media/picture.h"
#include "platform/media/quicktime/compressors.h"
#include "platform/media/wave_format.h"
#include "platform/screen/dib.h"

/// A movie on its way: one track after the other, as they come. FlattenMovie makes a film of it. Every result is S_OK
/// or a failure.
class MovieWriter {
public:
    virtual ~MovieWriter() = default;

    // All tracks first.
    virtual HRESULT AddSound(const WAVEFORMATEX& source, const SoundCompression& compression, std::size_t* track) = 0;
    virtual HRESULT AddPictures(const BITMAPINFOHEADER& source, const PictureCompression& compression,
                                std::size_t* track) = 0;

    virtual HRESULT WriteSound(std::size_t track, const void* samples, DWORD bytes) = 0;
    /// A picture of this layer, or else bits in the form of the source.
    virtual HRESULT WritePicture(std::size_t track, IMediaPicture* picture, const void* bits) = 0;
    virtual HRESULT EndTrack(std::size_t track) = 0;
    /// A streamed movie fails here when a track has no hints.
    virtual HRESULT Finish() = 0;

    /// Hears up to which second a track is coded, again and again. False gives the movie up: the call fails.
    using GoesOn = std::function<bool(std::size_t track, double seconds)>;
    /// Into a file of somebody else, which is read, too.
    static std::unique_ptr<MovieWriter> Create(HANDLE file, bool isStreamed, GoesOn goesOn = {});
};
