#pragma once

#include <optional>

#include "platform/media/ffmpeg/decoded_picture.h"
#include "platform/media/ffmpeg/steady_shape.h"
#include "platform/media/ffmpeg/track_reader.h"

/// The pictures of a track at a steady rate: frame n is the last picture that begins before (n + 1/2) / rate. Read one
/// after the other, a picture that the next one has just overtaken still comes first: the times of browsers and screen
/// recorders wander, and many would be lost while others came twice. `SteadyRateOf` finds the rate.
class SteadyPictures {
public:
    SteadyPictures(LPCSTR path, const TrackFacts& facts, AVRational rate);
    /// The same object as long as the same picture shows. NULL for a track without any.
    ComPtr<DecodedPicture> Read(std::int64_t number);
    /// Whether the file has lost that picture, and Read only gave the last one before.
    bool IsLost(std::int64_t number) const;
    /// Of the picture that Read gave last, in the track's unit.
    std::int64_t Time() const { return (now_.IsThere() ? now_ : next_).time; }
    const TrackReader& Track() const { return track_; }

private:
    struct Picture {
        FramePtr frame;
        std::int64_t time = 0;
        ComPtr<DecodedPicture> shown;  ///< made when somebody looks at it

        bool IsThere() const { return frame || shown; }
    };
    Picture Next();
    void SeekTo(std::int64_t limit);
    ComPtr<DecodedPicture> Show(Picture& picture) const;

    TrackReader track_;
    AVRational rate_;
    /// Of most pictures from the steady rate. Where they come half a frame late, those whose times wander a little
    /// would be lost or come twice.
    std::int64_t shift_ = 0;
    int turns_;
    std::optional<SteadyShape> tape_;  ///< elsewhere, the container's shape counts
    Picture now_;
    Picture next_;
    std::int64_t number_ = -1;  ///< that was read last
    bool isOpen_ = false;
};
