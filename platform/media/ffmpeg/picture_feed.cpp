#include "platform/media/ffmpeg/picture_feed.h"

extern "C" {
#include <libavutil/pixdesc.h>
}

#include <algorithm>
#include <cstring>

#include "platform/media/ffmpeg/releases.h"
#include "platform/media/ffmpeg/tone_map.h"

namespace {

constexpr DWORD UpperFieldFirst = 1;
// Encoders take rows as they are when these agree with their own.
constexpr int RowAlignment = 64;
constexpr int LineAlignment = 32;
constexpr int ScalerReadsBehind = 16;  ///< bytes after the last row of packed pixels

constexpr AVPixelFormat UsualPlanes = AV_PIX_FMT_YUV420P;

/// The same, or the next even one.
bool IsNearly(int size, int wanted) { return size == wanted || (size % 2 != 0 && size + 1 == wanted); }

bool SharesColours(AVPixelFormat layout) {
    return !IsRgb(layout) && CheckMedia(av_pix_fmt_desc_get(layout))->log2_chroma_h > 0;
}

}  // namespace

PictureForm FormFor(const AVCodecContext& encoder, DWORD fieldOrder, double sourceAspect) {
    const ColourCode colours = CodeOf(encoder.colorspace, encoder.color_range, encoder.pix_fmt, encoder.height);
    return {encoder.width, encoder.height, encoder.pix_fmt, colours, fieldOrder, sourceAspect};
}

PictureFeed::PictureFeed(const BITMAPINFOHEADER& header, const PictureForm& form)
    : form_(form), area_{0, 0, form.width, form.height} {
    const auto format = FormatOfDib(reinterpret_cast<const BITMAPINFO*>(&header));
    if (!format || format->compression == BI_RLE4 || format->compression == BI_RLE8)
        throw MediaFailure{AVERROR(EINVAL)};
    bitmaps_ = *format;
    sharesColours_ = SharesColours(form_.format);
    const int bytes = av_image_get_buffer_size(UsualPlanes, FFALIGN(form_.width, RowAlignment),
                                               FFALIGN(form_.height, LineAlignment), 1);
    buffers_.reset(CheckMedia(av_buffer_pool_init(CheckMedia(bytes) + RowAlignment, nullptr)));
}

/// Those that most encoders want come out of the pool.
FramePtr PictureFeed::NewPicture(AVPixelFormat format, int width, int height) {
    FramePtr frame = NewFrame();
    frame->format = format;
    frame->width = width;
    frame->height = height;
    SetFields(*frame, form_.fieldOrder != 0);
    if (format != UsualPlanes || width > form_.width || height > form_.height) {
        CheckMedia(av_frame_get_buffer(frame.get(), 0));
        return frame;
    }
    frame->buf[0] = CheckMedia(av_buffer_pool_get(buffers_.get()));
    CheckMedia(av_image_fill_arrays(frame->data, frame->linesize, frame->buf[0]->data, format,
                                    FFALIGN(form_.width, RowAlignment), FFALIGN(form_.height, LineAlignment), 1));
    return frame;
}

/// Only the samples go on: what a decoder says about its frame isn't true for the next film.
FramePtr PictureFeed::Finished(const AVFrame& samples, std::int64_t time) const {
    FramePtr frame = NewFrame();
    for (int i = 0; i < 4; ++i) {
        if (samples.buf[i]) frame->buf[i] = CheckMedia(av_buffer_ref(samples.buf[i]));
        frame->data[i] = samples.data[i];
        frame->linesize[i] = samples.linesize[i];
    }
    frame->format = form_.format;
    frame->width = form_.width;
    frame->height = form_.height;
    frame->pts = time;
    SetFields(*frame, form_.fieldOrder != 0, form_.fieldOrder == UpperFieldFirst);
    return frame;
}

FramePtr PictureFeed::NextFrame(const void* bits, std::int64_t time) {
    return Finished(*WithBorders(FitPixels(PixelsOf(static_cast<const BYTE*>(bits)))), time);
}

FramePtr PictureFeed::NextFrame(ComPtr<DecodedPicture> picture, std::int64_t time) {
    if (!picture) throw MediaFailure{AVERROR(EINVAL)};
    if (picture.Get() != source_.Get()) {
        if (const PictureArea area = AreaOf(*picture.Get()); area != area_) {
            area_ = area;
            bordered_.clear();
        }
        fitted_ = WithBorders(Fit(*WithFittingFields(picture).Get()));
        source_ = std::move(picture);
    }
    return Finished(*fitted_, time);
}

/// Before it is scaled, which would mix them. Narrower pictures would take less here, but scaling them in two steps
/// takes more than that.
ComPtr<DecodedPicture> PictureFeed::WithFittingFields(const ComPtr<DecodedPicture>& picture) {
    if (form_.fieldOrder != 0 || !HasFields(picture->Frame())) return picture;
    return ComPtr<DecodedPicture>::Adopt(
        new DecodedPicture(deinterlacer_.FirstMoment(picture->Frame()), picture->Width(), picture->Height()));
}

PictureArea PictureFeed::AreaOf(const DecodedPicture& picture) const {
    if (form_.sourceAspect == 0) return area_;
    const AVPixFmtDescriptor& layout = *CheckMedia(av_pix_fmt_desc_get(form_.format));
    // Whole samples of colours, in both fields.
    const int columns = std::max(1 << layout.log2_chroma_w, 2), lines = std::max(1 << layout.log2_chroma_h, 2);
    return AreaForFilm({picture.Width(), picture.Height(), form_.sourceAspect}, {form_.width, form_.height, 1}, columns,
                       form_.fieldOrder != 0 ? lines * 2 : lines);
}

/// Frames that nobody has any more come again: only the film's area is written anew.
FramePtr PictureFeed::WithBorders(FramePtr picture) {
    if (area_.width == form_.width && area_.height == form_.height) return picture;
    auto frame = std::ranges::find_if(bordered_, [](const FramePtr& made) { return av_frame_is_writable(made.get()); });
    if (frame == bordered_.end()) {
        frame = bordered_.insert(frame, NewPicture(form_.format, form_.width, form_.height));
        FillBlack(**frame, form_.colours.isFullRange ? AVCOL_RANGE_JPEG : AVCOL_RANGE_MPEG);
    }
    const FramePtr inside = PartOf(**frame, area_);
    av_image_copy(inside->data, inside->linesize, const_cast<const BYTE**>(picture->data), picture->linesize,
                  form_.format, area_.width, area_.height);
    return FramePtr(CheckMedia(av_frame_clone(frame->get())));
}

bool PictureFeed::IsNearlyRight(int width, int height) const {
    return IsNearly(width, area_.width) && IsNearly(height, area_.height);
}

/// Through pixels only where planes would lose something, have none, or are for better screens.
FramePtr PictureFeed::Fit(DecodedPicture& picture) {
    const AVFrame& frame = picture.Frame();
    if (IsForBetterScreens(frame)) return FitPixels(PixelsOf(picture));
    const AVPixelFormat layout = LayoutOf(frame.format);
    const bool isSameSize = frame.width == area_.width && frame.height == area_.height;
    const bool getsFields = form_.fieldOrder != 0 && !HasFields(frame);
    if (IsRgb(layout) || IsRgb(form_.format)) {
        const bool fits = layout == form_.format && isSameSize;
        return fits ? FramePtr(CheckMedia(av_frame_clone(&frame))) : FitPixels(PixelsOf(picture));
    }
    const ColourCode code = CodeOf(frame);
    const bool keepsNumbers = code == form_.colours && !(getsFields && SharesColours(layout)) &&
                              (isSameSize || !IsNearlyRight(frame.width, frame.height));
    return sharesColours_ || keepsNumbers ? FitPlanes(frame, code) : FitPixels(PixelsOf(picture));
}

FramePtr PictureFeed::FitPixels(const Pixels& pixels) {
    if (!sharesColours_) {
        const Pixels rounded = RoundedUp(pixels);
        const FramePtr packed = NewFrame();
        packed->format = rounded.packed.pixelBytes == 4 ? AV_PIX_FMT_BGRA : AV_PIX_FMT_BGR24;
        packed->width = rounded.width;
        packed->height = rounded.height;
        packed->data[0] = const_cast<BYTE*>(rounded.packed.rows);
        packed->linesize[0] = static_cast<int>(rounded.packed.stride);
        FramePtr frame = NewPicture(form_.format, area_.width, area_.height);
        toForm_.Scale(*packed, *frame, form_.colours, form_.fieldOrder != 0);
        return frame;
    }
    const FramePtr planes = NewPicture(UsualPlanes, pixels.width, pixels.height);
    const PlanarPicture planar = PlanesOf(*planes);
    if (form_.fieldOrder == 0) {
        PackedToPlanar(pixels.packed, planar, form_.colours);
    } else {
        for (int field = 0; field < 2; ++field)
            PackedToPlanar(FieldOf(pixels.packed, field), FieldOf(planar, field), form_.colours);
    }
    return FitPlanes(*planes, form_.colours);
}

/// The samples as the encoder wants them. What fits already isn't copied.
FramePtr PictureFeed::FitPlanes(const AVFrame& picture, ColourCode code) {
    const AVPixelFormat layout = LayoutOf(picture.format), wanted = LayoutOf(form_.format);
    const bool isSameSize = picture.width == area_.width && picture.height == area_.height;
    const bool isNearlyRight = IsNearlyRight(picture.width, picture.height);
    // Fields have colours of their own, and those of a whole picture belong to lines of both.
    const bool hasFields = form_.fieldOrder != 0, wasWhole = !HasFields(picture);
    const bool keepsHeight = picture.height == area_.height || isNearlyRight;
    const bool mixesColours = hasFields && wasWhole && sharesColours_ && (SharesColours(layout) || !keepsHeight);
    const bool changesColours = mixesColours || code != form_.colours;
    if (isSameSize && layout == wanted && !changesColours) return FramePtr(CheckMedia(av_frame_clone(&picture)));

    // Colours and edges change in the usual planes, which nearly all encoders want.
    const bool isUsual = changesColours || (isNearlyRight && !isSameSize);
    const AVPixelFormat first = isUsual ? UsualPlanes : wanted;
    const bool keepsSize = isSameSize || (first == UsualPlanes && isNearlyRight);
    FramePtr frame =
        keepsSize ? NewPicture(first, picture.width, picture.height) : NewPicture(first, area_.width, area_.height);
    if (keepsSize && layout == first)
        av_image_copy(frame->data, frame->linesize, const_cast<const BYTE**>(picture.data), picture.linesize, first,
                      picture.width, picture.height);
    else
        toPlanes_.Scale(picture, *frame, code, hasFields && (!wasWhole || (keepsSize && !mixesColours)));
    if (first == UsualPlanes) {
        const PlanarPicture planar = PlanesOf(*frame);
        if (mixesColours) MixFieldColours(planar);
        ChangeColours(planar, code);
        if (keepsSize) RepeatEdges(planar);
    }
    if (first == wanted) return frame;
    FramePtr last = NewPicture(wanted, area_.width, area_.height);
    frame->width = area_.width;
    frame->height = area_.height;
    toForm_.Scale(*frame, *last, form_.colours, hasFields);
    return last;
}

void PictureFeed::ChangeColours(const PlanarPicture& picture, ColourCode code) const {
    if (form_.fieldOrder == 0) return ChangeCode(picture, code, form_.colours);
    for (int field = 0; field < 2; ++field) ChangeCode(FieldOf(picture, field), code, form_.colours);
}

/// Some encoders take even sizes alone. The colours' samples reach that far already.
void PictureFeed::RepeatEdges(const PlanarPicture& picture) const {
    BYTE* const rows = picture.planes[0];
    const std::ptrdiff_t stride = picture.strides[0];
    if (picture.width < area_.width)
        for (int y = 0; y < picture.height; ++y)
            rows[y * stride + picture.width] = rows[y * stride + picture.width - 1];
    if (picture.height < area_.height)
        std::memcpy(rows + picture.height * stride, rows + (picture.height - 1) * stride, area_.width);
}

PictureFeed::Pixels PictureFeed::PixelsOf(const BYTE* bits) {
    const bool isPlain = bitmaps_.masks == std::array<std::uint32_t, 3>{0xFF0000, 0x00FF00, 0x0000FF};
    const int width = bitmaps_.width, height = bitmaps_.height;
    if (bitmaps_.bits == 24 || (bitmaps_.bits == 32 && isPlain)) {
        const auto stride = static_cast<std::ptrdiff_t>(bitmaps_.Stride());
        return {
            {bits + bitmaps_.RowOffset(0), bitmaps_.isTopDown ? stride : -stride, bitmaps_.bits / 8}, width, height};
    }
    pixels_.resize(static_cast<std::size_t>(width) * height);
    for (int y = 0; y < height; ++y) {
        std::uint32_t* const row = pixels_.data() + static_cast<std::size_t>(y) * width;
        bitmaps_.ReadRow(bits + bitmaps_.RowOffset(y), row);
        for (int x = 0; x < width; ++x) row[x] |= 0xFF000000;
    }
    return {{reinterpret_cast<const BYTE*>(pixels_.data()), std::ptrdiff_t{width} * 4, 4}, width, height};
}

PictureFeed::Pixels PictureFeed::PixelsOf(DecodedPicture& picture) {
    const int width = picture.Width(), height = picture.Height();
    pixels_.resize(static_cast<std::size_t>(width) * height);
    auto* const bits = reinterpret_cast<BYTE*>(pixels_.data());
    if (FAILED(picture.CopyBits(bits, 32))) throw MediaFailure{AVERROR_INVALIDDATA};
    const std::ptrdiff_t stride = std::ptrdiff_t{width} * 4;
    return {{bits + (height - 1) * stride, -stride, 4}, width, height};
}

/// A copy with room behind it, where FFmpeg's scaler reads, too.
PictureFeed::Pixels PictureFeed::RoundedUp(const Pixels& pixels) {
    const bool isNearlyRight = IsNearlyRight(pixels.width, pixels.height);
    const int width = isNearlyRight ? area_.width : pixels.width, height = isNearlyRight ? area_.height : pixels.height;
    const int pixelBytes = pixels.packed.pixelBytes;
    const std::size_t stride = static_cast<std::size_t>(width) * pixelBytes,
                      used = std::size_t(pixels.width) * pixelBytes;
    rounded_.resize((stride * height + ScalerReadsBehind) / 4 + 1);
    auto* const rows = reinterpret_cast<BYTE*>(rounded_.data());
    for (int y = 0; y < height; ++y) {
        BYTE* const row = rows + y * stride;
        std::memcpy(row, pixels.packed.rows + std::min(y, pixels.height - 1) * pixels.packed.stride, used);
        if (used < stride) std::memcpy(row + used, row + used - pixelBytes, pixelBytes);
    }
    return {{rows, static_cast<std::ptrdiff_t>(stride), pixelBytes}, width, height};
}
