#pragma once

#include <optional>

#include "platform/media/ffmpeg/picture_scaler.h"
#include "platform/media/picture_area.h"

/// Recordings of television and tapes go from 4:3 to 16:9 and back. Such pictures get black borders, as films have one
/// shape: that of the first picture, unless another one is given.
class SteadyShape {
public:
    SteadyShape() = default;
    explicit SteadyShape(const PictureShape& shape) : shape_(shape) {}
    FramePtr Fit(FramePtr frame);

private:
    std::optional<PictureShape> shape_;
    PictureScaler scaler_;
};
