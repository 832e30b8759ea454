#include "platform/screen/draw_dib.h"

#include "platform/screen/device_context.h"

namespace {

struct DrawDibObject : KernelObject {};

bool IsOpen(HDRAWDIB drawDib) { return FindObject<DrawDibObject>(drawDib) != nullptr; }

}  // namespace

HDRAWDIB DrawDibOpen() { return NewObjectHandle<HDRAWDIB>(std::make_shared<DrawDibObject>()); }

BOOL DrawDibClose(HDRAWDIB drawDib) {
    if (!IsOpen(drawDib)) return FALSE;
    TakeHandle(drawDib);
    return TRUE;
}

BOOL DrawDibDraw(HDRAWDIB drawDib, HDC dc, int x, int y, int width, int height, BITMAPINFOHEADER* header, void* bits,
                 int sourceX, int sourceY, int sourceWidth, int sourceHeight, UINT) {
    const auto* info = reinterpret_cast<const BITMAPINFO*>(header);
    const auto format = FormatOfDib(info);
    if (!IsOpen(drawDib) || !format) return FALSE;
    auto* const start = reinterpret_cast<BYTE*>(header);
    if (!bits) bits = start + *StartOfBits({start, sizeof *header});
    if (sourceWidth == -1) sourceWidth = format->width;
    if (sourceHeight == -1) sourceHeight = format->height;
    if (width == -1) width = sourceWidth;
    if (height == -1) height = sourceHeight;
    // Here the source is counted from its top, there from its first stored row.
    const int storedY = format->isTopDown ? sourceY : format->height - sourceY - sourceHeight;
    return StretchDIBits(dc, x, y, width, height, sourceX, storedY, sourceWidth, sourceHeight, bits, info,
                         DIB_RGB_COLORS, SRCCOPY) != 0;
}
