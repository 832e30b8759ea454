#include "tools/resources/picture.h"

#include <png.h>

#include <algorithm>
#include <stdexcept>

namespace {

constexpr std::uint32_t BitmapHeaderSize = 40;

constexpr std::array<Pixel, 16> SystemColours{{{0, 0, 0},
                                               {0, 0, 128},
                                               {0, 128, 0},
                                               {0, 128, 128},
                                               {128, 0, 0},
                                               {128, 0, 128},
                                               {128, 128, 0},
                                               {192, 192, 192},
                                               {128, 128, 128},
                                               {0, 0, 255},
                                               {0, 255, 0},
                                               {0, 255, 255},
                                               {255, 0, 0},
                                               {255, 0, 255},
                                               {255, 255, 0},
                                               {255, 255, 255}}};

struct PngImage : png_image {
    PngImage() : png_image{} { version = PNG_IMAGE_VERSION; }
    ~PngImage() { png_image_free(this); }
};

void WriteHeader(ByteWriter* out, int width, int height, int bits, std::size_t imageBytes) {
    out->DoubleWord(BitmapHeaderSize);
    out->DoubleWord(static_cast<std::uint32_t>(width));
    out->DoubleWord(static_cast<std::uint32_t>(height));
    out->Word(1);
    out->Word(static_cast<std::uint32_t>(bits));
    out->DoubleWord(0);
    out->DoubleWord(static_cast<std::uint32_t>(imageBytes));
    for (int i = 0; i < 4; ++i) out->DoubleWord(0);
}

int Distance(const Pixel& a, const Pixel& b) {
    int sum = 0;
    for (int i = 0; i < 3; ++i) sum += (a[i] - b[i]) * (a[i] - b[i]);
    return sum;
}

std::vector<std::uint8_t> NearestSystemColours(const Picture& picture) {
    std::vector<std::uint8_t> indexes;
    for (const Pixel& pixel : picture.pixels) {
        const auto nearest =
            std::min_element(SystemColours.begin(), SystemColours.end(),
                             [&](const Pixel& a, const Pixel& b) { return Distance(a, pixel) < Distance(b, pixel); });
        indexes.push_back(static_cast<std::uint8_t>(nearest - SystemColours.begin()));
    }
    return indexes;
}

/// The colours in the order in which they occur, at most 256.
void MakePalette(Picture* picture) {
    for (const Pixel& pixel : picture->pixels) {
        const auto found = std::find(picture->palette.begin(), picture->palette.end(), pixel);
        if (found == picture->palette.end() && picture->palette.size() == 256)
            throw std::runtime_error("the picture has more than 256 colours");
        picture->indexes.push_back(static_cast<std::uint8_t>(found - picture->palette.begin()));
        if (found == picture->palette.end()) picture->palette.push_back(pixel);
    }
}

int SmallestDepth(const Picture& picture) {
    if (picture.transparent) return 32;
    if (picture.palette.empty()) return 24;
    return picture.palette.size() <= 2 ? 1 : picture.palette.size() <= 16 ? 4 : 8;
}

void WriteIndexes(ByteWriter* out, const Picture& picture, int bits) {
    const int pixelsInByte = 8 / bits;
    for (int y = picture.height - 1; y >= 0; --y) {
        const std::uint8_t* row = picture.indexes.data() + static_cast<std::size_t>(y) * picture.width;
        for (int x = 0; x < picture.width; x += pixelsInByte) {
            std::uint32_t byte = 0;
            for (int i = 0; i < pixelsInByte; ++i) byte = byte << bits | (x + i < picture.width ? row[x + i] : 0u);
            out->Byte(byte);
        }
        out->AlignTo4();
    }
}

void WritePixels(ByteWriter* out, const Picture& picture, int channels) {
    for (int y = picture.height - 1; y >= 0; --y) {
        for (int x = 0; x < picture.width; ++x) {
            const Pixel& pixel = picture.pixels[static_cast<std::size_t>(y) * picture.width + x];
            for (int i = 0; i < channels; ++i) out->Byte(pixel[i]);
        }
        out->AlignTo4();
    }
}

std::size_t ImageBytes(const Picture& picture, int bits) {
    return (static_cast<std::size_t>(picture.width) * bits + 31) / 32 * 4 * picture.height;
}

/// 32-bit pixels and their mask, under a header of twice the height.
void WriteIcon(ByteWriter* out, const Picture& picture) {
    Picture mask{picture.width, picture.height, {}, {}, {}, false};
    for (const Pixel& pixel : picture.pixels) mask.indexes.push_back(pixel[3] == 0);
    WriteHeader(out, picture.width, picture.height * 2, 32, ImageBytes(picture, 32) + ImageBytes(picture, 1));
    WritePixels(out, picture, 4);
    WriteIndexes(out, mask, 1);
}

}  // namespace

bool HasTransparentParts(const std::vector<Pixel>& pixels) {
    return std::any_of(pixels.begin(), pixels.end(), [](const Pixel& pixel) { return pixel[3] != 255; });
}

Picture ReadPng(const std::string& path) {
    PngImage image;
    const auto check = [&](int done) {
        if (!done) throw std::runtime_error("the picture can't be read: " + std::string(image.message));
    };
    check(png_image_begin_read_from_file(&image, path.c_str()));
    constexpr png_uint_32 LargestSide = 16384;
    if (image.width > LargestSide || image.height > LargestSide) throw std::runtime_error("the picture is too large");

    Picture picture;
    picture.width = static_cast<int>(image.width);
    picture.height = static_cast<int>(image.height);
    picture.pixels.resize(static_cast<std::size_t>(image.width) * image.height);
    if (image.format & PNG_FORMAT_FLAG_COLORMAP) {
        image.format = PNG_FORMAT_BGRA_COLORMAP;
        picture.palette.resize(256);
        picture.indexes.resize(picture.pixels.size());
        check(png_image_finish_read(&image, nullptr, picture.indexes.data(), 0, picture.palette.data()));
        std::transform(picture.indexes.begin(), picture.indexes.end(), picture.pixels.begin(),
                       [&](std::uint8_t index) { return picture.palette[index]; });
        picture.palette.resize(image.colormap_entries);
    } else {
        image.format = PNG_FORMAT_BGRA;
        check(png_image_finish_read(&image, nullptr, picture.pixels.data(), 0, nullptr));
    }
    picture.transparent = HasTransparentParts(picture.pixels);
    return picture;
}

std::vector<std::uint8_t> PngData(const Picture& picture) {
    PngImage image;
    image.width = static_cast<png_uint_32>(picture.width);
    image.height = static_cast<png_uint_32>(picture.height);
    image.format = picture.transparent ? PNG_FORMAT_BGRA : PNG_FORMAT_BGR;
    std::vector<std::uint8_t> pixels;
    for (const Pixel& pixel : picture.pixels)
        pixels.insert(pixels.end(), pixel.begin(), pixel.end() - (picture.transparent ? 0 : 1));
    png_alloc_size_t size = PNG_IMAGE_PNG_SIZE_MAX(image);
    std::vector<std::uint8_t> file(size);
    if (!png_image_write_to_memory(&image, file.data(), &size, 0, pixels.data(), 0, nullptr))
        throw std::runtime_error("the picture can't be stored: " + std::string(image.message));
    file.resize(size);
    return file;
}

void LayOver(Picture* picture, const Pixel& ground) {
    constexpr Pixel Clear{255, 0, 255, 255};
    constexpr int Steps = 15;  // as smooth to the eye as 255, and few colours for a palette
    for (Pixel& pixel : picture->pixels) {
        const int opacity = (pixel[3] * Steps + 127) / 255;
        for (int i = 0; i < 3; ++i)
            pixel[i] = static_cast<std::uint8_t>((pixel[i] * opacity + ground[i] * (Steps - opacity)) / Steps);
        pixel[3] = 255;
        if (opacity == 0) pixel = Clear;
    }
    picture->palette.clear();
    picture->transparent = false;
}

std::vector<std::uint8_t> BitmapData(Picture picture, int bits) {
    if (bits == 4) {
        picture.indexes = NearestSystemColours(picture);
        picture.palette.assign(SystemColours.begin(), SystemColours.end());
    }
    if (bits == 0) bits = SmallestDepth(picture);
    if (picture.transparent && bits != 32) throw std::runtime_error("a picture with transparent parts needs 32 bits");

    ByteWriter out;
    WriteHeader(&out, picture.width, picture.height, bits, ImageBytes(picture, bits));
    if (bits > 8) {
        WritePixels(&out, picture, bits / 8);
        return out.bytes;
    }
    if (picture.palette.empty()) MakePalette(&picture);
    const std::size_t colours = std::size_t{1} << bits;
    if (picture.palette.size() > colours)
        throw std::runtime_error("the picture has more than " + std::to_string(colours) + " colours");
    picture.palette.resize(colours);
    for (const Pixel& colour : picture.palette) {
        for (int i = 0; i < 3; ++i) out.Byte(colour[i]);
        out.Byte(0);
    }
    WriteIndexes(&out, picture, bits);
    return out.bytes;
}

std::vector<std::uint8_t> PictureGroup::Add(const Picture& picture, int hotX, int hotY, std::uint16_t number) {
    const auto fits = [](int side) { return side >= 1 && side <= 256; };
    if (!fits(picture.width) || !fits(picture.height))
        throw std::runtime_error("icons and cursors have from 1 to 256 pixels a side");
    if (hotX >= picture.width || hotY >= picture.height)
        throw std::runtime_error("the hot spot lies outside the picture");
    const auto width = static_cast<std::uint32_t>(picture.width), height = static_cast<std::uint32_t>(picture.height);
    ByteWriter data;
    if (isCursor_) {
        data.Word(static_cast<std::uint32_t>(hotX));
        data.Word(static_cast<std::uint32_t>(hotY));
        entries_.Word(width);
        entries_.Word(height * 2);
    } else {
        entries_.Byte(width);  // 0 means 256
        entries_.Byte(height);
        entries_.Word(0);
    }
    WriteIcon(&data, picture);
    entries_.Word(1);
    entries_.Word(32);
    entries_.DoubleWord(static_cast<std::uint32_t>(data.bytes.size()));
    entries_.Word(number);
    ++count_;
    return data.bytes;
}

std::vector<std::uint8_t> PictureGroup::List() const {
    ByteWriter list;
    list.Word(0);
    list.Word(isCursor_ ? 2 : 1);
    list.Word(count_);
    list.bytes.insert(list.bytes.end(), entries_.bytes.begin(), entries_.bytes.end());
    return list.bytes;
}
