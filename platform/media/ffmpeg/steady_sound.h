#pragma once

#include <deque>

#include "platform/media/ffmpeg/track_reader.h"

/// The sound of a track, from any sample on the same as in one go.
class SteadySound {
public:
    /// `runUp`: how many packets the decoder needs before it is right. `frame`: the length of coded frames, where the
    /// container's times are too coarse to tell samples; else 1.
    SteadySound(LPCSTR path, const TrackFacts& facts, int runUp, int frame);
    /// The decoder's frame that holds the sample, and the sample's place in it: below 0 where the track is silent until
    /// this frame. NULL behind the end.
    const AVFrame* At(std::int64_t position, int* offset);
    const TrackReader& Track() const { return track_; }

private:
    std::int64_t PositionOf(std::int64_t time) const;
    bool Enter(std::int64_t time);
    void SeekTo(std::int64_t position);
    void Step();

    TrackReader track_;
    int runUp_;
    int frame_;
    std::int64_t first_;  ///< position of the track's first sample
    FramePtr now_;
    std::deque<FramePtr> ahead_;  ///< those behind it that were looked at already
    // The answer to all positions from `from_` to `end_`.
    std::int64_t from_ = 0;
    std::int64_t start_ = 0;
    std::int64_t end_ = -1;
};
