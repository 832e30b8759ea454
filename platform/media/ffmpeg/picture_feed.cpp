#include "platform/media/ffmpeg/picture_feed.h"

extern "C" {
#include <libavutil/pixdesc.h>
}

#include <cstring>

namespace {

constexpr DWORD UpperFieldFirst = 1;
// Encoders take rows as they are when these agree with their own.
constexpr int RowAlignment = 64;
constexpr int LineAlignment = 32;
constexpr int ScalerReadsBehind = 16;  ///< bytes after the last row of packed pixels

/// The same, or the next even one.
bool IsNearly(int size, int wanted) { return size == wanted || (size % 2 != 0 && size + 1 == wanted); }

}  // namespace

PictureForm FormFor(const AVCodecContext& encoder, DWORD fieldOrder) {
    return {encoder.width, encoder.height, encoder.pix_fmt,
            CodeOf(encoder.colorspace, encoder.color_range, encoder.pix_fmt, encoder.height), fieldOrder};
}

PictureFeed::PictureFeed(const BITMAPINFOHEADER& header, const PictureForm& form) : form_(form) {
    const auto format = FormatOfDib(reinterpret_cast<const BITMAPINFO*>(&header), DIB_RGB_COLORS, nullptr);
    if (!format || format->compression == BI_RLE4 || format->compression == BI_RLE8)
        throw MediaFailure{AVERROR(EINVAL)};
    bitmaps_ = *format;
    const AVPixFmtDescriptor& samples = *CheckMedia(av_pix_fmt_desc_get(form_.format));
    codesPlanes_ = !IsRgb(form_.format) && samples.log2_chroma_w > 0 && samples.log2_chroma_h > 0;
    const int bytes = av_image_get_buffer_size(AV_PIX_FMT_YUV420P, FFALIGN(form_.width, RowAlignment),
                                               FFALIGN(form_.height, LineAlignment), 1);
    buffers_.reset(CheckMedia(av_buffer_pool_init(CheckMedia(bytes) + RowAlignment, nullptr)));
}

/// Those that most encoders want come out of the pool.
FramePtr PictureFeed::NewPicture(AVPixelFormat format, int width, int height) {
    FramePtr frame = NewFrame();
    frame->format = format;
    frame->width = width;
    frame->height = height;
    frame->interlaced_frame = form_.fieldOrder != 0;
    if (format != AV_PIX_FMT_YUV420P || width > form_.width || height > form_.height) {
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
    frame->interlaced_frame = form_.fieldOrder != 0;
    frame->top_field_first = form_.fieldOrder == UpperFieldFirst;
    return frame;
}

FramePtr PictureFeed::NextFrame(const void* bits, std::int64_t time) {
    return Finished(*FitPixels(Read(static_cast<const BYTE*>(bits))), time);
}

FramePtr PictureFeed::NextFrame(ComPtr<DecodedPicture> picture, std::int64_t time) {
    if (!picture) throw MediaFailure{AVERROR(EINVAL)};
    if (picture.Get() != source_.Get()) {
        if (codesPlanes_ && !IsRgb(static_cast<AVPixelFormat>(picture->Frame().format))) {
            fitted_ = Fit(picture->Frame(), CodeOf(picture->Frame()));
        } else {
            const int width = picture->Width(), height = picture->Height();
            pixels_.resize(static_cast<std::size_t>(width) * height + ScalerReadsBehind / 4);
            auto* const bits = reinterpret_cast<BYTE*>(pixels_.data());
            if (FAILED(picture->CopyBits(bits, 32))) throw MediaFailure{AVERROR(ENOMEM)};
            const std::ptrdiff_t stride = width * std::ptrdiff_t{4};
            fitted_ = FitPixels({{bits + (height - 1) * stride, -stride, 4}, width, height});
        }
        source_ = std::move(picture);
    }
    return Finished(*fitted_, time);
}

FramePtr PictureFeed::FitPixels(const Pixels& pixels) {
    if (!codesPlanes_) {
        const FramePtr packed = NewFrame();
        packed->format = pixels.packed.pixelBytes == 4 ? AV_PIX_FMT_BGRA : AV_PIX_FMT_BGR24;
        packed->width = pixels.width;
        packed->height = pixels.height;
        packed->data[0] = const_cast<BYTE*>(pixels.packed.rows);
        packed->linesize[0] = static_cast<int>(pixels.packed.stride);
        return Fit(*packed, form_.colours);
    }
    const FramePtr planes = NewPicture(AV_PIX_FMT_YUV420P, pixels.width, pixels.height);
    const PlanarPicture planar = PlanesOf(*planes);
    if (form_.fieldOrder == 0) {
        PackedToPlanar(pixels.packed, planar, form_.colours);
    } else {
        for (int field = 0; field < 2; ++field)
            PackedToPlanar(FieldOf(pixels.packed, field), FieldOf(planar, field), form_.colours);
    }
    return Fit(*planes, form_.colours);
}

/// The samples as the encoder wants them. What fits already isn't copied.
FramePtr PictureFeed::Fit(const AVFrame& picture, ColourCode code) {
    constexpr AVPixelFormat usual = AV_PIX_FMT_YUV420P;
    const AVPixelFormat layout = LayoutOf(picture.format), wanted = LayoutOf(form_.format);
    const bool isSameSize = picture.width == form_.width && picture.height == form_.height;
    const bool hasFields = form_.fieldOrder != 0, wasInterlaced = picture.interlaced_frame;
    const bool sharesColours = CheckMedia(av_pix_fmt_desc_get(layout))->log2_chroma_h > 0;  // between lines
    const bool mixesFields = sharesColours && wasInterlaced != hasFields && picture.height == form_.height;
    const bool changesColours = mixesFields || code != form_.colours;
    if (isSameSize && layout == wanted && !changesColours) return FramePtr(CheckMedia(av_frame_clone(&picture)));

    // Colours change in the usual planes, which nearly all encoders want.
    const AVPixelFormat first = changesColours ? usual : wanted;
    const bool keepsSize = isSameSize || (first == usual && IsNearly(picture.width, form_.width) &&
                                          IsNearly(picture.height, form_.height));
    FramePtr frame =
        keepsSize ? NewPicture(first, picture.width, picture.height) : NewPicture(first, form_.width, form_.height);
    if (keepsSize && layout == first)
        av_image_copy(frame->data, frame->linesize, const_cast<const BYTE**>(picture.data), picture.linesize, first,
                      picture.width, picture.height);
    else
        toPlanes_.Scale(picture, *frame, code, hasFields && (wasInterlaced || keepsSize));
    if (first == usual) {
        const PlanarPicture planar = PlanesOf(*frame);
        if (mixesFields) MixFieldColours(planar);
        if (!hasFields) {
            ChangeCode(planar, code, form_.colours);
        } else {
            for (int field = 0; field < 2; ++field) ChangeCode(FieldOf(planar, field), code, form_.colours);
        }
        if (keepsSize) RepeatEdges(planar);
    }
    if (first == wanted) return frame;
    FramePtr last = NewPicture(wanted, form_.width, form_.height);
    frame->width = form_.width;
    frame->height = form_.height;
    toForm_.Scale(*frame, *last, form_.colours, hasFields);
    return last;
}

/// Some encoders take even sizes alone. The colours' samples reach that far already.
void PictureFeed::RepeatEdges(const PlanarPicture& picture) const {
    BYTE* const rows = picture.planes[0];
    const std::ptrdiff_t stride = picture.strides[0];
    if (picture.width < form_.width)
        for (int y = 0; y < picture.height; ++y)
            rows[y * stride + picture.width] = rows[y * stride + picture.width - 1];
    if (picture.height < form_.height)
        std::memcpy(rows + picture.height * stride, rows + (picture.height - 1) * stride, form_.width);
}

PictureFeed::Pixels PictureFeed::Read(const BYTE* bits) {
    const bool isPlain = bitmaps_.masks == std::array<std::uint32_t, 3>{0xFF0000, 0x00FF00, 0x0000FF};
    const bool isReadable = bitmaps_.bits == 24 || (bitmaps_.bits == 32 && isPlain);
    const std::size_t width = bitmaps_.width, height = bitmaps_.height;
    if (!isReadable) {
        pixels_.resize(width * height + ScalerReadsBehind / 4);
        for (std::size_t y = 0; y < height; ++y) {
            std::uint32_t* const row = pixels_.data() + y * width;
            bitmaps_.ReadRow(bits + bitmaps_.RowOffset(static_cast<int>(y)), row);
            for (std::size_t x = 0; x < width; ++x) row[x] |= 0xFF000000;
        }
        return {{reinterpret_cast<const BYTE*>(pixels_.data()), static_cast<std::ptrdiff_t>(width * 4), 4},
                bitmaps_.width,
                bitmaps_.height};
    }
    if (!codesPlanes_) {
        pixels_.resize((bitmaps_.Size() + ScalerReadsBehind) / 4 + 1);
        std::memcpy(pixels_.data(), bits, bitmaps_.Size());
        bits = reinterpret_cast<const BYTE*>(pixels_.data());
    }
    const auto stride = static_cast<std::ptrdiff_t>(bitmaps_.Stride());
    return {{bits + bitmaps_.RowOffset(0), bitmaps_.isTopDown ? stride : -stride, bitmaps_.bits / 8},
            bitmaps_.width,
            bitmaps_.height};
}
