#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "tools/resources/container.h"

// Pictures, and the forms in which resources store them.

using Pixel = std::array<std::uint8_t, 4>;  ///< blue, green, red, alpha

struct Picture {
    int width = 0;
    int height = 0;
    std::vector<Pixel> pixels;          ///< rows from the top
    std::vector<Pixel> palette;         ///< of a file that has one
    std::vector<std::uint8_t> indexes;  ///< into the palette
    bool transparent = false;
};

bool HasTransparentParts(const std::vector<Pixel>& pixels);

/// Throws std::runtime_error.
Picture ReadPng(const std::string& path);
std::vector<std::uint8_t> PngData(const Picture& picture);

/// Lays soft edges over the ground on which the picture will mostly be seen. What is clear becomes magenta, which image
/// lists take for that.
void LayOver(Picture* picture, const Pixel& ground);

/// A DIB without file header. 0 bits choose the smallest depth that loses nothing; 4 bits always have the sixteen
/// colours of the system, in whose order the program replaces some. Throws std::runtime_error.
std::vector<std::uint8_t> BitmapData(Picture picture, int bits);

/// The sizes of one icon or cursor, and the list that leads to them.
class PictureGroup {
public:
    explicit PictureGroup(bool isCursor) : isCursor_(isCursor) {}

    /// The data of a picture that will be stored under the number. Throws std::runtime_error.
    std::vector<std::uint8_t> Add(const Picture& picture, int hotX, int hotY, std::uint16_t number);
    bool IsEmpty() const { return count_ == 0; }
    std::vector<std::uint8_t> List() const;

private:
    bool isCursor_;
    std::uint16_t count_ = 0;
    ByteWriter entries_;
};
