#include "platform/media/ffmpeg/picture_scaler.h"

extern "C" {
#include <libavutil/pixdesc.h>
}

#include <algorithm>
#include <cstring>

#include "platform/media/ffmpeg/releases.h"

namespace {

/// A field of a frame, or all of it.
struct Lines {
    BYTE* planes[4];
    int strides[4];
    int height;

    Lines(const AVFrame& frame, int field, int fields) : height((frame.height + fields - 1 - field) / fields) {
        for (int i = 0; i < 4; ++i) {
            planes[i] = frame.data[i] ? frame.data[i] + std::ptrdiff_t{field} * frame.linesize[i] : nullptr;
            strides[i] = frame.linesize[i] * fields;
        }
        // The second plane of pictures with a colour table is that table.
        if (frame.format == AV_PIX_FMT_PAL8) planes[1] = frame.data[1];
    }
};

int CoefficientsOf(ColourMatrix matrix) {
    if (matrix == ColourMatrix::Bt2020) return SWS_CS_BT2020;
    return matrix == ColourMatrix::Bt709 ? SWS_CS_ITU709 : SWS_CS_ITU601;
}

/// Of still pictures: films have colours even where they show none.
bool IsGrey(AVPixelFormat format) {
    const AVPixFmtDescriptor& form = *CheckMedia(av_pix_fmt_desc_get(format));
    return form.nb_components <= 2 && !(form.flags & AV_PIX_FMT_FLAG_BITSTREAM) && !IsRgb(format);
}

/// Pieces of this side stay in the processor's cache while rows become columns.
constexpr int PieceSide = 32;

template <typename Sample>
void TurnPlane(const BYTE* from, std::ptrdiff_t fromStride, BYTE* to, std::ptrdiff_t toStride, int width, int height,
               int turns) {
    if (turns >= MirroredTurns) {
        from += (height - 1) * fromStride;
        fromStride = -fromStride;
    }
    const int quarters = turns % MirroredTurns;
    // One step along a row of the old picture, and one row further, as steps in the new one.
    std::ptrdiff_t right = toStride, down = -static_cast<std::ptrdiff_t>(sizeof(Sample));
    BYTE* start = to + (height - 1) * sizeof(Sample);
    if (quarters == 0) {
        right = sizeof(Sample);
        down = toStride;
        start = to;
    } else if (quarters == 2) {
        right = -static_cast<std::ptrdiff_t>(sizeof(Sample));
        down = -toStride;
        start = to + (height - 1) * toStride + (width - 1) * sizeof(Sample);
    } else if (quarters == 3) {
        right = -toStride;
        down = sizeof(Sample);
        start = to + (width - 1) * toStride;
    }
    for (int top = 0; top < height; top += PieceSide)
        for (int left = 0; left < width; left += PieceSide)
            for (int y = top; y < std::min(top + PieceSide, height); ++y) {
                const auto* row = reinterpret_cast<const Sample*>(from + y * fromStride);
                for (int x = left; x < std::min(left + PieceSide, width); ++x)
                    *reinterpret_cast<Sample*>(start + x * right + y * down) = row[x];
            }
}

}  // namespace

void PictureScaler::Scale(const AVFrame& from, const AVFrame& to, ColourCode code, bool hasFields) {
    const AVPixelFormat source = LayoutOf(from.format), target = LayoutOf(to.format);
    const int method = to.width < from.width || to.height < from.height ? SWS_AREA : SWS_BICUBIC;
    const int fields = hasFields ? 2 : 1;
    for (int field = 0; field < fields; ++field) {
        const Lines read(from, field, fields), written(to, field, fields);
        ScalerPtr& scaler = scalers_[field];
        scaler.reset(sws_getCachedContext(scaler.release(), from.width, read.height, source, to.width, written.height,
                                          target, method | SWS_ACCURATE_RND | SWS_FULL_CHR_H_INT | SWS_FULL_CHR_H_INP,
                                          nullptr, nullptr, nullptr));
        CheckMedia(scaler.get());
        // The same range on both sides, or it would change it.
        const int* coefficients = sws_getCoefficients(CoefficientsOf(code.matrix));
        sws_setColorspaceDetails(scaler.get(), coefficients, code.isFullRange, coefficients, code.isFullRange, 0,
                                 1 << 16, 1 << 16);
        CheckMedia(sws_scale(scaler.get(), read.planes, read.strides, 0, read.height, written.planes, written.strides));
    }
}

FramePtr Turned(FramePtr frame, int turns) {
    if (turns == 0) return frame;
    // The usual matrix depends on the lines, which are others afterwards.
    if (frame->colorspace == AVCOL_SPC_UNSPECIFIED)
        frame->colorspace = CodeOf(*frame).matrix == ColourMatrix::Bt709 ? AVCOL_SPC_BT709 : AVCOL_SPC_SMPTE170M;
    const auto empty = [&](AVPixelFormat format, int width, int height) {
        FramePtr made = NewFrame();
        CheckMedia(av_frame_copy_props(made.get(), frame.get()));
        made->format = format;
        made->width = width;
        made->height = height;
        CheckMedia(av_frame_get_buffer(made.get(), 0));
        return made;
    };
    const AVPixFmtDescriptor* form = CheckMedia(av_pix_fmt_desc_get(LayoutOf(frame->format)));
    const bool isPlanar = form->flags & AV_PIX_FMT_FLAG_PLANAR || form->nb_components == 1;
    const bool isEven = form->log2_chroma_w == form->log2_chroma_h && !(form->flags & AV_PIX_FMT_FLAG_PAL);
    if (!isPlanar || !isEven) {
        // Colour samples that lie closer in one direction than in the other have no form of their own once turned.
        const ColourCode code = CodeOf(*frame);
        const bool hasPixels = IsRgb(static_cast<AVPixelFormat>(frame->format));
        FramePtr plain = empty(hasPixels ? AV_PIX_FMT_GBRAP : AV_PIX_FMT_YUV444P, frame->width, frame->height);
        if (code.isFullRange) plain->color_range = AVCOL_RANGE_JPEG;
        PictureScaler().Scale(*frame, *plain, code, HasFields(*frame));
        frame = std::move(plain);
        form = CheckMedia(av_pix_fmt_desc_get(static_cast<AVPixelFormat>(frame->format)));
    }
    const bool isOnSide = turns % 2 != 0;
    FramePtr turned = empty(static_cast<AVPixelFormat>(frame->format), isOnSide ? frame->height : frame->width,
                            isOnSide ? frame->width : frame->height);
    for (int plane = 0; plane < 4 && frame->data[plane]; ++plane) {
        const bool isColour = (plane == 1 || plane == 2) && !(form->flags & AV_PIX_FMT_FLAG_RGB);
        const int width = isColour ? AV_CEIL_RSHIFT(frame->width, form->log2_chroma_w) : frame->width;
        const int height = isColour ? AV_CEIL_RSHIFT(frame->height, form->log2_chroma_h) : frame->height;
        (form->comp[0].depth > 8 ? TurnPlane<std::uint16_t>
                                 : TurnPlane<BYTE>)(frame->data[plane], frame->linesize[plane], turned->data[plane],
                                                    turned->linesize[plane], width, height, turns);
    }
    // On their side, fields are columns.
    if (HasFields(*frame)) SetFields(*turned, !isOnSide, IsUpperFirst(*frame) != SwapsFields(turns, frame->height));
    return turned;
}

bool SwapsFields(int turns, int height) {
    const bool isUpsideDown = (turns >= MirroredTurns) != (turns % MirroredTurns == 2);
    return isUpsideDown && height % 2 == 0;
}

int FirstFieldOf(const AVCodecParameters& codec) {
    // The second letter tells only how the lines are stored.
    const AVFieldOrder order = codec.field_order;
    if (order == AV_FIELD_TT || order == AV_FIELD_TB) return 1;
    return order == AV_FIELD_BB || order == AV_FIELD_BT ? 2 : 0;
}

void FillBlack(AVFrame& frame, AVColorRange range) {
    const int* const strides = frame.linesize;
    const std::ptrdiff_t steps[]{strides[0], strides[1], strides[2], strides[3]};
    CheckMedia(av_image_fill_black(frame.data, steps, static_cast<AVPixelFormat>(frame.format), range, frame.width,
                                   frame.height));
}

FramePtr PartOf(const AVFrame& frame, const PictureArea& area) {
    FramePtr part(CheckMedia(av_frame_clone(&frame)));
    part->crop_left = static_cast<std::size_t>(area.left);
    part->crop_top = static_cast<std::size_t>(area.top);
    part->crop_right = static_cast<std::size_t>(frame.width - area.left - area.width);
    part->crop_bottom = static_cast<std::size_t>(frame.height - area.top - area.height);
    CheckMedia(av_frame_apply_cropping(part.get(), AV_FRAME_CROP_UNALIGNED));
    return part;
}

PlanarPicture PlanesOf(const AVFrame& frame) {
    return {{frame.data[0], frame.data[1], frame.data[2]},
            {frame.linesize[0], frame.linesize[1], frame.linesize[2]},
            frame.width,
            frame.height};
}

ColourCode CodeOf(const AVFrame& frame) {
    // Damaged headers bring numbers that the enumerations don't have.
    std::underlying_type_t<AVColorSpace> space;
    std::memcpy(&space, &frame.colorspace, sizeof(space));
    return CodeOf(static_cast<AVColorSpace>(std::clamp<int>(space, 0, AVCOL_SPC_NB - 1)), frame.color_range,
                  static_cast<AVPixelFormat>(frame.format), frame.height);
}

ColourCode CodeOf(AVColorSpace space, AVColorRange range, AVPixelFormat format, int lines) {
    constexpr int highestStandardLines = 576;
    ColourCode code;
    if (space == AVCOL_SPC_BT2020_NCL || space == AVCOL_SPC_BT2020_CL)
        code.matrix = ColourMatrix::Bt2020;
    else if (space == AVCOL_SPC_BT709 || (space == AVCOL_SPC_UNSPECIFIED && lines > highestStandardLines))
        code.matrix = ColourMatrix::Bt709;
    const bool isGrey = range == AVCOL_RANGE_UNSPECIFIED && IsGrey(format);
    code.isFullRange = range == AVCOL_RANGE_JPEG || isGrey || LayoutOf(format) != format;
    return code;
}

AVPixelFormat LayoutOf(int format) {
    switch (format) {
        case AV_PIX_FMT_YUVJ420P:
            return AV_PIX_FMT_YUV420P;
        case AV_PIX_FMT_YUVJ422P:
            return AV_PIX_FMT_YUV422P;
        case AV_PIX_FMT_YUVJ444P:
            return AV_PIX_FMT_YUV444P;
        case AV_PIX_FMT_YUVJ440P:
            return AV_PIX_FMT_YUV440P;
        case AV_PIX_FMT_YUVJ411P:
            return AV_PIX_FMT_YUV411P;
        default:
            return static_cast<AVPixelFormat>(format);
    }
}

bool IsRgb(AVPixelFormat format) {
    const AVPixFmtDescriptor* form = CheckMedia(av_pix_fmt_desc_get(format));
    return form->flags & (AV_PIX_FMT_FLAG_RGB | AV_PIX_FMT_FLAG_PAL);
}
