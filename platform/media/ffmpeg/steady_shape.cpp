#include "platform/media/ffmpeg/steady_shape.h"

#include "platform/media/ffmpeg/releases.h"

namespace {

PictureShape ShapeOf(const AVFrame& frame) { return {frame.width, frame.height, av_q2d(frame.sample_aspect_ratio)}; }

}  // namespace

FramePtr SteadyShape::Fit(FramePtr frame) {
    const PictureShape own = ShapeOf(*frame);
    if (!shape_) shape_ = own;
    if (own.pixelAspect <= 0 || shape_->pixelAspect <= 0) return frame;
    // Borders of whole samples of colours, in both fields.
    const PictureArea area = AreaForFilm(own, *shape_, 2, 4);
    if (area.left == 0 && area.top == 0) return frame;

    FramePtr bordered = NewFrame();
    CheckMedia(av_frame_copy_props(bordered.get(), frame.get()));
    bordered->format = frame->format;
    bordered->width = shape_->width;
    bordered->height = shape_->height;
    CheckMedia(av_frame_get_buffer(bordered.get(), 0));
    FillBlack(*bordered, frame->color_range);
    const FramePtr inside = PartOf(*bordered, area);
    // The scaler writes a few columns more than it is asked for.
    const FramePtr scaled = NewFrame();
    scaled->format = inside->format;
    scaled->width = inside->width;
    scaled->height = inside->height;
    CheckMedia(av_frame_get_buffer(scaled.get(), 0));
    scaler_.Scale(*frame, *scaled, CodeOf(*frame), HasFields(*frame));
    CheckMedia(av_frame_copy(inside.get(), scaled.get()));
    return bordered;
}
