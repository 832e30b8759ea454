#pragma once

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

struct Skin {
    GlyphStrip mainButtons;
    GlyphStrip explorerButtons;
    GlyphStrip explorerIcons;
    TabEdges tabEdges[2];  ///< for each shape
};

void Skin_Load(DWORD base);
void Skin_Free();
void Skin_Colorize();  ///< after the system colours have changed
const Skin& Skin_Current();

/// The background from this point on, as if it began there; from the rectangle's corner without one.
void Skin_FillRect(HDC dc, const RECT& rectangle, const POINT* origin = nullptr);
/// As DrawEdge, with the background in place of the face colour.
void Skin_DrawEdge(HDC dc, RECT* rectangle, UINT edge, UINT flags);
HBRUSH Skin_GetBackgroundBrush();
/// A frame, or the whole rectangle where its sides would meet, by an operation of PatBlt.
void Draw_FrameRect(HDC dc, const RECT& rectangle, int width, int height, DWORD operation);
