#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/screen/surface.h"

/// A white picture with a device context to draw into it.
class Canvas {
public:
    explicit Canvas(int width = 20, int height = 20, int scale = 1)
        : surface(std::make_shared<Surface>(width, height, scale)),
          dc(CreateSurfaceDC(surface, {}, Region(RECT{0, 0, width, height}), {})) {
        Clear();
    }
    ~Canvas() { DeleteDC(dc); }
    Canvas(const Canvas&) = delete;
    Canvas& operator=(const Canvas&) = delete;

    void Clear(COLORREF colour = RGB(255, 255, 255)) {
        const HBRUSH brush = CreateSolidBrush(colour);
        const RECT all{0, 0, surface->Width(), surface->Height()};
        FillRect(dc, &all, brush);
        DeleteObject(brush);
    }
    std::uint32_t At(int x, int y) const { return surface->PixelAt(x, y); }

    /// One text a row: '.' for white pixels, '#' for black, the letters of `colours` for others, '?' for the rest.
    std::vector<std::string> Rows(const std::vector<std::pair<char, std::uint32_t>>& colours = {}) const {
        std::vector<std::string> rows;
        for (int y = 0; y < surface->Height(); ++y) {
            std::string row;
            for (int x = 0; x < surface->Width(); ++x) {
                const std::uint32_t pixel = At(x, y);
                char letter = pixel == 0xFFFFFF ? '.' : pixel == 0 ? '#' : '?';
                for (const auto& [name, colour] : colours)
                    if (pixel == colour) letter = name;
                row += letter;
            }
            rows.push_back(row);
        }
        return rows;
    }
    int CountOf(std::uint32_t pixel) const {
        int count = 0;
        for (int y = 0; y < surface->Height(); ++y)
            for (int x = 0; x < surface->Width(); ++x) count += At(x, y) == pixel;
        return count;
    }
    /// The box of everything that isn't white.
    RECT InkBox() const {
        RECT box{1000, 1000, 0, 0};
        for (int y = 0; y < surface->Height(); ++y)
            for (int x = 0; x < surface->Width(); ++x)
                if (At(x, y) != 0xFFFFFF)
                    box = {std::min(box.left, x), std::min(box.top, y), std::max(box.right, x + 1),
                           std::max(box.bottom, y + 1)};
        return box;
    }
    /// Leaves a picture to look at: pictures/NAME.png below the build folder.
    void Save(const std::string& name) const {
        std::filesystem::create_directories("pictures");
        EXPECT_TRUE(WriteSurfacePng(*surface, ("pictures/" + name + ".png").c_str()));
    }

    std::shared_ptr<Surface> surface;
    HDC dc;
};

using Rows = std::vector<std::string>;

inline int WidthOf(HDC dc, std::string_view text) {
    SIZE size{};
    GetTextExtentPoint32(dc, text.data(), static_cast<int>(text.size()), &size);
    return size.cx;
}
