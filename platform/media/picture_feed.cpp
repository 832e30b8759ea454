#include "platform/media/picture_feed.h"

namespace {

constexpr DWORD UpperFieldFirst = 1;
constexpr int HighestStandardLines = 576;
// Encoders take rows as they are when these agree with their own.
constexpr int RowAlignment = 64;
constexpr int LineAlignment = 32;

}  // namespace

PictureFeed::PictureFeed(const BITMAPINFOHEADER& header, DWORD fieldOrder) : fieldOrder_(fieldOrder) {
    const auto format = FormatOfDib(reinterpret_cast<const BITMAPINFO*>(&header), DIB_RGB_COLORS, nullptr);
    if (!format || format->compression == BI_RLE4 || format->compression == BI_RLE8)
        throw MediaFailure{AVERROR(EINVAL)};
    format_ = *format;
    const std::size_t luma =
        static_cast<std::size_t>(FFALIGN(Width(), RowAlignment)) * FFALIGN(Height(), LineAlignment);
    buffers_.reset(CheckMedia(av_buffer_pool_init(luma * 3 / 2 + RowAlignment, nullptr)));
}

FramePtr PictureFeed::NextFrame(const void* bits) {
    FramePtr frame = NewFrame();
    frame->format = AV_PIX_FMT_YUV420P;
    frame->width = Width();
    frame->height = Height();
    frame->pts = count_++;
    frame->interlaced_frame = fieldOrder_ != 0;
    frame->top_field_first = fieldOrder_ == UpperFieldFirst;
    frame->buf[0] = CheckMedia(av_buffer_pool_get(buffers_.get()));
    const int stride = FFALIGN(Width(), RowAlignment);
    const int lines = FFALIGN(Height(), LineAlignment);
    frame->linesize[0] = stride;
    frame->linesize[1] = frame->linesize[2] = stride / 2;
    frame->data[0] = frame->buf[0]->data;
    frame->data[1] = frame->data[0] + static_cast<std::size_t>(stride) * lines;
    frame->data[2] = frame->data[1] + static_cast<std::size_t>(stride / 2) * (lines / 2);

    const PackedPicture<const BYTE> packed = Packed(static_cast<const BYTE*>(bits));
    const PlanarPicture planar{{frame->data[0], frame->data[1], frame->data[2]},
                               {frame->linesize[0], frame->linesize[1], frame->linesize[2]},
                               Width(),
                               Height()};
    const ColourMatrix matrix = Height() > HighestStandardLines ? ColourMatrix::Bt709 : ColourMatrix::Bt601;
    if (fieldOrder_ == 0) {
        PackedToPlanar(packed, planar, matrix);
    } else {
        for (int field = 0; field < 2; ++field) PackedToPlanar(FieldOf(packed, field), FieldOf(planar, field), matrix);
    }
    return frame;
}

PackedPicture<const BYTE> PictureFeed::Packed(const BYTE* bits) {
    const bool isPlain = format_.masks == std::array<std::uint32_t, 3>{0xFF0000, 0x00FF00, 0x0000FF};
    if (format_.bits == 24 || (format_.bits == 32 && isPlain)) {
        const auto stride = static_cast<std::ptrdiff_t>(format_.Stride());
        return {bits + format_.RowOffset(0), format_.isTopDown ? stride : -stride, format_.bits / 8};
    }
    pixels_.resize(static_cast<std::size_t>(Width()) * Height());
    for (int y = 0; y < Height(); ++y)
        format_.ReadRow(bits + format_.RowOffset(y), pixels_.data() + static_cast<std::size_t>(y) * Width());
    return {reinterpret_cast<const BYTE*>(pixels_.data()), Width() * std::ptrdiff_t{4}, 4};
}

void SetAspectCode(std::span<BYTE> picture, LONG code) {
    constexpr BYTE sequenceHeader[] = {0x00, 0x00, 0x01, 0xB3};
    if (picture.size() < 8 || !std::equal(std::begin(sequenceHeader), std::end(sequenceHeader), picture.begin()))
        return;
    if (code >= 1 && code <= 14) picture[7] = static_cast<BYTE>(code << 4 | (picture[7] & 0x0F));
}
