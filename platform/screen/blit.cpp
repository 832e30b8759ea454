#include "platform/screen/blit.h"

#include <algorithm>
#include <cstdlib>

namespace {

/// Which source pixels make up each destination pixel along one axis: one when copying or enlarging, several when
/// a one-bit picture is made smaller and no line may get lost.
class AxisMap {
public:
    /// `destination` and `source` are lengths in pixels; a negative one runs backwards.
    AxisMap(int destinationStart, int destination, int sourceStart, int source)
        : start_(destination < 0 ? destinationStart + destination : destinationStart),
          length_(std::abs(destination)),
          sourceStart_(source < 0 ? sourceStart + source : sourceStart),
          sourceLength_(std::abs(source)),
          isMirrored_((destination < 0) != (source < 0)) {}

    int Start() const { return start_; }
    int End() const { return start_ + length_; }
    bool IsPlain() const { return length_ == sourceLength_ && !isMirrored_; }
    int At(int place) const { return static_cast<int>(sourceStart_ + First(place - start_)); }
    /// One past the last pixel that belongs to a place.
    int EndAt(int place) const {
        const std::int64_t next = isMirrored_ ? First(place - start_ - 1) : First(place - start_ + 1);
        return static_cast<int>(std::max(sourceStart_ + next, std::int64_t{At(place)} + 1));
    }

private:
    std::int64_t First(std::int64_t offset) const {
        if (isMirrored_) offset = length_ - 1 - offset;
        return offset * sourceLength_ / length_;
    }

    int start_, length_;
    int sourceStart_, sourceLength_;
    bool isMirrored_;
};

Placement ToPixels(const Placement& place, int scale) {
    return {place.x * scale, place.y * scale, place.width * scale, place.height * scale};
}

/// All source pixels of one place together: with BLACKONWHITE a black one wins, else a white one.
std::uint32_t MergedPixel(const Surface& source, const AxisMap& columns, const AxisMap& rows, int x, int y, int mode) {
    const int right = std::min(columns.EndAt(x), source.Stride());
    const int bottom = std::min(rows.EndAt(y), source.Height() * source.Scale());
    std::uint32_t merged = mode == BLACKONWHITE ? WhitePixel : BlackPixel;
    for (int row = rows.At(y); row < bottom; ++row)
        for (int column = columns.At(x); column < right; ++column)
            merged = mode == BLACKONWHITE ? merged & source.Row(row)[column] : merged | source.Row(row)[column];
    return merged;
}

}  // namespace

std::uint32_t PixelConversion::Convert(std::uint32_t pixel) const {
    switch (kind) {
        case Kind::None:
            return pixel;
        case Kind::OneBitToColour:
            return pixel == BlackPixel ? zero : one;
        case Kind::ColourToOneBit:
            return pixel == one ? WhitePixel : BlackPixel;
    }
    return pixel;
}

void Transfer(Drawing& drawing, const Placement& to, const Surface& source, const Placement& from,
              const PixelConversion& conversion, RasterOperation operation) {
    DeviceContext& dc = *drawing;
    if (to.width == 0 || to.height == 0 || from.width == 0 || from.height == 0 || !dc.surface) return;
    const bool isWithinItself = &source == dc.surface.get();
    // One visible part may be the source of the next.
    if (isWithinItself && dc.ClipBoxes().size() > 1)
        return Transfer(drawing, to, Surface(source), from, conversion, operation);
    const int scale = dc.Scale();
    const Placement target = ToPixels(to, scale), origin = ToPixels(from, source.Scale());
    const AxisMap columns(target.x, target.width, origin.x, origin.width);
    const AxisMap rows(target.y, target.height, origin.y, origin.height);
    const int sourceWidth = source.Stride(), sourceHeight = source.Height() * source.Scale();
    const int mode = dc.state.stretchMode;
    const bool mergesLines =
        (mode == BLACKONWHITE || mode == WHITEONBLACK) && conversion.kind == PixelConversion::Kind::OneBitToColour &&
        (std::abs(target.width) < std::abs(origin.width) || std::abs(target.height) < std::abs(origin.height));
    const bool isDirect = columns.IsPlain() && conversion.kind == PixelConversion::Kind::None;

    const Ink ink = operation.UsesPattern() ? drawing.InkOf(dc.state.brush.object.get()) : Ink{};
    const RECT area{columns.Start() / scale, rows.Start() / scale, columns.End() / scale, rows.End() / scale};
    thread_local std::vector<std::uint32_t> line, pattern;

    drawing.ForEachVisible(area, [&](const RECT& part) {
        RECT pixels = Scaled(part, scale);
        // Where the source has no pixels the destination stays.
        const auto hasColumn = [&](int x) { return columns.At(x) >= 0 && columns.At(x) < sourceWidth; };
        while (pixels.left < pixels.right && !hasColumn(pixels.left)) ++pixels.left;
        while (pixels.left < pixels.right && !hasColumn(pixels.right - 1)) --pixels.right;
        const int width = pixels.right - pixels.left;
        if (width <= 0) return;
        line.resize(width);
        pattern.assign(width, ink.pixel);

        // A picture that is moved within itself is read before it is overwritten.
        const bool isUpwards = isWithinItself && rows.At(pixels.top) < pixels.top;
        for (int i = 0; i < pixels.bottom - pixels.top; ++i) {
            const int y = isUpwards ? pixels.bottom - 1 - i : pixels.top + i;
            const int sourceY = rows.At(y);
            if (sourceY < 0 || sourceY >= sourceHeight) continue;
            std::uint32_t* const destination = dc.surface->Row(y) + pixels.left;
            const std::uint32_t* const sourceRow = source.Row(sourceY);
            const std::uint32_t* used = sourceRow + (isDirect ? columns.At(pixels.left) : 0);
            if (!isDirect || (isWithinItself && !operation.CopiesSource())) {
                for (int x = 0; x < width; ++x) {
                    const int column = pixels.left + x;
                    line[x] = conversion.Convert(mergesLines ? MergedPixel(source, columns, rows, column, y, mode)
                                                             : sourceRow[columns.At(column)]);
                }
                used = line.data();
            }
            if (!ink.cells.empty())
                for (int x = 0; x < width; ++x) pattern[x] = ink.At((pixels.left + x) / scale, y / scale);
            operation.Apply(destination, used, pattern.data(), width);
        }
    });
}

BOOL StretchBlt(HDC handle, int x, int y, int width, int height, HDC sourceHandle, int sourceX, int sourceY,
                int sourceWidth, int sourceHeight, DWORD code) {
    const RasterOperation operation(code);
    if (!operation.UsesSource()) return PatBlt(handle, x, y, width, height, code);
    Drawing drawing(handle);
    const Drawing source(sourceHandle);
    if (!drawing || !source) return FALSE;
    const POINT to = drawing->ToSurface(x, y);
    POINT from = source->ToSurface(sourceX, sourceY);
    std::shared_ptr<const Surface> pixels = source->surface;
    if (!pixels) {
        RECT area = InOrder(from.x, from.y, from.x + sourceWidth, from.y + sourceHeight);
        pixels = ReadScreen(area);
        from = {from.x - area.left, from.y - area.top};
    }
    if (!pixels) return TRUE;

    PixelConversion conversion;
    if (source->IsOneBit() && !drawing->IsOneBit())
        conversion = {PixelConversion::Kind::OneBitToColour, PixelOf(drawing->state.textColour),
                      PixelOf(drawing->state.backColour)};
    else if (!source->IsOneBit() && drawing->IsOneBit())
        conversion = {PixelConversion::Kind::ColourToOneBit, 0, PixelOf(source->state.backColour)};

    Transfer(drawing, {to.x, to.y, width, height}, *pixels, {from.x, from.y, sourceWidth, sourceHeight}, conversion,
             operation);
    return TRUE;
}

BOOL BitBlt(HDC dc, int x, int y, int width, int height, HDC source, int sourceX, int sourceY, DWORD operation) {
    return StretchBlt(dc, x, y, width, height, source, sourceX, sourceY, width, height, operation);
}

BOOL PatBlt(HDC handle, int x, int y, int width, int height, DWORD operation) {
    Drawing drawing(handle);
    if (!drawing) return FALSE;
    drawing.Fill(drawing->ToSurface(InOrder(x, y, x + width, y + height)),
                 drawing.InkOf(drawing->state.brush.object.get()), RasterOperation(operation));
    return TRUE;
}

int StretchDIBits(HDC handle, int x, int y, int width, int height, int sourceX, int sourceY, int sourceWidth,
                  int sourceHeight, const void* bits, const BITMAPINFO* info, UINT, DWORD operation) {
    Drawing drawing(handle);
    if (!drawing || !bits) return 0;
    const std::optional<DibFormat> format = FormatOfDib(info);
    if (!format) return 0;
    std::shared_ptr<Surface> source = ScaledTwinOf(info, drawing->Scale());
    if (!source) source = SurfaceFromDib(*format, bits);
    PixelConversion conversion;
    if (drawing->IsOneBit())
        conversion = {PixelConversion::Kind::ColourToOneBit, 0, PixelOf(drawing->state.backColour)};
    const POINT to = drawing->ToSurface(x, y);
    // The part of the source is counted from the first stored row: the bottom one, unless the rows run down.
    if (!format->isTopDown) sourceY = format->height - sourceY - sourceHeight;
    Transfer(drawing, {to.x, to.y, width, height}, *source, {sourceX, sourceY, sourceWidth, sourceHeight}, conversion,
             RasterOperation(operation));
    return format->height;
}
