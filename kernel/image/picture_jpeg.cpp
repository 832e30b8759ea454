#include "kernel/image/picture_jpeg.h"

#include <csetjmp>
#include <cstdio>

#include "kernel/image/dibcopy.h"
#include "kernel/runtime/results.h"
#include "platform/base/replacement_file.h"

// The library's header clashes with names of ours, so it stays in this file.
#include <jerror.h>
#include <jpeglib.h>

// libjpeg ends the process when something is wrong, unless it is sent elsewhere: here by a jump. So each function
// that sets a jump point keeps to plain values, and what has to be freed belongs to its caller.

namespace {

constexpr WORD JpegResource = 31;
constexpr LONG DefaultQuality = 75;
constexpr ULONGLONG LargestRatio = 2048;  // a block of 8 x 8 pixels takes at least a bit
constexpr int MostScans = 500;            // more are made to keep readers busy

struct ErrorExit : jpeg_error_mgr {
    ErrorExit() {
        jpeg_std_error(this);
        error_exit = [](j_common_ptr info) { std::longjmp(static_cast<ErrorExit*>(info->err)->jump, 1); };
        output_message = [](j_common_ptr) {};
    }
    std::jmp_buf jump;
};

// ---- Reading

struct Decompressor {
    Decompressor() { info.err = &error; }
    ~Decompressor() { jpeg_destroy_decompress(&info); }
    Decompressor(const Decompressor&) = delete;

    ErrorExit error;
    jpeg_progress_mgr progress{};
    jpeg_decompress_struct info{};
};

void LimitScans(j_common_ptr info) {
    if (reinterpret_cast<j_decompress_ptr>(info)->input_scan_number > MostScans) info->err->error_exit(info);
}

bool ReadHeader(Decompressor& decompressor, const PictureBytes& bytes) {
    if (setjmp(decompressor.error.jump)) return false;
    jpeg_decompress_struct& info = decompressor.info;
    jpeg_create_decompress(&info);
    decompressor.progress.progress_monitor = LimitScans;
    info.progress = &decompressor.progress;
    jpeg_mem_src(&info, bytes.Data(), bytes.Size());
    jpeg_read_header(&info, TRUE);
    if (info.out_color_space == JCS_RGB) info.out_color_space = JCS_EXT_BGR;
    jpeg_calc_output_dimensions(&info);
    return info.out_color_space == JCS_EXT_BGR || info.out_color_space == JCS_GRAYSCALE;
}

bool ReadPixels(Decompressor& decompressor, const DibRows& rows) {
    if (setjmp(decompressor.error.jump)) return false;
    jpeg_start_decompress(&decompressor.info);
    while (decompressor.info.output_scanline < decompressor.info.output_height) {
        JSAMPROW row = rows[static_cast<LONG>(decompressor.info.output_scanline)];
        jpeg_read_scanlines(&decompressor.info, &row, 1);
    }
    jpeg_finish_decompress(&decompressor.info);
    return true;
}

HRESULT Decode(const PictureBytes& bytes, UniqueDib* dib) {
    Decompressor decompressor;
    if (!ReadHeader(decompressor, bytes)) return QV_E_FORMAT;
    const jpeg_decompress_struct& info = decompressor.info;
    const ULONGLONG pictureSize = ULONGLONG{info.output_width} * info.output_height * info.output_components;
    if (!bytes.CanHold(pictureSize, LargestRatio)) return QV_E_FORMAT;

    BITMAPINFOHEADER* made;
    const QVPIXELTYPE type = info.output_components == 1 ? QVPIXEL_GREY8 : QVPIXEL_RGB24;
    const HRESULT hr = QvDibAlloc(&made, type, static_cast<LONG>(info.output_width),
                                  static_cast<LONG>(info.output_height), nullptr, 0, QVDIB_ZEROINIT);
    if (FAILED(hr)) return hr;
    dib->reset(made);
    return ReadPixels(decompressor, RowsOfDib(made, static_cast<void*>(nullptr), 0)) ? S_OK : QV_E_FORMAT;
}

// ---- Writing

struct FileDestination : jpeg_destination_mgr {
    explicit FileDestination(HANDLE handle) : file(handle) {
        init_destination = [](j_compress_ptr info) { From(info).StartBuffer(); };
        empty_output_buffer = [](j_compress_ptr info) -> boolean {
            From(info).Write(info, sizeof buffer);
            From(info).StartBuffer();
            return TRUE;
        };
        term_destination = [](j_compress_ptr info) {
            From(info).Write(info, sizeof buffer - From(info).free_in_buffer);
        };
    }

    static FileDestination& From(j_compress_ptr info) { return *static_cast<FileDestination*>(info->dest); }
    void StartBuffer() {
        next_output_byte = buffer;
        free_in_buffer = sizeof buffer;
    }
    void Write(j_compress_ptr info, std::size_t size) {
        DWORD written;
        if (!WriteFile(file, buffer, static_cast<DWORD>(size), &written, nullptr)) ERREXIT(info, JERR_FILE_WRITE);
    }

    HANDLE file;
    JOCTET buffer[4096];
};

struct Compressor {
    explicit Compressor(HANDLE file) : destination(file) { info.err = &error; }
    ~Compressor() { jpeg_destroy_compress(&info); }
    Compressor(const Compressor&) = delete;

    ErrorExit error;
    FileDestination destination;
    jpeg_compress_struct info{};
};

bool Encode(Compressor& compressor, const DibRows& rows, LONG width, const QVJPEGFILEOPTIONS& options) {
    if (setjmp(compressor.error.jump)) return false;
    jpeg_compress_struct& info = compressor.info;
    jpeg_create_compress(&info);
    info.dest = &compressor.destination;
    info.image_width = width;
    info.image_height = rows.height;
    info.input_components = 3;
    info.in_color_space = JCS_EXT_BGR;
    jpeg_set_defaults(&info);
    jpeg_set_quality(&info, options.quality, TRUE);
    if (options.progressive) jpeg_simple_progression(&info);
    jpeg_start_compress(&info, TRUE);
    while (info.next_scanline < info.image_height) {
        JSAMPROW row = rows[static_cast<LONG>(info.next_scanline)];
        jpeg_write_scanlines(&info, &row, 1);
    }
    jpeg_finish_compress(&info);
    return true;
}

}  // namespace

HRESULT QvLoadJpegDib(HQVLANG lang, LPCSTR name, DWORD flags, BITMAPINFOHEADER** dib) {
    *dib = nullptr;
    PictureBytes bytes;
    HRESULT hr = bytes.Load(lang, name, flags, JpegResource);
    if (FAILED(hr)) return hr;
    UniqueDib made;
    hr = Decode(bytes, &made);
    if (SUCCEEDED(hr)) *dib = made.release();
    return hr;
}

BITMAPINFOHEADER* QvLoadResourceJpegDib(HQVLANG lang, LPCSTR name) {
    BITMAPINFOHEADER* dib = nullptr;
    QvLoadJpegDib(lang, name, 0, &dib);
    return dib;
}

HRESULT QvLoadResourceJpegDibEx(HQVLANG lang, LPCSTR name, BITMAPINFOHEADER** dib) {
    return QvLoadJpegDib(lang, name, 0, dib);
}

BITMAPINFOHEADER* QvLoadDiskJpegDib(LPCSTR path) {
    BITMAPINFOHEADER* dib = nullptr;
    QvLoadJpegDib(nullptr, path, QVPICTURE_FILE, &dib);
    return dib;
}

HRESULT QvLoadDiskJpegDibEx(LPCSTR path, BITMAPINFOHEADER** dib) {
    return QvLoadJpegDib(nullptr, path, QVPICTURE_FILE, dib);
}

HRESULT QvSaveDiskJpegDib(LPCSTR path, const BITMAPINFOHEADER* dib, const void* pixels,
                          const QVJPEGFILEOPTIONS* options) {
    BITMAPINFOHEADER* made;
    HRESULT hr = QvDibAlloc(&made, QVPIXEL_RGB24, dib->biWidth, dib->biHeight, nullptr, 0, 0);
    if (FAILED(hr)) return hr;
    const UniqueDib copy(made);
    hr = QvDibCopy(made, nullptr, nullptr, 0, dib, pixels, nullptr, 0, QVDIB_QUALITY_SMOOTH);
    if (FAILED(hr)) return hr;

    ReplacementFile file(path);
    if (!file) return FileFailure(QV_E_OPEN);
    Compressor compressor(file.get());
    const DibRows rows = RowsOfDib(made, static_cast<void*>(nullptr), 0);
    const QVJPEGFILEOPTIONS chosen = options ? *options : QVJPEGFILEOPTIONS{DefaultQuality, 0};
    const bool isWhole = Encode(compressor, rows, made->biWidth, chosen) && file.Commit();
    return isWhole ? S_OK : FileFailure(E_FAIL);
}
