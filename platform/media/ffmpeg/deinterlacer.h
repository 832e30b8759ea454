#pragma once

#include "platform/media/ffmpeg/picture_scaler.h"

/// Every second line of an interlaced picture was taken half a picture later. In a film without fields that would be
/// stripes on all that moves, so such a film gets each picture as it was when its first field was taken. FFmpeg's own
/// filters do the same, but hold back each picture until they have the next one.
class Deinterlacer {
public:
    /// Of pictures that have fields, in their order; the result has none. What holds still keeps all its lines. Films
    /// that were only stored as interlaced have whole pictures: once that is certain, these keep all samples.
    FramePtr FirstMoment(const AVFrame& picture);

private:
    FramePtr InPlanes(const AVFrame& picture);
    FramePtr WithoutSecondField(const AVFrame& before, const AVFrame& now);
    bool IsWhole(const AVFrame& before, const AVFrame& now);

    PictureScaler toPlanes_;
    BufferPoolPtr buffers_;  ///< new memory for each picture would take as long as what is written there
    FramePtr before_;
    int wholeOnes_ = 0;  ///< rises with every picture that looks whole, and falls with all others
};
