#pragma once

#include <optional>

#include "platform/media/ffmpeg/ffmpeg.h"
#include "platform/media/windowsmedia/reader.h"

// Internal to this folder: an opened file with its streams, decoded piece by piece.

/// An output of the reader: what the header says of it, and what only the packets tell.
struct AsfTrack {
    AsfStream stream;
    int index = 0;                 ///< of FFmpeg's stream
    AVRational rate{0, 1};         ///< of pictures
    double delay = 0;              ///< of pictures: see SteadyRate
    LONGLONG keyFrameSpacing = 0;  ///< at most, in 100-ns units, as far as a few seconds tell
    int frameSamples = 1;          ///< of coded sound
    WM_OUTPUT_PROPS output;
};

/// Decoders of sound need that much before what they give is right, and leave it out at the beginning.
constexpr int RunUpFrames = 2;

struct AsfFilm {
    std::string path;
    AsfHeader header;  ///< its duration is that of what comes out, and its size what is there
    std::vector<AsfTrack> tracks;
    /// Where the first picture begins, or sound that is heard before it; in 100-ns units of the file.
    LONGLONG begin = 0;
};

/// Those who have the same file open share what is known of it, until it is written anew.
HRESULT OpenFilm(const std::string& path, std::shared_ptr<const AsfFilm>* film);

/// The outputs of an opened container. Without a header its own facts must do.
std::vector<AsfTrack> TracksOf(const AVFormatContext* container, const AsfHeader* header);

struct AsfSample {
    LONGLONG time;
    LONGLONG duration;
    ComPtr<INSSBuffer> buffer;
};

/// Gives what one output holds from a time on. All calls come from one thread at a time.
class AsfDecoder {
public:
    virtual ~AsfDecoder() = default;
    virtual void SeekTo(LONGLONG time) = 0;
    /// Nothing at the end.
    virtual std::optional<AsfSample> Next() = 0;

    static std::unique_ptr<AsfDecoder> Open(std::shared_ptr<const AsfFilm> film, std::size_t track);
};
