/*
 * Turns PNG data from a resource or a disk file into a newly allocated DIB, and writes a DIB out
 * as a PNG file, both through libpng. Loading has a fixed order: Decode checks the signature,
 * ReadHeader picks the pixel type and registers the conversions, the DIB is allocated to fit, and
 * ReadPixels lets libpng write straight into its rows. Saving converts the picture to a 32-bit
 * copy and encodes that. Functions that set a jump point report failure as false, and their
 * callers' objects clean up.
 */
#include "kernel/image/picture_png.h"

#include <png.h>

#include <algorithm>
#include <cmath>
#include <cstring>

#include "kernel/image/dibcopy.h"
#include "kernel/runtime/results.h"
#include "platform/base/replacement_file.h"

// libpng leaves its functions by a jump when something is wrong, so each function that sets a jump point keeps to
// plain values. What has to be freed belongs to its caller.

namespace {

constexpr WORD PngResource = 32;
constexpr std::size_t SignatureSize = 8;
constexpr double ScreenGamma = 2.2;
constexpr double SameGamma = 0.05;        // libpng leaves differences below this alone
constexpr ULONGLONG LargestRatio = 1032;  // of what deflate compresses

// libpng requires that its error handler doesn't return, so this jumps back to the setjmp of the
// function at work, which then returns false.
void Fail(png_structp png, png_const_charp) { png_longjmp(png, 1); }
void Ignore(png_structp, png_const_charp) {}

// ---- Reading

struct Reader {
    // When the first structure can't be made, info stays null as well, so callers need to test
    // info alone.
    Reader() : png(png_create_read_struct(PNG_LIBPNG_VER_STRING, nullptr, Fail, Ignore)) {
        if (png) info = png_create_info_struct(png);
    }
    ~Reader() { png_destroy_read_struct(&png, &info, nullptr); }
    Reader(const Reader&) = delete;

    png_structp png;
    png_infop info = nullptr;
    const BYTE* next = nullptr;
    std::size_t left = 0;
};

struct Layout {
    QVPIXELTYPE type;
    LONG width, height;
    RGBQUAD palette[256];
    LONG colours;
    bool hasTwoBitIndexes;
};

void ReadBytes(png_structp png, png_bytep out, std::size_t size) {
    auto* reader = static_cast<Reader*>(png_get_io_ptr(png));
    if (size > reader->left) png_error(png, "end of file");
    std::memcpy(out, reader->next, size);
    reader->next += size;
    reader->left -= size;
}

// A palette or grey picture keeps its form only without transparency; with it, 8 bits or fewer
// become RGBA32 and 16 bits RGBA64. No type holds 2-bit palette indexes, so these go to PALETTE4,
// and 1-bit ones to PALETTE8.
QVPIXELTYPE TypeOf(int colourType, int depth, bool hasTransparency) {
    if (colourType == PNG_COLOR_TYPE_PALETTE && !hasTransparency)
        return depth == 2 || depth == 4 ? QVPIXEL_PALETTE4 : QVPIXEL_PALETTE8;
    if (colourType == PNG_COLOR_TYPE_GRAY && !hasTransparency) {
        switch (depth) {
            case 1:
                return QVPIXEL_GREY1;
            case 2:
                return QVPIXEL_GREY2;
            case 4:
                return QVPIXEL_GREY4;
            default:
                return depth == 16 ? QVPIXEL_GREY16 : QVPIXEL_GREY8;
        }
    }
    if (depth == 16) return QVPIXEL_RGBA64;
    return colourType == PNG_COLOR_TYPE_RGB && !hasTransparency ? QVPIXEL_RGB24 : QVPIXEL_RGBA32;
}

void ReadPalette(const Reader& reader, Layout* layout, double gamma) {
    png_colorp colours = nullptr;
    int count = 0;
    png_get_PLTE(reader.png, reader.info, &colours, &count);
    // libpng corrects the colours of pixels, but not this table.
    const double screen = gamma * ScreenGamma;
    // A gamma of 0 means that the file states none. Example: a file gamma of 1.0 gives screen =
    // 2.2, and 128 becomes 255 * (128 / 255)^(1 / 2.2), cut to 186.
    const auto correct = [&](png_byte value) {
        if (gamma <= 0 || std::abs(screen - 1) < SameGamma) return value;
        return static_cast<png_byte>(255 * std::pow(value / 255.0, 1 / screen));
    };
    layout->colours = std::min(count, 256);
    for (LONG i = 0; i < layout->colours; ++i)
        layout->palette[i] = {correct(colours[i].blue), correct(colours[i].green), correct(colours[i].red), 255};
}

/// Reads what comes before the pixels, and asks for the form that the DIB has.
bool ReadHeader(Reader& reader, Layout* layout) {
    if (setjmp(png_jmpbuf(reader.png))) return false;
    png_set_read_fn(reader.png, &reader, ReadBytes);
    png_read_info(reader.png, reader.info);
    png_uint_32 width, height;
    int depth, colourType;
    png_get_IHDR(reader.png, reader.info, &width, &height, &depth, &colourType, nullptr, nullptr, nullptr);
    const bool hasTransparency = png_get_valid(reader.png, reader.info, PNG_INFO_tRNS);
    layout->type = TypeOf(colourType, depth, hasTransparency);
    layout->width = static_cast<LONG>(width);
    layout->height = static_cast<LONG>(height);

    double gamma = 0;
    if (png_get_gAMA(reader.png, reader.info, &gamma)) png_set_gamma(reader.png, ScreenGamma, gamma);
    if (HasPalette(layout->type)) {
        ReadPalette(reader, layout, gamma);
        layout->hasTwoBitIndexes = depth == 2;
        // One-bit indexes are unpacked to a byte each, as PALETTE8 needs. Two-bit ones arrive
        // packed, and WidenIndexes spreads them later.
        if (depth == 1) png_set_packing(reader.png);
    } else {
        if (hasTransparency) png_set_expand(reader.png);
        if (layout->type >= QVPIXEL_RGB24 && !(colourType & PNG_COLOR_MASK_COLOR)) png_set_gray_to_rgb(reader.png);
        if (layout->type == QVPIXEL_RGBA64 && colourType == PNG_COLOR_TYPE_RGB && !hasTransparency)
            png_set_add_alpha(reader.png, 0xFFFF, PNG_FILLER_AFTER);
        // PNG stores 16-bit samples with the high byte first; smaller samples are not affected.
        png_set_swap(reader.png);
        png_set_bgr(reader.png);
    }
    return true;
}

bool ReadPixels(Reader& reader, const DibRows& rows) {
    if (setjmp(png_jmpbuf(reader.png))) return false;
    // This and the conversions asked for in ReadHeader must come before png_read_update_info,
    // which settles the final row size. Adam7 gives 7 passes, other pictures 1.
    const int passes = png_set_interlace_handling(reader.png);
    png_read_update_info(reader.png, reader.info);
    // png_read_row is given no buffer size, so this is where rows that are longer than the DIB's
    // are stopped.
    if (png_get_rowbytes(reader.png, reader.info) > static_cast<std::size_t>(rows.stride)) return false;
    // Each pass goes over all rows again and adds its pixels to what the earlier ones left there.
    for (int pass = 0; pass < passes; ++pass)
        for (LONG y = 0; y < rows.height; ++y) png_read_row(reader.png, rows[y], nullptr);
    png_read_end(reader.png, nullptr);
    return true;
}

/// Spreads 2-bit palette indexes over 4 bits each, from the end so that none is overwritten.
void WidenIndexes(BYTE* row, LONG width) {
    // Example: the byte 0xE4 holds the indexes 3, 2, 1 and 0 and becomes 0x32 0x10. The last two
    // go to the second byte first, and only then are the first two written over the byte they came
    // from.
    for (LONG x = width - 1; x >= 0; --x) {
        const BYTE index = row[x / 4] >> (6 - x % 4 * 2) & 3;
        BYTE& to = row[x / 2];
        to = static_cast<BYTE>(x % 2 ? (to & 0xF0) | index : (to & 0x0F) | index << 4);
    }
}

HRESULT Decode(const PictureBytes& bytes, UniqueDib* dib) {
    if (bytes.Size() < SignatureSize || png_sig_cmp(bytes.Data(), 0, SignatureSize)) return QV_E_FORMAT;
    Reader reader;
    if (!reader.info) return E_FAIL;
    reader.next = bytes.Data();
    reader.left = bytes.Size();
    Layout layout{};
    if (!ReadHeader(reader, &layout)) return E_FAIL;

    // This comes before png_read_update_info, so it is the row size as the file stores it, which
    // is what deflate had to compress.
    const ULONGLONG pictureSize = ULONGLONG(png_get_rowbytes(reader.png, reader.info)) * layout.height;
    if (!bytes.CanHold(pictureSize, LargestRatio)) return E_FAIL;
    BITMAPINFOHEADER* made;
    const HRESULT hr = QvDibAlloc(&made, layout.type, layout.width, layout.height,
                                  layout.colours ? layout.palette : nullptr, layout.colours, QVDIB_ZEROINIT);
    if (FAILED(hr)) return hr;
    // Handed over before any pixel is read, so the caller's UniqueDib frees the DIB when
    // ReadPixels fails.
    dib->reset(made);
    const DibRows rows = RowsOfDib(made, static_cast<void*>(nullptr), 0);
    if (!ReadPixels(reader, rows)) return E_FAIL;
    // This has to wait for the last pass, because interlaced passes merge into rows that are still
    // packed at 2 bits.
    if (layout.hasTwoBitIndexes)
        for (LONG y = 0; y < layout.height; ++y) WidenIndexes(rows[y], layout.width);
    return S_OK;
}

// ---- Writing

struct Writer {
    Writer() : png(png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, Fail, Ignore)) {
        if (png) info = png_create_info_struct(png);
    }
    ~Writer() { png_destroy_write_struct(&png, &info); }
    Writer(const Writer&) = delete;

    png_structp png;
    png_infop info = nullptr;
};

void WriteBytes(png_structp png, png_bytep data, std::size_t size) {
    DWORD written;
    // A failed write jumps back to Encode, which returns false, and the file is not committed.
    if (!WriteFile(png_get_io_ptr(png), data, static_cast<DWORD>(size), &written, nullptr)) png_error(png, "write");
}

// libpng built with stdio replaces a null flush function by its own, which would take the HANDLE
// for a FILE*.
void FlushNothing(png_structp) {}

bool Encode(const Writer& writer, HANDLE file, const DibRows& rows, LONG width, bool interlaced) {
    if (setjmp(png_jmpbuf(writer.png))) return false;
    png_set_write_fn(writer.png, file, WriteBytes, FlushNothing);
    png_set_filter(writer.png, PNG_FILTER_TYPE_BASE, PNG_FILTER_NONE | PNG_FILTER_SUB | PNG_FILTER_PAETH);
    png_set_compression_level(writer.png, 9);
    // The format is fixed at four channels of 8 bits, so the rows must come from a 32-bit DIB, as
    // QvSaveDiskPngDib makes sure.
    png_set_IHDR(writer.png, writer.info, width, rows.height, 8, PNG_COLOR_TYPE_RGB_ALPHA,
                 interlaced ? PNG_INTERLACE_ADAM7 : PNG_INTERLACE_NONE, PNG_COMPRESSION_TYPE_BASE,
                 PNG_FILTER_TYPE_BASE);
    png_write_info(writer.png, writer.info);
    png_set_bgr(writer.png);
    const int passes = png_set_interlace_handling(writer.png);
    for (int pass = 0; pass < passes; ++pass)
        for (LONG y = 0; y < rows.height; ++y) png_write_row(writer.png, rows[y]);
    png_write_end(writer.png, nullptr);
    return true;
}

}  // namespace

HRESULT QvLoadPngDib(HQVLANG lang, LPCSTR name, DWORD flags, BITMAPINFOHEADER** dib) {
    if ((flags & QVPICTURE_FILE) && !name) return E_INVALIDARG;
    *dib = nullptr;
    PictureBytes bytes;
    HRESULT hr = bytes.Load(lang, name, flags, PngResource);
    if (FAILED(hr)) return hr;
    // Decode reads from the memory of bytes, which must live until it is done. The DIB leaves made
    // only on success; a half-read one is freed.
    UniqueDib made;
    hr = Decode(bytes, &made);
    if (SUCCEEDED(hr)) *dib = made.release();
    return hr;
}

BITMAPINFOHEADER* QvLoadResourcePngDib(HQVLANG lang, LPCSTR name) {
    BITMAPINFOHEADER* dib = nullptr;
    QvLoadPngDib(lang, name, 0, &dib);
    return dib;
}

HRESULT QvLoadResourcePngDibEx(HQVLANG lang, LPCSTR name, BITMAPINFOHEADER** dib) {
    return QvLoadPngDib(lang, name, 0, dib);
}

BITMAPINFOHEADER* QvLoadDiskPngDib(LPCSTR path) {
    BITMAPINFOHEADER* dib = nullptr;
    QvLoadPngDib(nullptr, path, QVPICTURE_FILE, &dib);
    return dib;
}

HRESULT QvLoadDiskPngDibEx(LPCSTR path, BITMAPINFOHEADER** dib) {
    return QvLoadPngDib(nullptr, path, QVPICTURE_FILE, dib);
}

HRESULT QvSaveDiskPngDib(LPCSTR path, const BITMAPINFOHEADER* dib, const void* pixels,
                         const QVPNGFILEOPTIONS* options) {
    // The options can't be left out, because they name the pixel type of the copy.
    if (!options || (options->pixelType != QVPIXEL_RGB32 && options->pixelType != QVPIXEL_RGBA32)) return E_INVALIDARG;
    BITMAPINFOHEADER* made;
    HRESULT hr = QvDibAlloc(&made, options->pixelType, dib->biWidth, dib->biHeight, nullptr, 0, 0);
    if (FAILED(hr)) return hr;
    const UniqueDib copy(made);
    hr = QvDibCopy(made, nullptr, nullptr, 0, dib, pixels, nullptr, 0, QVDIB_QUALITY_SMOOTH);
    if (FAILED(hr)) return hr;

    // libpng is set up before the file, so a failure here leaves the path alone.
    const Writer writer;
    if (!writer.info) return E_FAIL;
    ReplacementFile file(path);
    if (!file) return FileFailure(QV_E_CREATE);
    const DibRows rows = RowsOfDib(made, static_cast<void*>(nullptr), 0);
    const bool isWhole = Encode(writer, file.get(), rows, made->biWidth, options->interlaced != 0) && file.Commit();
    return isWhole ? S_OK : FileFailure(E_FAIL);
}
