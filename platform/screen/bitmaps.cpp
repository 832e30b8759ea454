#include <algorithm>
#include <cstdlib>

#include "platform/screen/device_context.h"

namespace {

bool IsUsableSize(int width, int height) {
    return width > 0 && height > 0 && width <= MaximumSide && height <= MaximumSide;
}

HBITMAP NewBitmap(std::shared_ptr<Surface> surface, bool isOneBit) {
    const auto bitmap = std::make_shared<BitmapObject>();
    bitmap->surface = std::move(surface);
    bitmap->isOneBit = isOneBit;
    return NewObjectHandle<HBITMAP>(bitmap);
}

/// What a one-bit picture makes of another: black and white, nearest first.
void MakeOneBit(Surface& surface) {
    for (int y = 0; y < surface.Height() * surface.Scale(); ++y)
        for (int x = 0; x < surface.Stride(); ++x) surface.Row(y)[x] = BlackOrWhite(surface.Row(y)[x]);
}

/// A DIB header for a bitmap's own rows, which are padded to 16 bits and run from the top down.
DibFormat FormatOfBitmapData(int width, int height, UINT bits) {
    DibFormat format;
    format.width = width;
    format.height = height;
    format.isTopDown = true;
    format.bits = static_cast<int>(bits);
    format.colours[1] = WhitePixel;
    format.colourCount = bits <= 8 ? 1 << bits : 0;
    if (bits == 16) {
        format.compression = BI_BITFIELDS;
        format.masks = {0xF800, 0x07E0, 0x001F};
    }
    return format;
}

/// The rows `start` to `start + lines` of a picture, counted in the order in which they are stored, with a format
/// for only these.
struct StoredLines {
    DibFormat format;
    int top = 0;  ///< where they lie in the whole picture, from its top
};
std::optional<StoredLines> LinesOf(const DibFormat& whole, UINT start, UINT lines) {
    if (start >= static_cast<UINT>(whole.height)) return std::nullopt;
    StoredLines part{whole};
    part.format.height = static_cast<int>(std::min(lines, whole.height - start));
    part.top = whole.isTopDown ? static_cast<int>(start) : whole.height - static_cast<int>(start) - part.format.height;
    return part.format.height > 0 ? std::optional(part) : std::nullopt;
}

}  // namespace

HBITMAP CreateBitmap(int width, int height, UINT planes, UINT bits, const void* data) {
    if (width == 0 || height == 0) width = height = 1;
    bits *= planes;
    if (!IsUsableSize(width, height) || (bits != 1 && bits != 16 && bits != 24 && bits != 32)) return nullptr;
    auto surface = std::make_shared<Surface>(width, height);
    if (data) {
        const DibFormat format = FormatOfBitmapData(width, height, bits);
        const std::size_t stride = (static_cast<std::size_t>(width) * bits + 15) / 16 * 2;
        for (int y = 0; y < height; ++y) format.ReadRow(static_cast<const BYTE*>(data) + stride * y, surface->Row(y));
    }
    return NewBitmap(std::move(surface), bits == 1);
}

HBITMAP CreateCompatibleBitmap(HDC handle, int width, int height) {
    const auto dc = FindDeviceContext(handle);
    if (!dc) return nullptr;
    if (width == 0 || height == 0) return CreateBitmap(1, 1, 1, 1, nullptr);
    if (!IsUsableSize(width, height)) return nullptr;
    return NewBitmap(std::make_shared<Surface>(width, height, dc->Scale()), dc->IsOneBit());
}

HBITMAP CreateDIBitmap(HDC dc, const BITMAPINFOHEADER* header, DWORD flags, const void* bits, const BITMAPINFO* info,
                       UINT usage) {
    if (!header) return nullptr;
    const HBITMAP bitmap = CreateCompatibleBitmap(dc, header->biWidth, std::abs(header->biHeight));
    if (!bitmap || !(flags & CBM_INIT) || !bits) return bitmap;
    if (SetDIBits(dc, bitmap, 0, static_cast<UINT>(std::abs(header->biHeight)), bits, info, usage) != 0) return bitmap;
    DeleteObject(bitmap);
    return nullptr;
}

int GetDIBits(HDC, HBITMAP handle, UINT start, UINT lines, void* bits, BITMAPINFO* info, UINT) {
    const auto bitmap = FindObject<BitmapObject>(handle);
    if (!bitmap || !info) return 0;
    const Surface& surface = *bitmap->surface;
    BITMAPINFOHEADER& header = info->bmiHeader;
    if (!bits) {
        if (header.biBitCount == 0) {
            header = {sizeof(BITMAPINFOHEADER), surface.Width(), surface.Height(), 1,
                      static_cast<WORD>(bitmap->isOneBit ? 1 : 32)};
        }
        header.biSizeImage = static_cast<DWORD>((static_cast<std::size_t>(surface.Width()) * header.biBitCount + 31) /
                                                32 * 4 * surface.Height());
        return surface.Height();
    }
    if (bitmap->isOneBit && header.biBitCount == 1) {
        info->bmiColors[0] = {};
        (&info->bmiColors[0])[1] = {0xFF, 0xFF, 0xFF, 0};
    }
    const std::optional<DibFormat> format = FormatOfDib(info);
    const std::optional<StoredLines> part = format ? LinesOf(*format, start, lines) : std::nullopt;
    if (!part) return 0;
    std::vector<std::uint32_t> row(part->format.width);
    for (int y = 0; y < part->format.height; ++y) {
        if (part->top + y >= surface.Height()) break;
        for (int x = 0; x < std::min(part->format.width, surface.Width()); ++x)
            row[x] = surface.PixelAt(x, part->top + y);
        part->format.WriteRow(static_cast<BYTE*>(bits) + part->format.RowOffset(y), row.data(), 0, part->format.width);
    }
    return part->format.height;
}

int SetDIBits(HDC, HBITMAP handle, UINT start, UINT lines, const void* bits, const BITMAPINFO* info, UINT) {
    const auto bitmap = FindObject<BitmapObject>(handle);
    const std::optional<DibFormat> format = FormatOfDib(info);
    const std::optional<StoredLines> part = format ? LinesOf(*format, start, lines) : std::nullopt;
    if (!bitmap || !part) return 0;
    const std::shared_ptr<Surface> source = SurfaceFromDib(part->format, bits);
    if (bitmap->isOneBit) MakeOneBit(*source);

    Surface& surface = *bitmap->surface;
    const int scale = surface.Scale();
    const RECT area = Common({0, part->top, part->format.width, part->top + part->format.height},
                             {0, 0, surface.Width(), surface.Height()});
    for (int y = area.top * scale; y < area.bottom * scale; ++y)
        for (int x = 0; x < area.right * scale; ++x) surface.Row(y)[x] = source->Row(y / scale - part->top)[x / scale];
    return part->format.height;
}
