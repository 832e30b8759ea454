#include "platform/screen/dib_format.h"

#include <bit>
#include <cstdlib>
#include <cstring>
#include <limits>

#include "platform/screen/drawing_objects.h"
#include "platform/screen/pixels.h"

namespace {

template <typename T>
T ReadAt(const BYTE* data) {
    T value;
    std::memcpy(&value, data, sizeof(value));
    return value;
}

// A field of 5 or 6 bits fills the whole range of 8.
std::uint32_t Widened(std::uint32_t value, std::uint32_t mask) {
    if (mask == 0) return 0;
    const std::uint32_t largest = mask >> std::countr_zero(mask);
    return static_cast<std::uint32_t>((std::uint64_t{(value & mask) >> std::countr_zero(mask)} * 255 + largest / 2) /
                                      largest);
}

std::uint32_t Narrowed(std::uint32_t channel, std::uint32_t mask) {
    if (mask == 0) return 0;
    const std::uint64_t largest = mask >> std::countr_zero(mask);
    return static_cast<std::uint32_t>((channel * largest + 127) / 255) << std::countr_zero(mask);
}

void ReadColours(DibFormat& format, const BYTE* table, int entrySize) {
    for (int i = 0; i < format.colourCount; ++i) {
        const BYTE* entry = table + entrySize * i;
        format.colours[i] = entry[2] << 16 | entry[1] << 8 | entry[0];
    }
}

std::optional<DibFormat> FormatOfCoreDib(const BITMAPCOREHEADER& header) {
    DibFormat format;
    format.width = header.bcWidth;
    format.height = header.bcHeight;
    format.bits = header.bcBitCount;
    if (format.width == 0 || format.height == 0) return std::nullopt;
    if (format.bits != 1 && format.bits != 4 && format.bits != 8 && format.bits != 24) return std::nullopt;
    format.colourCount = format.bits <= 8 ? 1 << format.bits : 0;
    ReadColours(format, reinterpret_cast<const BYTE*>(&header + 1), sizeof(RGBTRIPLE));
    return format;
}

int NearestColour(const DibFormat& format, std::uint32_t pixel) {
    int nearest = 0;
    int smallest = std::numeric_limits<int>::max();
    for (int i = 0; i < format.colourCount && smallest != 0; ++i) {
        int distance = 0;
        for (const int shift : {0, 8, 16}) {
            const int difference =
                static_cast<int>(format.colours[i] >> shift & 0xFF) - static_cast<int>(pixel >> shift & 0xFF);
            distance += difference * difference;
        }
        if (distance < smallest) {
            smallest = distance;
            nearest = i;
        }
    }
    return nearest;
}

// Run-length coding: pairs of count and value; a count of 0 leads an escape. Rows run from the bottom up.
std::shared_ptr<Surface> Unpack(const DibFormat& format, const BYTE* data) {
    auto surface = std::make_shared<Surface>(format.width, format.height);
    const BYTE* const end = data + format.packedSize;
    int x = 0, y = format.height - 1;
    const auto put = [&](int index) {
        if (x >= 0 && x < format.width && y >= 0) surface->Row(y)[x] = format.colours[index];
        ++x;
    };
    const auto nibble = [&](BYTE value, int i) { return i % 2 == 0 ? value >> 4 : value & 0x0F; };
    const bool isPairs = format.compression == BI_RLE4;
    while (end - data >= 2 && y >= 0) {
        const int count = data[0];
        const BYTE value = data[1];
        data += 2;
        if (count > 0) {
            for (int i = 0; i < count; ++i) put(isPairs ? nibble(value, i) : value);
        } else if (value == 0) {
            x = 0;
            --y;
        } else if (value == 1) {
            break;
        } else if (value == 2) {
            if (end - data < 2) break;
            x += data[0];
            y -= data[1];
            data += 2;
        } else {
            const int bytes = isPairs ? (value + 1) / 2 : value;
            if (end - data < bytes) break;
            for (int i = 0; i < value; ++i) put(isPairs ? nibble(data[i / 2], i) : data[i]);
            data += std::min<std::ptrdiff_t>(bytes + bytes % 2, end - data);
        }
    }
    return surface;
}

std::size_t ColoursOf(DWORD bitsPerPixel) { return bitsPerPixel <= 8 ? std::size_t{1} << bitsPerPixel : 0; }

}  // namespace

std::optional<std::size_t> StartOfBits(std::span<const BYTE> bytes) {
    constexpr std::size_t MaskBytes = 3 * sizeof(DWORD);
    if (bytes.size() < sizeof(BITMAPCOREHEADER)) return std::nullopt;
    const auto core = ReadAt<BITMAPCOREHEADER>(bytes.data());
    if (core.bcSize == sizeof(BITMAPCOREHEADER))
        return sizeof(BITMAPCOREHEADER) + ColoursOf(core.bcBitCount) * sizeof(RGBTRIPLE);
    if (core.bcSize < sizeof(BITMAPINFOHEADER) || bytes.size() < sizeof(BITMAPINFOHEADER)) return std::nullopt;
    const auto header = ReadAt<BITMAPINFOHEADER>(bytes.data());
    const std::size_t colours = header.biClrUsed != 0 ? header.biClrUsed : ColoursOf(header.biBitCount);
    // The longer headers hold the masks as fields of their own.
    const bool hasMasks = header.biCompression == BI_BITFIELDS && header.biSize < sizeof(BITMAPINFOHEADER) + MaskBytes;
    return header.biSize + colours * sizeof(RGBQUAD) + (hasMasks ? MaskBytes : 0);
}

std::optional<DibFormat> FormatOfDib(const BITMAPINFO* info) {
    if (!info) return std::nullopt;
    if (info->bmiHeader.biSize == sizeof(BITMAPCOREHEADER))
        return FormatOfCoreDib(*reinterpret_cast<const BITMAPCOREHEADER*>(info));
    const BITMAPINFOHEADER& header = info->bmiHeader;
    if (header.biSize < sizeof(BITMAPINFOHEADER)) return std::nullopt;
    if (header.biWidth <= 0 || header.biWidth > MaximumSide) return std::nullopt;
    if (header.biHeight == 0 || header.biHeight > MaximumSide || header.biHeight < -MaximumSide) return std::nullopt;

    DibFormat format;
    format.width = header.biWidth;
    format.height = std::abs(header.biHeight);
    format.isTopDown = header.biHeight < 0;
    format.bits = header.biBitCount;
    format.compression = header.biCompression;
    format.packedSize = header.biSizeImage;
    const BYTE* table = reinterpret_cast<const BYTE*>(info) + header.biSize;
    switch (format.bits) {
        case 1:
        case 4:
        case 8: {
            const bool isPacked = (format.bits == 4 && header.biCompression == BI_RLE4) ||
                                  (format.bits == 8 && header.biCompression == BI_RLE8);
            if (header.biCompression != BI_RGB && !isPacked) return std::nullopt;
            const int all = 1 << format.bits;
            format.colourCount = header.biClrUsed == 0 ? all : static_cast<int>(std::min<DWORD>(header.biClrUsed, all));
            ReadColours(format, table, sizeof(RGBQUAD));
            return format;
        }
        case 16:
            format.masks = {0x7C00, 0x03E0, 0x001F};
            break;
        case 24:
        case 32:
            format.masks = {0xFF0000, 0x00FF00, 0x0000FF};
            break;
        default:
            return std::nullopt;
    }
    if (header.biCompression == BI_BITFIELDS && format.bits != 24) {
        // The longer headers hold the masks in the same place, as fields of their own.
        const BYTE* masks = reinterpret_cast<const BYTE*>(info) + sizeof(BITMAPINFOHEADER);
        for (int i = 0; i < 3; ++i) format.masks[i] = ReadAt<DWORD>(masks + 4 * i);
        return format;
    }
    return header.biCompression == BI_RGB ? std::optional(format) : std::nullopt;
}

void DibFormat::ReadRow(const BYTE* row, std::uint32_t* pixels) const {
    switch (bits) {
        case 1:
            for (int x = 0; x < width; ++x) pixels[x] = colours[row[x / 8] >> (7 - x % 8) & 1];
            return;
        case 4:
            for (int x = 0; x < width; ++x) pixels[x] = colours[x % 2 == 0 ? row[x / 2] >> 4 : row[x / 2] & 0x0F];
            return;
        case 8:
            for (int x = 0; x < width; ++x) pixels[x] = colours[row[x]];
            return;
        case 24:
            for (int x = 0; x < width; ++x) pixels[x] = row[3 * x] | row[3 * x + 1] << 8 | row[3 * x + 2] << 16;
            return;
        case 32:
            if (compression == BI_RGB) {
                for (int x = 0; x < width; ++x) pixels[x] = ReadAt<std::uint32_t>(row + 4 * x) & 0xFFFFFF;
                return;
            }
            break;
    }
    for (int x = 0; x < width; ++x) {
        const std::uint32_t value = bits == 16 ? ReadAt<WORD>(row + 2 * x) : ReadAt<std::uint32_t>(row + 4 * x);
        pixels[x] = Widened(value, masks[0]) << 16 | Widened(value, masks[1]) << 8 | Widened(value, masks[2]);
    }
}

void DibFormat::WriteRow(BYTE* row, const std::uint32_t* pixels, int left, int right) const {
    for (int x = left; x < right; ++x) {
        const std::uint32_t pixel = pixels[x];
        switch (bits) {
            case 1: {
                const int bit = 7 - x % 8;
                row[x / 8] = static_cast<BYTE>((row[x / 8] & ~(1 << bit)) | NearestColour(*this, pixel) << bit);
                break;
            }
            case 4: {
                const int shift = x % 2 == 0 ? 4 : 0;
                row[x / 2] = static_cast<BYTE>((row[x / 2] & ~(0x0F << shift)) | NearestColour(*this, pixel) << shift);
                break;
            }
            case 8:
                row[x] = static_cast<BYTE>(NearestColour(*this, pixel));
                break;
            case 24:
                row[3 * x] = static_cast<BYTE>(pixel);
                row[3 * x + 1] = static_cast<BYTE>(pixel >> 8);
                row[3 * x + 2] = static_cast<BYTE>(pixel >> 16);
                break;
            default: {
                const std::uint32_t value = Narrowed(pixel >> 16 & 0xFF, masks[0]) |
                                            Narrowed(pixel >> 8 & 0xFF, masks[1]) | Narrowed(pixel & 0xFF, masks[2]);
                std::memcpy(row + x * (bits / 8), &value, bits / 8);
            }
        }
    }
}

std::shared_ptr<Surface> SurfaceFromDib(const DibFormat& format, const void* bits) {
    const auto* data = static_cast<const BYTE*>(bits);
    if (format.compression == BI_RLE4 || format.compression == BI_RLE8) return Unpack(format, data);
    auto surface = std::make_shared<Surface>(format.width, format.height);
    for (int y = 0; y < format.height; ++y) format.ReadRow(data + format.RowOffset(y), surface->Row(y));
    return surface;
}
