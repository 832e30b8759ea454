#pragma once

#include "platform/screen/gdi.h"

// Drawing uncompressed pictures scaled into a rectangle.

using HDRAWDIB = struct DrawDibHandle*;

constexpr UINT DDF_SAME_HDC = 0x0004;
constexpr UINT DDF_SAME_DRAW = 0x0008;
constexpr UINT DDF_BACKGROUNDPAL = 0x0200;
constexpr UINT DDF_HALFTONE = 0x1000;

HDRAWDIB DrawDibOpen();
BOOL DrawDibClose(HDRAWDIB drawDib);
BOOL DrawDibDraw(HDRAWDIB drawDib, HDC dc, int x, int y, int width, int height, BITMAPINFOHEADER* header, void* bits,
                 int sourceX, int sourceY, int sourceWidth, int sourceHeight, UINT flags);
