#pragma once

#include <memory>

#include "platform/screen/image_list.h"

// The look of the program's own windows: the pictures of its buttons, and a background that users can give it in a
// "skins.ini" beside their templates and presets.

struct GlyphStrip {
    HIMAGELIST normal = nullptr;  ///< without it there are no pictures at all
    HIMAGELIST hot = nullptr;
    HIMAGELIST disabled = nullptr;
    SIZE size{};
};

/// Between tabs that are drawn like those of the tab control.
struct TabEdges {
    HIMAGELIST images = nullptr;
    SIZE size{};
};

struct DeleteBitmap {
    using pointer = HBITMAP;
    void operator()(HBITMAP bitmap) const { DeleteObject(bitmap); }
};
using UniqueBitmap = std::unique_ptr<void, DeleteBitmap>;

struct SkinBitmap {
    UniqueBitmap bitmap;
    bool hasPalette = true;  ///< only such pictures take other colours
    bool isTiled = false;
    bool isColorized = false;
    bool keepsMagenta = false;
};

struct Skin {
    Skin() = default;
    ~Skin();
    Skin(const Skin&) = delete;
    Skin& operator=(const Skin&) = delete;

    GlyphStrip mainButtons;
    GlyphStrip explorerButtons;
    GlyphStrip explorerIcons;
    TabEdges tabEdges[2];  ///< for each shape
    SkinBitmap background;
    UniqueBitmap shown;  ///< the background in the user's colours
};

void Skin_Load(Skin& skin, DWORD base);
void Skin_Colorize(Skin& skin);  ///< after the system colours have changed

/// The background from this point on, as if it began there; from the rectangle's corner without one.
void Skin_FillRect(const Skin& skin, HDC dc, const RECT& rectangle, const POINT* origin = nullptr);
/// As DrawEdge, with the background in place of the face colour.
void Skin_DrawEdge(const Skin& skin, HDC dc, RECT* rectangle, UINT edge, UINT flags);
HBRUSH Skin_GetBackgroundBrush();
/// A frame, or the whole rectangle where its sides would meet, by an operation of PatBlt.
void Draw_FrameRect(HDC dc, const RECT& rectangle, int width, int height, DWORD operation);
