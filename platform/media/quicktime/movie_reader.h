#pragma once

#include <memory>
#include <string>
#include <vector>

#include "platform/media/ffmpeg/file_patch.h"
#include "platform/media/media_texts.h"
#include "platform/media/picture.h"

// Movies, DV and GIF files, read as decoded sound and pictures. All tracks count from the film's beginning: one that
// begins later is filled with silence or with its first picture.

enum class MovieTrackKind { Other, Sound, Pictures, Text };

struct GifFilm;
struct TrackCodings;
struct TrackEdits;

struct MovieTrack {
    MovieTrackKind kind = MovieTrackKind::Other;
    int stream = 0;            ///< in the file
    DWORD code = 0;            ///< of the codec, as the movie has it
    std::string codec;         ///< its name; empty for samples that aren't compressed
    bool isElsewhere = false;  ///< the movie has data in other files
    LONGLONG count = 0;        ///< sample frames or pictures
    DWORD byteRate = 0;
    std::shared_ptr<const TrackCodings> codings;  ///< where clips in different ones were joined
    std::shared_ptr<const TrackEdits> edits;      ///< that FFmpeg doesn't follow

    // Of sound.
    DWORD sampleRate = 0;
    WORD channels = 0;
    WORD sampleBits = 0;
    int frameSamples = 1;  ///< in the steps that the track's clock can tell
    int runUp = 0;         ///< packets until a decoder that begins in the middle is right

    // Of pictures.
    int rateNumerator = 0;  ///< 0 for a still
    int rateDenominator = 1;
    double delay = 0;  ///< see PictureTiming
    int width = 0;
    int height = 0;
    int depth = 0;
    int turns = 0;           ///< see Turned
    bool isAllKeys = false;  ///< each picture can be decoded by itself
    double pixelAspect = 1;
    LONG fieldOrder = -1;  ///< 1 upper field first, 2 lower field first, or not known
};

struct Movie {
    std::string path;
    LONGLONG begin = 0;     ///< of the film on the file's own clock, in microseconds
    LONGLONG duration = 0;  ///< in 100-ns units
    std::vector<MovieTrack> tracks;
    std::vector<MediaText> texts;
    std::shared_ptr<const GifFilm> gif;  ///< what a GIF file has in place of tracks that FFmpeg reads
    FilePatches patches;  ///< what FFmpeg sees in place of what the file says wrongly, or FFmpeg misreads
};

/// E_INVALIDARG for a file that isn't one of these, or holds neither sound nor pictures. A movie that only leads to a
/// missing one has no tracks: who converts it is told which one that is.
HRESULT OpenMovie(const std::string& path, Movie* movie);

/// The pictures of one track at a steady rate.
class MoviePictures {
public:
    virtual ~MoviePictures() = default;
    virtual HRESULT Read(LONGLONG number, IMediaPicture** picture) = 0;  ///< S_FALSE behind the last one

    /// As it lies in the file, for tracks of key frames alone.
    virtual HRESULT ReadStored(LONGLONG number, std::vector<BYTE>* data) = 0;

    static HRESULT Open(const Movie& movie, std::size_t track, std::unique_ptr<MoviePictures>* pictures);
};

/// The samples of one track, from any place on the same as in one go.
class MovieSound {
public:
    virtual ~MovieSound() = default;
    /// Whole numbers in the form of the track. Decoders can lack a little at the end, which is silence.
    virtual HRESULT Read(LONGLONG position, void* samples, DWORD count) = 0;

    static HRESULT Open(const Movie& movie, std::size_t track, std::unique_ptr<MovieSound>* sound);
};
