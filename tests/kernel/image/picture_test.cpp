#include <gtest/gtest.h>
#include <png.h>
#include <zlib.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <string>

#include "kernel/image/dibcopy.h"
#include "kernel/image/picture_jpeg.h"
#include "kernel/image/picture_png.h"
#include "kernel/runtime/results.h"
#include "platform/base/module.h"
#include "tests/kernel/image/pictures.h"

namespace {

std::string PathOf(const char* name) { return std::string(std::getenv("TARVEX_HOME")) + "/" + name; }

HRESULT LoadPng(const std::string& path, UniqueDib* dib) {
    BITMAPINFOHEADER* loaded;
    const HRESULT hr = QvLoadPngDib(nullptr, path.c_str(), QVPICTURE_FILE, &loaded);
    dib->reset(loaded);
    return hr;
}

/// A pixel as blue, green, red and alpha, whatever the picture's type.
std::vector<int> PixelAt(const UniqueDib& dib, LONG x, LONG y) {
    const UniqueDib pixel = MakeDib(QVPIXEL_RGBA32, 1, 1);
    const RECT place{x, y, x + 1, y + 1};
    QvDibCopy(pixel.get(), nullptr, nullptr, 0, dib.get(), nullptr, &place, 0, 0);
    const BYTE* bytes = PixelsOf(pixel);
    return {bytes[0], bytes[1], bytes[2], bytes[3]};
}

// ---- PNG

constexpr LONG Width = 5, Height = 3;

struct PngForm {
    int colourType, depth;
    bool transparent;
    QVPIXELTYPE type;
};

int Samples(int colourType) {
    return colourType == PNG_COLOR_TYPE_RGB_ALPHA    ? 4
           : colourType == PNG_COLOR_TYPE_RGB        ? 3
           : colourType == PNG_COLOR_TYPE_GRAY_ALPHA ? 2
                                                     : 1;
}

/// Each sample has a value of its own, as far as the depth goes.
int SampleAt(const PngForm& form, LONG x, LONG y, int sample) {
    const int value = static_cast<int>(y * Width + x) * 4 + sample * 77 + 1;
    return (form.depth == 16 ? value * 257 : value) & ((1 << form.depth) - 1);
}

/// The picture as its format says it looks, for 8 bits a channel.
std::vector<int> ExpectedAt(const PngForm& form, LONG x, LONG y) {
    const auto channel = [&](int sample) {
        const int value = SampleAt(form, x, y, sample);
        return form.depth == 16 ? value >> 8 : value * 255 / ((1 << form.depth) - 1);
    };
    const bool clear = form.transparent && x == 1 && y == 1;
    const int last = Samples(form.colourType) - 1;
    switch (form.colourType) {
        case PNG_COLOR_TYPE_PALETTE: {
            const int index = SampleAt(form, x, y, 0);
            return {index, 255 - index, index / 2, form.transparent && index == SampleAt(form, 1, 1, 0) ? 0 : 255};
        }
        case PNG_COLOR_TYPE_GRAY:
        case PNG_COLOR_TYPE_GRAY_ALPHA:
            return {channel(0), channel(0), channel(0),
                    last == 1                                                                ? channel(1)
                    : form.transparent && SampleAt(form, x, y, 0) == SampleAt(form, 1, 1, 0) ? 0
                                                                                             : 255};
        default:
            return {channel(2), channel(1), channel(0), last == 3 ? channel(3) : clear ? 0 : 255};
    }
}

void WritePng(const std::string& path, const PngForm& form, bool interlaced, double gamma = 0) {
    std::FILE* file = std::fopen(path.c_str(), "wb");
    ASSERT_TRUE(file);
    png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
    png_infop info = png_create_info_struct(png);
    png_init_io(png, file);
    png_set_IHDR(png, info, Width, Height, form.depth, form.colourType,
                 interlaced ? PNG_INTERLACE_ADAM7 : PNG_INTERLACE_NONE, PNG_COMPRESSION_TYPE_BASE,
                 PNG_FILTER_TYPE_BASE);
    if (form.colourType == PNG_COLOR_TYPE_PALETTE) {
        png_color palette[256];
        for (int i = 0; i < 256; ++i)
            palette[i] = {static_cast<BYTE>(i / 2), static_cast<BYTE>(255 - i), static_cast<BYTE>(i)};
        png_set_PLTE(png, info, palette, 1 << form.depth);
    }
    if (form.transparent) {
        BYTE alpha[256];
        std::fill_n(alpha, 256, BYTE{255});
        alpha[SampleAt(form, 1, 1, 0) & 0xFF] = 0;
        const auto sample = [&](int i) { return static_cast<png_uint_16>(SampleAt(form, 1, 1, i)); };
        const png_color_16 colour{0, sample(0), sample(1), sample(2), sample(0)};
        png_set_tRNS(png, info, alpha, 1 << std::min(form.depth, 8), &colour);
    }
    if (gamma > 0) png_set_gAMA(png, info, gamma);
    png_write_info(png, info);
    png_set_packing(png);
    if (form.depth == 16) png_set_swap(png);
    const int passes = png_set_interlace_handling(png), samples = Samples(form.colourType);
    for (int pass = 0; pass < passes; ++pass) {
        for (LONG y = 0; y < Height; ++y) {
            std::vector<BYTE> row;
            for (LONG x = 0; x < Width; ++x) {
                for (int s = 0; s < samples; ++s) {
                    const int value = SampleAt(form, x, y, s);
                    row.push_back(static_cast<BYTE>(value));
                    if (form.depth == 16) row.push_back(static_cast<BYTE>(value >> 8));
                }
            }
            png_write_row(png, row.data());
        }
    }
    png_write_end(png, nullptr);
    png_destroy_write_struct(&png, &info);
    std::fclose(file);
}

TEST(Png, EveryFormLoadsUprightInItsColours) {
    constexpr PngForm Forms[] = {
        {PNG_COLOR_TYPE_GRAY, 1, false, 17},        {PNG_COLOR_TYPE_GRAY, 2, false, 18},
        {PNG_COLOR_TYPE_GRAY, 4, false, 19},        {PNG_COLOR_TYPE_GRAY, 8, false, 20},
        {PNG_COLOR_TYPE_GRAY, 16, false, 21},       {PNG_COLOR_TYPE_GRAY, 2, true, 29},
        {PNG_COLOR_TYPE_GRAY, 8, true, 29},         {PNG_COLOR_TYPE_GRAY, 16, true, 31},
        {PNG_COLOR_TYPE_RGB, 8, false, 27},         {PNG_COLOR_TYPE_RGB, 8, true, 29},
        {PNG_COLOR_TYPE_RGB, 16, false, 31},        {PNG_COLOR_TYPE_RGB, 16, true, 31},
        {PNG_COLOR_TYPE_PALETTE, 1, false, 24},     {PNG_COLOR_TYPE_PALETTE, 2, false, 23},
        {PNG_COLOR_TYPE_PALETTE, 4, false, 23},     {PNG_COLOR_TYPE_PALETTE, 8, false, 24},
        {PNG_COLOR_TYPE_PALETTE, 4, true, 29},      {PNG_COLOR_TYPE_GRAY_ALPHA, 8, false, 29},
        {PNG_COLOR_TYPE_GRAY_ALPHA, 16, false, 31}, {PNG_COLOR_TYPE_RGB_ALPHA, 8, false, 29},
        {PNG_COLOR_TYPE_RGB_ALPHA, 16, false, 31},
    };
    const std::string path = PathOf("form.png");
    for (const PngForm& form : Forms) {
        for (const bool interlaced : {false, true}) {
            SCOPED_TRACE(testing::Message() << "colour type " << form.colourType << ", " << form.depth << " bits, "
                                            << form.transparent << interlaced);
            WritePng(path, form, interlaced);
            UniqueDib dib;
            ASSERT_EQ(LoadPng(path, &dib), S_OK);
            ASSERT_EQ(QvGetPixelType(dib.get()), form.type);
            for (LONG y = 0; y < Height; ++y)
                for (LONG x = 0; x < Width; ++x)
                    ASSERT_EQ(PixelAt(dib, x, y), ExpectedAt(form, x, y)) << x << ", " << y;
        }
    }
}

TEST(Png, PalettesAndPixelsGetTheSameGamma) {
    for (const double gamma : {0.45455, 1.0, 0.3}) {
        const PngForm palettised{PNG_COLOR_TYPE_PALETTE, 8, false, 24}, grey{PNG_COLOR_TYPE_GRAY, 8, false, 20};
        UniqueDib a, b;
        WritePng(PathOf("palette.png"), palettised, false, gamma);
        WritePng(PathOf("grey.png"), grey, false, gamma);
        ASSERT_EQ(LoadPng(PathOf("palette.png"), &a), S_OK);
        ASSERT_EQ(LoadPng(PathOf("grey.png"), &b), S_OK);
        // The palette's blue is the index, as the grey is.
        for (LONG x = 0; x < Width; ++x) EXPECT_NEAR(PixelAt(a, x, 2)[0], PixelAt(b, x, 2)[0], 1) << gamma;
    }
}

TEST(Png, TheUsualGammaChangesNoColour) {
    const PngForm palettised{PNG_COLOR_TYPE_PALETTE, 8, false, 24};
    UniqueDib dib;
    WritePng(PathOf("gamma.png"), palettised, false, 0.45455);
    ASSERT_EQ(LoadPng(PathOf("gamma.png"), &dib), S_OK);
    EXPECT_EQ(PixelAt(dib, 4, 2), ExpectedAt(palettised, 4, 2));
}

TEST(Png, SavesWhatItLoads) {
    std::mt19937 random(1);
    const std::string path = PathOf("saved.png");
    const UniqueDib picture = MakeDib(QVPIXEL_RGBA32, 13, 7);
    FillAtRandom(picture, random);
    for (const LONG interlaced : {0, 1}) {
        const QVPNGFILEOPTIONS options{QVPIXEL_RGBA32, interlaced};
        ASSERT_EQ(QvSaveDiskPngDib(path.c_str(), picture.get(), nullptr, &options), S_OK);
        UniqueDib loaded;
        ASSERT_EQ(LoadPng(path, &loaded), S_OK);
        EXPECT_EQ(BytesOf(loaded), BytesOf(picture));
    }
    const QVPNGFILEOPTIONS wrong{QVPIXEL_RGB24, 0}, right{QVPIXEL_RGB32, 0};
    EXPECT_EQ(QvSaveDiskPngDib(path.c_str(), picture.get(), nullptr, &wrong), E_INVALIDARG);
    EXPECT_EQ(QvSaveDiskPngDib(path.c_str(), picture.get(), nullptr, nullptr), E_INVALIDARG);
    EXPECT_EQ(QvSaveDiskPngDib(PathOf("none/x.png").c_str(), picture.get(), nullptr, &right), QV_E_CREATE);
}

// ---- JPEG

TEST(Jpeg, ColoursSurviveWithinTheirLoss) {
    const std::string path = PathOf("saved.jpg");
    const UniqueDib picture = MakeDib(QVPIXEL_RGB24, 45, 32);
    const DibRows rows = RowsOfDib(picture.get(), static_cast<void*>(nullptr), 0);
    for (LONG y = 0; y < 32; ++y)
        for (LONG x = 0; x < 45; ++x) rows[y][x * 3 + (y < 16 ? 2 : 0)] = 200;  // red above blue
    const QVJPEGFILEOPTIONS progressive{90, 1};
    for (const QVJPEGFILEOPTIONS* options : {static_cast<const QVJPEGFILEOPTIONS*>(nullptr), &progressive}) {
        ASSERT_EQ(QvSaveDiskJpegDib(path.c_str(), picture.get(), nullptr, options), S_OK);
        const UniqueDib loaded(QvLoadDiskJpegDib(path.c_str()));
        ASSERT_TRUE(loaded);
        ASSERT_EQ(QvGetPixelType(loaded.get()), QVPIXEL_RGB24);
        const std::vector<int> top = PixelAt(loaded, 20, 4), bottom = PixelAt(loaded, 20, 28);
        EXPECT_NEAR(top[2], 200, 6);
        EXPECT_NEAR(top[0], 0, 6);
        EXPECT_NEAR(bottom[0], 200, 6);
        EXPECT_EQ(PixelsOf(loaded)[45 * 3], 0) << "the padding of a row";
    }
    EXPECT_EQ(QvSaveDiskJpegDib(PathOf("none/x.jpg").c_str(), picture.get(), nullptr, nullptr), QV_E_OPEN);
}

// ---- Where pictures come from, and what isn't one

struct Language {
    Language() { QvLang_Open(&handle, GetModuleHandle(nullptr), 0x409, 0); }
    ~Language() { QvLang_Close(handle); }
    HQVLANG handle = nullptr;
};

TEST(Pictures, ComeFromResourcesOfTheirTypeOrBinary) {
    const Language language;
    for (const DWORD id : {1, 2}) {
        const UniqueDib png(QvLoadResourcePngDib(language.handle, MAKEINTRESOURCE(id)));
        ASSERT_TRUE(png) << id;
        EXPECT_EQ(png->biWidth, 4);
        const UniqueDib jpeg(QvLoadResourceJpegDib(language.handle, MAKEINTRESOURCE(id + 10)));
        ASSERT_TRUE(jpeg) << id;
        EXPECT_EQ(QvGetPixelType(jpeg.get()), QVPIXEL_GREY8);
    }
    BITMAPINFOHEADER* dib;
    EXPECT_EQ(QvLoadResourceJpegDibEx(language.handle, MAKEINTRESOURCE(13), &dib), QV_E_FORMAT) << "four components";
    EXPECT_EQ(QvLoadResourcePngDibEx(language.handle, MAKEINTRESOURCE(99), &dib), QV_E_NORESOURCE);
    EXPECT_EQ(QvLoadResourceJpegDibEx(language.handle, MAKEINTRESOURCE(99), &dib), QV_E_NORESOURCE);
    EXPECT_EQ(QvLoadDiskPngDibEx("C:\\none.png", &dib), QV_E_OPEN);
    EXPECT_EQ(QvLoadDiskPngDibEx(nullptr, &dib), E_INVALIDARG);
    EXPECT_EQ(QvLoadDiskJpegDibEx("C:\\none.jpg", &dib), QV_E_OPEN);
    EXPECT_EQ(QvLoadDiskJpegDibEx(nullptr, &dib), QV_E_OPEN);
}

using Loader = HRESULT (*)(LPCSTR path, BITMAPINFOHEADER** dib);

HRESULT LoadBytes(Loader load, const std::vector<BYTE>& bytes) {
    const std::string path = PathOf("broken");
    std::FILE* file = std::fopen(path.c_str(), "wb");
    if (!bytes.empty()) std::fwrite(bytes.data(), 1, bytes.size(), file);
    std::fclose(file);
    BITMAPINFOHEADER* dib;
    const HRESULT hr = load(path.c_str(), &dib);
    EXPECT_EQ(dib != nullptr, hr == S_OK);
    QvDibFree(dib, 0);
    return hr;
}

std::vector<BYTE> Resource(HQVLANG lang, DWORD id) {
    DWORD size;
    const auto* data = static_cast<const BYTE*>(QvLoadResourceCustom(lang, MAKEINTRESOURCE(id), "BINARY", &size));
    return {data, data + size};
}

TEST(Pictures, BrokenOnesGiveAnErrorOrAPicture) {
    const Language language;
    const std::vector<BYTE> png = Resource(language.handle, 2), jpeg = Resource(language.handle, 12);
    for (std::size_t size = 0; size < png.size(); ++size)
        EXPECT_EQ(LoadBytes(QvLoadDiskPngDibEx, {png.begin(), png.begin() + size}), size < 8 ? QV_E_FORMAT : E_FAIL);
    for (std::size_t size = 0; size < jpeg.size(); ++size)
        LoadBytes(QvLoadDiskJpegDibEx, {jpeg.begin(), jpeg.begin() + size});
    for (std::size_t i = 0; i < jpeg.size(); ++i) {
        std::vector<BYTE> broken = jpeg;
        broken[i] ^= 0xFF;
        LoadBytes(QvLoadDiskJpegDibEx, broken);
    }
}

TEST(Pictures, SizesThatTheFileCantHoldAreRefused) {
    const Language language;
    std::vector<BYTE> png = Resource(language.handle, 2), jpeg = Resource(language.handle, 12);
    const BYTE huge[] = {0, 0, 0x7F, 0xFF, 0, 0, 0x3F, 0xFF};
    std::copy_n(huge, 8, &png[16]);
    const uLong check = crc32(0, &png[12], 17);
    for (int i = 0; i < 4; ++i) png[29 + i] = static_cast<BYTE>(check >> (24 - i * 8));
    EXPECT_EQ(LoadBytes(QvLoadDiskPngDibEx, png), E_FAIL);

    const BYTE frame[] = {0xFF, 0xC0};
    const auto header = std::search(jpeg.begin(), jpeg.end(), frame, frame + 2);
    std::fill_n(header + 5, 4, BYTE{0x7F});
    EXPECT_EQ(LoadBytes(QvLoadDiskJpegDibEx, jpeg), QV_E_FORMAT);
}

}  // namespace
