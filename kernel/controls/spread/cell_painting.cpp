#include "kernel/controls/spread/cell_painting.h"

#include <algorithm>
#include <string>

#include "kernel/controls/spread/cell_controls.h"
#include "kernel/controls/spread/slider_cells.h"
#include "platform/screen/image_list.h"

namespace {

constexpr LONG Margin = 5;             // between a cell's edge and what stands in it
constexpr LONG PictureGap = 4;         // between a picture and the text
constexpr LONG TextGap = 3;            // between a text and its slider
constexpr LONG StripGap = 2;           // between the pictures of a strip
constexpr LONG MostStripPictures = 8;  // a cell has as many bits for them
constexpr WORD FrameControlBits = QVSPCELL_INACTIVE | QVSPCELL_PUSHED | QVSPCELL_CHECKED;
constexpr int FrameControlShift = 11;
constexpr char Dots[] = "...";

bool HasButton(const _spreadcol& column, const QVSPREADCELL& cell) {
    return column.flags & QVSPCOL_BUTTON && cell.flags & QVSPCELL_BUTTON;
}

SIZE PictureSize(const _spreadcol& column, const QVSPREADCELL& cell) {
    SIZE size{cell.imageWidth, cell.imageHeight};
    if (column.flags & QVSPCOL_IMAGE) {
        int width = 0, height = 0;
        ImageList_GetIconSize(static_cast<HIMAGELIST>(cell.images), &width, &height);
        return {width, height};
    }
    BITMAP strip{};
    if ((size.cx <= 0 || size.cy <= 0) && GetObject(cell.images, sizeof strip, &strip)) {
        if (size.cx <= 0) size.cx = strip.bmWidth;
        if (size.cy <= 0) size.cy = strip.bmHeight;
    }
    return size;
}

/// How much of the cell's left side its picture takes.
LONG PictureSpace(const Spread& spread, const _spreadcol& column, const QVSPREADCELL& cell) {
    if (AlignmentOf(column, cell) != QVSPCOL_LEFT) return 0;
    if (HasButton(column, cell) && !(column.flags & (QVSPCOL_IMAGE | QVSPCOL_IMAGESTRIP)))
        return spread.geometry.rowHeight;
    if (column.flags & (QVSPCOL_IMAGE | QVSPCOL_IMAGESTRIP) && cell.images)
        return PictureSize(column, cell).cx + PictureGap;
    return 0;
}

/// An image at the right has its text at the left.
bool IsImageAtRight(const _spreadcol& column, const QVSPREADCELL& cell) {
    return column.flags & QVSPCOL_IMAGE && AlignmentOf(column, cell) == QVSPCOL_RIGHT;
}

LONG CountInStrip(const QVSPREADCELL& cell, LONG width) {
    BITMAP strip{};
    return GetObject(cell.images, sizeof strip, &strip) ? std::max<LONG>(strip.bmWidth / width, 1) : 1;
}

/// Of all pictures in the cell.
LONG PicturesWidth(const _spreadcol& column, const QVSPREADCELL& cell) {
    if (!(column.flags & (QVSPCOL_IMAGE | QVSPCOL_IMAGESTRIP)) || !cell.images) return 0;
    const LONG width = PictureSize(column, cell).cx;
    if (column.flags & QVSPCOL_IMAGE || width <= 0) return width;
    return CountInStrip(cell, width) * (width + StripGap) - StripGap;
}

LONG WidthOf(HDC dc, std::string_view text) {
    SIZE size{};
    if (!text.empty()) GetTextExtentPoint32(dc, text.data(), static_cast<int>(text.size()), &size);
    return size.cx;
}

/// Fills the area and writes into it from `left` to `right`. What doesn't fit ends in three dots.
void DrawCellText(const Spread& spread, HDC dc, const RECT& area, LONG left, LONG right, int alignment,
                  std::string_view text) {
    const LONG room = right - left;
    const LONG y = area.bottom - TextBottom(spread);
    std::string cut;
    if (alignment != QVSPCOL_CENTER && WidthOf(dc, text) > room) {
        SIZE size{};
        int fits = 0;
        GetTextExtentExPoint(dc, text.data(), static_cast<int>(text.size()), room - WidthOf(dc, Dots), &fits, nullptr,
                             &size);
        cut.assign(text.substr(0, static_cast<std::size_t>(fits))).append(Dots);
        text = cut;
    }
    const LONG x = alignment == QVSPCOL_LEFT ? left : alignment == QVSPCOL_RIGHT ? right : (left + right) / 2;
    const UINT horizontal = alignment == QVSPCOL_LEFT ? TA_LEFT : alignment == QVSPCOL_RIGHT ? TA_RIGHT : TA_CENTER;
    SetTextAlign(dc, horizontal | TA_BOTTOM);
    ExtTextOut(dc, x, y, ETO_OPAQUE | ETO_CLIPPED, &area, text.data(), static_cast<UINT>(text.size()), nullptr);
}

// ---- Pictures

bool IsPressed(const Spread& spread, DWORD row, DWORD column) {
    const SpreadPress& press = spread.press;
    return press.onButton && press.isOverButton && press.row == row && press.column == column;
}

void DrawCheckBox(HDC dc, const QVSPREADCELL& cell, RECT place, bool isPressed) {
    const UINT type = cell.flags >> FrameControlShift;
    UINT state = cell.flags & FrameControlBits;
    // While it is held down it shows what the release will bring.
    if (isPressed && !(state & DFCS_INACTIVE))
        state = type == DFCS_BUTTONRADIO ? state | DFCS_PUSHED | DFCS_CHECKED : (state | DFCS_PUSHED) ^ DFCS_CHECKED;
    // Boxes have an odd height: where they can't stand in the middle, they stand with the text, which is lower.
    if ((place.bottom - place.top) % 2 == 0) ++place.top;
    DrawFrameControl(dc, &place, DFC_BUTTON, type | state);
}

/// An image, or a small button that shows one.
void DrawImage(HDC dc, const QVSPREADCELL& cell, const RECT& place, bool isPressed) {
    const auto images = static_cast<HIMAGELIST>(cell.images);
    if (!(cell.flags & QVSPCELL_BUTTON)) {
        ImageList_Draw(images, cell.value, dc, place.left, place.top, ILD_TRANSPARENT);
        return;
    }
    // One that can be checked has an image for each state. With the same one for both it only shows its edge.
    const bool hasStates = cell.flags >> FrameControlShift == DFCS_BUTTONCHECK;
    const auto value = static_cast<DWORD>(cell.value);
    const bool isDown = isPressed || (hasStates && cell.flags & QVSPCELL_CHECKED);
    RECT edge = place;
    InflateRect(&edge, 1, 1);
    if (isDown || (hasStates && LOWORD(value) == HIWORD(value))) DrawEdge(dc, &edge, BDR_SUNKENOUTER, BF_RECT);
    ImageList_Draw(images, hasStates && isDown ? HIWORD(value) : LOWORD(value), dc, place.left, place.top,
                   ILD_TRANSPARENT);
}

/// The pictures of a bitmap strip whose bits are set. Its rows are for the three looks.
void DrawStrip(HDC dc, const QVSPREADCELL& cell, const RECT& area, SIZE size, int alignment, CellLook look) {
    BITMAP strip{};
    if (size.cx <= 0 || !GetObject(cell.images, sizeof strip, &strip)) return;
    const LONG count = CountInStrip(cell, size.cx);
    const LONG width = count * (size.cx + StripGap) - StripGap;
    const LONG row = static_cast<LONG>(look) * size.cy + size.cy <= strip.bmHeight ? static_cast<LONG>(look) : 0;
    LONG x = alignment == QVSPCOL_LEFT     ? area.left + Margin
             : alignment == QVSPCOL_CENTER ? (area.left + area.right - width) / 2
                                           : area.right - Margin - width;
    const LONG y = (area.top + area.bottom - size.cy) / 2;
    const HDC memory = CreateCompatibleDC(dc);
    const HGDIOBJ old = SelectObject(memory, cell.images);
    const int saved = SaveDC(dc);
    IntersectClipRect(dc, area.left, area.top, area.right, area.bottom);
    for (LONG i = 0; i < std::min(count, MostStripPictures); ++i, x += size.cx + StripGap)
        if (cell.flags >> 8 & 1 << i) BitBlt(dc, x, y, size.cx, size.cy, memory, i * size.cx, row * size.cy, SRCCOPY);
    RestoreDC(dc, saved);
    SelectObject(memory, old);
    DeleteDC(memory);
}

void DrawPicture(Spread& spread, HDC dc, DWORD row, DWORD index, const QVSPREADCELL& cell, const RECT& area,
                 CellLook look) {
    const _spreadcol& column = spread.geometry.columns[index];
    const int alignment = AlignmentOf(column, cell);
    const bool isPressed = IsPressed(spread, row, index);
    if (column.flags & QVSPCOL_IMAGE) {
        if (!cell.images) return;
        const SIZE size = PictureSize(column, cell);
        const LONG x = alignment == QVSPCOL_LEFT     ? area.left + Margin
                       : alignment == QVSPCOL_CENTER ? (area.left + area.right - size.cx) / 2
                                                     : area.right - Margin - size.cx;
        const LONG y = (area.top + area.bottom - size.cy) / 2;
        DrawImage(dc, cell, {x, y, x + size.cx, y + size.cy}, isPressed);
    } else if (HasButton(column, cell)) {
        RECT place = area;
        if (alignment == QVSPCOL_LEFT && !(column.flags & QVSPCOL_IMAGESTRIP))
            place.right = std::min(area.left + Margin + spread.geometry.rowHeight, area.right);
        DrawCheckBox(dc, cell, place, isPressed);
    } else if (column.flags & QVSPCOL_IMAGESTRIP && cell.images) {
        DrawStrip(dc, cell, area, PictureSize(column, cell), alignment, look);
    }
}

}  // namespace

int AlignmentOf(const _spreadcol& column, const QVSPREADCELL& cell) {
    const int alignment = (cell.flags & QVSPCELL_ALIGNMENT ? cell.alignment : column.flags) & QVSPCOL_CENTER;
    return alignment == QVSPCOL_LEFT || alignment == QVSPCOL_CENTER ? alignment : QVSPCOL_RIGHT;
}

RECT WithoutLines(const Spread& spread, const RECT& cell) {
    return {cell.left, cell.top, cell.right - (spread.style & QVSPS_VERTLINES ? 1 : 0),
            cell.bottom - (spread.style & QVSPS_HORZLINES ? 1 : 0)};
}

LONG TextBottom(const Spread& spread) { return 1 + (spread.extraRowHeight + 1) / 2; }

COLORREF GroundColour(const Spread& spread, CellLook look) {
    if (look == CellLook::Plain) return spread.windowColour;
    return GetSysColor(look == CellLook::Selected ? COLOR_HIGHLIGHT : COLOR_BTNFACE);
}

void DrawCell(Spread& spread, HDC dc, DWORD row, DWORD index, const RECT& area, CellLook look) {
    const QVSPREADCELL& cell = *spread.source.GetCell(&spread.source, row, index, QVSPPURPOSE_PAINT);
    const _spreadcol& column = spread.geometry.columns[index];
    SetBkColor(dc, GroundColour(spread, look));
    // The colour of a cell may not be readable on that of the selection.
    SetTextColor(dc, look == CellLook::Selected     ? GetSysColor(COLOR_HIGHLIGHTTEXT)
                     : cell.flags & QVSPCELL_COLOUR ? cell.colour
                                                    : spread.textColour);
    const HGDIOBJ font = cell.flags & QVSPCELL_FONT ? SelectObject(dc, cell.font) : nullptr;
    const QVSPREADCONTROL* const button = FindButtonCell(spread, index);
    const bool isCurrent = row == spread.currentRow && index == spread.currentColumn;
    if (const QVSPREADCONTROL* const slider = FindSliderCell(spread, index)) {
        const int alignment = AlignmentOf(column, cell);
        const SliderCellParts parts =
            PartsOfSliderCell(*slider, area, alignment != QVSPCOL_RIGHT, isCurrent && spread.hasFocus);
        const bool isSpinner = slider->kind == QVSPCONTROL_SPINNER;
        DrawCellText(spread, dc, area, parts.text.left + (isSpinner ? Margin : 0), parts.text.right - TextGap,
                     isSpinner ? alignment : QVSPCOL_RIGHT,
                     IsRectEmpty(&parts.text) ? std::string_view() : TextOf(cell));
        if (font) SelectObject(dc, font);
        if (!IsRectEmpty(&parts.slider)) DrawSliderCell(spread, dc, row, index, parts.slider, cell.value);
        return;
    }
    const bool isImageAtRight = IsImageAtRight(column, cell);
    // Pictures in the middle stand alone, and so do strips at the right.
    const bool hasText = button ? ShowsText(*button, isCurrent)
                                : !(column.flags & (QVSPCOL_IMAGE | QVSPCOL_IMAGESTRIP)) || isImageAtRight ||
                                      AlignmentOf(column, cell) == QVSPCOL_LEFT;
    RECT room = button ? BesideButton(*button, area) : area;
    if (isImageAtRight) room.right -= PicturesWidth(column, cell) + PictureGap;
    DrawCellText(spread, dc, area, room.left + TextOffset(spread, index, cell), room.right - Margin,
                 button || isImageAtRight ? QVSPCOL_LEFT : AlignmentOf(column, cell),
                 hasText ? TextOf(cell) : std::string_view());
    if (button)
        DrawButtonCell(spread, dc, area, *button, IsPressed(spread, row, index));
    else
        DrawPicture(spread, dc, row, index, cell, area, look);
    if (font) SelectObject(dc, font);
}

void DrawHeaderCell(Spread& spread, HDC dc, DWORD row, const RECT& area) {
    static const QVSPREADCELL Empty{};
    const bool hasText = row <= static_cast<DWORD>(spread.numberLimit);
    const QVSPREADCELL& cell =
        hasText ? *spread.source.GetHeaderCell(&spread.source, row, QVSPREAD_ALL, QVSPPURPOSE_PAINT) : Empty;
    DrawCellText(spread, dc, area, area.left, area.right - Margin, QVSPCOL_RIGHT, TextOf(cell));
    if (cell.images && cell.flags >> 8) DrawStrip(dc, cell, area, PictureSize({}, cell), QVSPCOL_LEFT, CellLook::Plain);
}

LONG MeasureCell(Spread& spread, HDC dc, DWORD row, DWORD index) {
    const QVSPREADCELL& cell = *spread.source.GetCell(&spread.source, row, index, QVSPPURPOSE_PAINT);
    const _spreadcol& column = spread.geometry.columns[index];
    const HGDIOBJ font = cell.flags & QVSPCELL_FONT ? SelectObject(dc, cell.font) : nullptr;
    const LONG pictures = PicturesWidth(column, cell);
    LONG width = TextOffset(spread, index, cell) + WidthOf(dc, TextOf(cell));
    if (IsImageAtRight(column, cell) && !TextOf(cell).empty()) width += PictureGap + pictures;
    width = std::max(width, Margin + pictures) + Margin + 1 + LeastSliderWidth(spread, index);
    if (const QVSPREADCONTROL* const button = FindButtonCell(spread, index)) width += SpaceOfButton(*button);
    if (font) SelectObject(dc, font);
    return width;
}

LONG TextOffset(const Spread& spread, DWORD column, const QVSPREADCELL& cell) {
    return Margin + PictureSpace(spread, spread.geometry.columns[column], cell);
}
