#include <algorithm>
#include <cstring>
#include <optional>
#include <span>

#include "platform/base/resource.h"
#include "platform/screen/device_context.h"
#include "platform/screen/icon_objects.h"

// Bitmaps, icons and cursors from the resources of modules, and the system's own.

namespace {

constexpr int IconSize = 32;

std::span<const BYTE> BytesOf(HRSRC resource) {
    const auto* data = static_cast<const BYTE*>(LockResource(LoadResource(nullptr, resource)));
    return {data, data ? SizeofResource(nullptr, resource) : 0};
}

std::span<const BYTE> ResourceBytes(HMODULE module, LPCSTR name, LPCSTR type) {
    return BytesOf(FindResource(module, name, type));
}

template <typename T>
std::optional<T> Read(std::span<const BYTE> bytes, std::size_t offset) {
    if (offset > bytes.size() || bytes.size() - offset < sizeof(T)) return std::nullopt;
    T value;
    std::memcpy(&value, bytes.data() + offset, sizeof(T));
    return value;
}

/// How a stored picture lies, and what follows its header and colours.
struct StoredPicture {
    DibFormat format;
    std::span<const BYTE> bits;
};

std::optional<StoredPicture> PictureIn(std::span<const BYTE> bytes) {
    const auto start = StartOfBits(bytes);
    if (!start || *start > bytes.size()) return std::nullopt;
    const auto format = FormatOfDib(reinterpret_cast<const BITMAPINFO*>(bytes.data()));
    return format ? std::optional<StoredPicture>({*format, bytes.subspan(*start)}) : std::nullopt;
}

/// None when rows are missing.
std::optional<StoredPicture> WholePictureIn(std::span<const BYTE> bytes) {
    constexpr std::size_t MostPixelsInAByte = 128;  // of run-length coding: 255 in 2 bytes
    const auto stored = PictureIn(bytes);
    if (!stored) return std::nullopt;
    const DibFormat& format = stored->format;
    const bool isPacked = format.compression == BI_RLE4 || format.compression == BI_RLE8;
    const std::size_t size = isPacked ? format.packedSize : format.Size();
    const std::size_t pixels = static_cast<std::size_t>(format.width) * format.height;
    if (stored->bits.size() < size || (isPacked && pixels / MostPixelsInAByte > size)) return std::nullopt;
    return stored;
}

std::uint32_t Premultiplied(std::uint32_t pixel) {
    const std::uint32_t opacity = pixel >> 24;
    const auto channel = [&](int shift) { return ((pixel >> shift & 0xFF) * opacity + 127) / 255 << shift; };
    return opacity << 24 | channel(16) | channel(8) | channel(0);
}

/// One size of an icon. Its header tells twice the height, since a mask of one bit a pixel follows the picture.
std::optional<IconImage> IconPictureIn(std::span<const BYTE> bytes) {
    auto stored = PictureIn(bytes);
    if (!stored || stored->format.isTopDown || stored->format.compression != BI_RGB) return std::nullopt;
    DibFormat& format = stored->format;
    format.height /= 2;
    DibFormat mask{.width = format.width, .height = format.height, .bits = 1};
    mask.colours[1] = WhitePixel;
    if (format.height == 0 || stored->bits.size() < format.Size() + mask.Size()) return std::nullopt;

    IconImage image{{format.width, format.height}, 1, {}, {}};
    image.pixels.resize(static_cast<std::size_t>(format.width) * format.height);
    std::vector<std::uint32_t> maskRow(format.width);
    bool hasOpacity = false;
    for (int y = 0; y < format.height; ++y) {
        std::uint32_t* row = image.pixels.data() + static_cast<std::size_t>(y) * format.width;
        const BYTE* data = stored->bits.data() + format.RowOffset(y);
        if (format.bits == 32)
            std::memcpy(row, data, format.Stride());
        else
            format.ReadRow(data, row);
        hasOpacity |= std::any_of(row, row + format.width, [](std::uint32_t pixel) { return pixel >> 24 != 0; });
    }
    if (hasOpacity) {
        std::transform(image.pixels.begin(), image.pixels.end(), image.pixels.begin(), Premultiplied);
        return image;
    }
    for (int y = 0; y < format.height; ++y) {
        mask.ReadRow(stored->bits.data() + format.Size() + mask.RowOffset(y), maskRow.data());
        for (int x = 0; x < format.width; ++x)
            if (maskRow[x] == BlackPixel) image.pixels[static_cast<std::size_t>(y) * format.width + x] |= 0xFF000000;
    }
    return image;
}

// The group lists the sizes: 3 words, then 14 bytes for each, the last 2 of which are the picture's number.
constexpr std::size_t GroupHeaderSize = 6, GroupEntrySize = 14, GroupEntryNumber = 12;

HICON LoadPictureGroup(HMODULE module, LPCSTR name, bool isCursor, SIZE size) {
    const auto group = ResourceBytes(module, name, isCursor ? RT_GROUP_CURSOR : RT_GROUP_ICON);
    const auto icon = std::make_shared<IconObject>();
    icon->isCursor = isCursor;
    for (int i = 0; i < Read<WORD>(group, 4).value_or(0); ++i) {
        const auto number = Read<WORD>(group, GroupHeaderSize + i * GroupEntrySize + GroupEntryNumber);
        if (!number) break;
        auto picture = ResourceBytes(module, MAKEINTRESOURCE(*number), isCursor ? RT_CURSOR : RT_ICON);
        POINT hotspot{};
        if (isCursor) {
            const auto x = Read<WORD>(picture, 0), y = Read<WORD>(picture, 2);
            if (!y) continue;
            hotspot = {*x, *y};
            picture = picture.subspan(4);
        }
        if (auto image = IconPictureIn(picture)) {
            image->hotspot = hotspot;
            icon->images.push_back(std::move(*image));
        }
    }
    if (icon->images.empty()) return nullptr;
    icon->size = size;
    // Cursors keep the size in which they were drawn; their larger pictures are for larger scales.
    if (size.cx == 0)
        icon->size = std::min_element(icon->images.begin(), icon->images.end(), [](const auto& a, const auto& b) {
                         return a.size.cx < b.size.cx;
                     })->size;
    return NewObjectHandle<HICON>(icon);
}

bool IsBlackAndWhite(const DibFormat& format) {
    return format.bits == 1 && format.colours[0] == BlackPixel && format.colours[1] == WhitePixel;
}

int SystemNumber(LPCSTR name) { return IS_INTRESOURCE(name) ? static_cast<int>(reinterpret_cast<UINT_PTR>(name)) : 0; }

}  // namespace

std::shared_ptr<Surface> ScaledTwinOf(const void* info, int scale) {
    const HRSRC twin = scale > 1 ? FindScaledBitmap(info, scale) : nullptr;
    const auto stored = twin ? WholePictureIn(BytesOf(twin)) : std::nullopt;
    if (!stored || stored->format.width % scale != 0 || stored->format.height % scale != 0) return nullptr;
    const DibFormat& format = stored->format;
    auto surface = std::make_shared<Surface>(format.width / scale, format.height / scale, scale);
    for (int y = 0; y < format.height; ++y) format.ReadRow(stored->bits.data() + format.RowOffset(y), surface->Row(y));
    return surface;
}

HBITMAP BitmapFromPackedDib(const void* dib, std::size_t size) {
    const auto stored = WholePictureIn({static_cast<const BYTE*>(dib), size});
    if (!stored) return nullptr;
    const auto bitmap = std::make_shared<BitmapObject>();
    bitmap->surface = ScaledTwinOf(dib, ScreenScale());
    if (!bitmap->surface) bitmap->surface = SurfaceFromDib(stored->format, stored->bits.data());
    bitmap->isOneBit = IsBlackAndWhite(stored->format);
    return NewObjectHandle<HBITMAP>(bitmap);
}

HBITMAP LoadBitmap(HINSTANCE module, LPCSTR name) {
    const std::span<const BYTE> bytes = ResourceBytes(module, name, RT_BITMAP);
    return BitmapFromPackedDib(bytes.data(), bytes.size());
}

HICON LoadIcon(HINSTANCE module, LPCSTR name) {
    return module ? LoadPictureGroup(module, name, false, {IconSize, IconSize}) : SystemIcon(SystemNumber(name));
}

HCURSOR LoadCursor(HINSTANCE module, LPCSTR name) {
    return module ? LoadPictureGroup(module, name, true, {}) : SystemCursor(SystemNumber(name));
}

HANDLE LoadImage(HINSTANCE module, LPCSTR name, UINT type, int width, int height, UINT) {
    if (type == IMAGE_BITMAP) return LoadBitmap(module, name);
    if (width == 0 || height == 0) return type == IMAGE_ICON ? LoadIcon(module, name) : LoadCursor(module, name);
    return LoadPictureGroup(module, name, type == IMAGE_CURSOR, {width, height});
}
