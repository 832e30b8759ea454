#include "platform/media/ffmpeg/decoded_picture.h"

extern "C" {
#include <libavutil/pixdesc.h>
}

#include "platform/media/ffmpeg/picture_scaler.h"
#include "platform/media/ffmpeg/releases.h"
#include "platform/media/ffmpeg/tone_map.h"

namespace {

/// The planes that our converter reads and that lose nothing of such a picture; none when it has more colour samples.
AVPixelFormat PlanesFor(AVPixelFormat layout) {
    const AVPixFmtDescriptor& form = *CheckMedia(av_pix_fmt_desc_get(layout));
    const bool isPlain = !IsRgb(layout) && !(form.flags & AV_PIX_FMT_FLAG_ALPHA) && form.nb_components == 3;
    if (!isPlain || form.log2_chroma_w == 0) return AV_PIX_FMT_NONE;
    return form.log2_chroma_h == 0 ? AV_PIX_FMT_YUV422P : AV_PIX_FMT_YUV420P;
}

}  // namespace

void* DecodedPicture::FindInterface(REFIID iid) {
    return iid == InterfaceId<DecodedPicture> ? this : ComObject::FindInterface(iid);
}

HRESULT DecodedPicture::CopyBits(BYTE* bits, int pixelBits) try {
    const int pixelBytes = pixelBits / 8;
    const std::ptrdiff_t stride = (std::ptrdiff_t{width_} * pixelBytes + 3) / 4 * 4;
    const PackedPicture<BYTE> packed{bits + (height_ - 1) * stride, -stride, pixelBytes};
    FillPixels(packed);
    if (IsForBetterScreens(*frame_)) MapTones(*frame_, packed, width_, height_);
    return S_OK;
} catch (const MediaFailure& failure) {
    return ResultOf(failure);
}

void DecodedPicture::FillPixels(const PackedPicture<BYTE>& packed) const {
    const AVPixelFormat layout = LayoutOf(frame_->format), planes = PlanesFor(layout);
    const ColourCode code = CodeOf(*frame_);
    const bool hasFields = HasFields(*frame_);
    const FramePtr changed = NewFrame();
    changed->width = width_;
    changed->height = height_;
    if (planes == AV_PIX_FMT_NONE) {
        changed->format = packed.pixelBytes == 4 ? AV_PIX_FMT_BGRA : AV_PIX_FMT_BGR24;
        changed->data[0] = packed.rows;
        changed->linesize[0] = static_cast<int>(packed.stride);
        PictureScaler().Scale(*frame_, *changed, code, hasFields);
        return;
    }
    const bool fits = layout == planes && frame_->width == width_ && frame_->height == height_;
    if (!fits) {
        changed->format = planes;
        CheckMedia(av_frame_get_buffer(changed.get(), 0));
        PictureScaler().Scale(*frame_, *changed, code, hasFields);
    }
    PlanarPicture planar = PlanesOf(fits ? *frame_ : *changed);
    planar.colourLines = planes == AV_PIX_FMT_YUV422P ? 1 : 2;
    if (!hasFields) {
        PlanarToPacked(planar, packed, code);
    } else {
        for (int field = 0; field < 2; ++field) PlanarToPacked(FieldOf(planar, field), FieldOf(packed, field), code);
    }
}
