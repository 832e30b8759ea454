#include "kernel/controls/spread/paint.h"

#include <algorithm>
#include <iterator>
#include <string_view>

#include "kernel/controls/spread/cell_painting.h"
#include "kernel/controls/spread/mouse.h"
#include "kernel/controls/spread/selection.h"
#include "kernel/controls/spread/tip.h"
#include "platform/screen/painter.h"

namespace {

constexpr LONG HeaderPadding = 2;  // above and below the titles
constexpr LONG ArrowRoom = 13;
constexpr LONG MeasuredPadding = 19;  // of a title that a column is fitted to
constexpr std::size_t MostTitleLines = 3;

class Brush {
public:
    explicit Brush(COLORREF colour) : brush_(CreateSolidBrush(colour)) {}
    explicit Brush(HBITMAP pattern) : brush_(CreatePatternBrush(pattern)) { DeleteObject(pattern); }
    ~Brush() { DeleteObject(brush_); }
    Brush(const Brush&) = delete;
    Brush& operator=(const Brush&) = delete;
    operator HBRUSH() const { return brush_; }

private:
    HBRUSH brush_;
};

HBITMAP Dots() {
    static constexpr BYTE Rows[16] = {0xAA, 0xAA, 0x55, 0x55, 0xAA, 0xAA, 0x55, 0x55,
                                      0xAA, 0xAA, 0x55, 0x55, 0xAA, 0xAA, 0x55, 0x55};
    return CreateBitmap(16, 8, 1, 1, Rows);
}

/// The colour of lines on the ground of the selection.
COLORREF Lighter(COLORREF colour) {
    const auto lighter = [](BYTE channel) { return (5u * channel + 255u) / 6u; };
    return RGB(lighter(GetRValue(colour)), lighter(GetGValue(colour)), lighter(GetBValue(colour)));
}

struct Painting {
    Spread& spread;
    HDC dc;
    RECT due;
    std::vector<ShownColumn> columns = ShownColumns(spread.geometry);
    Brush line{Dots()};
    Brush solidLine{look::GridLine};
    Brush selectedLine{Lighter(GetSysColor(COLOR_HIGHLIGHT))};
};

void Fill(HDC dc, const RECT& area, HBRUSH brush) {
    if (!IsRectEmpty(&area)) FillRect(dc, &area, brush);
}

void FillGround(const Painting& p, const RECT& area) {
    SetBkColor(p.dc, p.spread.windowColour);
    ExtTextOut(p.dc, 0, 0, ETO_OPAQUE, &area, "", 0, nullptr);
}

// ---- Headers

std::vector<std::string_view> LinesOf(std::string_view title) {
    std::vector<std::string_view> lines;
    while (lines.size() < MostTitleLines) {
        const std::size_t end = title.find('\n');
        lines.push_back(title.substr(0, end));
        if (end == std::string_view::npos) break;
        title.remove_prefix(end + 1);
    }
    return lines;
}

LONG TitleWidth(HDC dc, std::string_view title) {
    LONG widest = 0;
    for (std::string_view line : LinesOf(title)) {
        SIZE size{};
        GetTextExtentPoint32(dc, line.data(), static_cast<int>(line.size()), &size);
        widest = std::max(widest, size.cx);
    }
    return widest;
}

/// Whether a selection reaches through this row or column. In a list of whole rows every selection reaches through
/// all columns, and saying so tells nothing.
bool IsRowMarked(const Spread& spread, DWORD row) {
    return AllowsSeveral(spread) && !SelectsWholeColumns(spread) &&
           std::any_of(spread.ranges.begin(), spread.ranges.end(), [row](const QVSPREADRANGE& range) {
               return Contains({range.firstRow, 0, range.secondRow, 0}, row, 0);
           });
}
bool IsColumnMarked(const Spread& spread, DWORD column) {
    return AllowsSeveral(spread) && !SelectsWholeRows(spread) &&
           std::any_of(spread.ranges.begin(), spread.ranges.end(), [column](const QVSPREADRANGE& range) {
               return Contains({0, range.firstColumn, 0, range.secondColumn}, 0, column);
           });
}

void FillHeader(const Painting& p, const RECT& area, bool isMarked) {
    SetBkColor(p.dc, isMarked ? look::Pressed : GetSysColor(COLOR_BTNFACE));
    ExtTextOut(p.dc, 0, 0, ETO_OPAQUE, &area, "", 0, nullptr);
}

/// Seven pixels wide, right of the title.
void DrawSortArrow(HDC dc, LONG left, LONG middle, bool pointsDown) {
    const HBRUSH brush = GetSysColorBrush(COLOR_BTNTEXT);
    for (LONG i = 0; i < 4; ++i) {
        const LONG y = pointsDown ? middle - 2 + i : middle + 1 - i;
        Fill(dc, {left + i, y, left + 7 - i, y + 1}, brush);
    }
}

void DrawTitle(const Painting& p, const ShownColumn& column, const RECT& cell) {
    const Spread& spread = p.spread;
    const std::string_view title = spread.titles + spread.geometry.columns[column.index].title;
    const LONG width = TitleWidth(p.dc, title), room = cell.right - cell.left;
    LONG centre = (cell.left + cell.right) / 2;
    if (column.index == spread.sortColumn && room >= width + ArrowRoom - 1) {
        centre -= ArrowRoom / 2;
        DrawSortArrow(p.dc, centre + (width + 1) / 2 + 4, (cell.top + cell.bottom) / 2, spread.sortsDown);
    }
    const bool isGrey =
        !IsWindowEnabled(spread.window) || spread.geometry.columns[column.index].flags & QVSPCOL_GREYTITLE;
    SetTextColor(p.dc, GetSysColor(isGrey ? COLOR_GRAYTEXT : COLOR_BTNTEXT));
    // A title that is too long shows its beginning.
    const bool fits = width <= room;
    SetTextAlign(p.dc, (fits ? TA_CENTER : TA_LEFT) | TA_TOP);
    SetBkMode(p.dc, TRANSPARENT);
    // Titles of fewer lines than others stand with their last ones.
    const std::vector<std::string_view> lines = LinesOf(title);
    LONG y = cell.bottom - HeaderPadding + 1 - static_cast<LONG>(lines.size()) * spread.geometry.digit.cy;
    for (std::string_view line : lines) {
        ExtTextOut(p.dc, fits ? centre : cell.left + HeaderPadding, y, ETO_CLIPPED, &cell, line.data(),
                   static_cast<UINT>(line.size()), nullptr);
        y += spread.geometry.digit.cy;
    }
    SetBkMode(p.dc, OPAQUE);
}

void DrawColumnHeader(const Painting& p) {
    const SpreadGeometry& geometry = p.spread.geometry;
    const HBRUSH line = GetSysColorBrush(COLOR_BTNSHADOW);
    const LONG bottom = geometry.columnHeaderHeight - 1;
    FillHeader(p, {0, 0, geometry.client.cx, bottom}, false);
    Fill(p.dc, {0, bottom, geometry.client.cx, bottom + 1}, line);
    for (const ShownColumn& column : p.columns) {
        const RECT cell{column.left, 0, column.right - 1, bottom};
        if (cell.right < p.due.left || cell.left >= p.due.right) continue;
        if (IsColumnMarked(p.spread, column.index)) FillHeader(p, cell, true);
        DrawTitle(p, column, cell);
        Fill(p.dc, {cell.right, 0, column.right, bottom}, line);
    }
    if (geometry.rowHeaderWidth == 0) return;
    const LONG right = geometry.rowHeaderWidth;
    if (IsSelected(p.spread, QVSPREAD_ALL, QVSPREAD_ALL)) FillHeader(p, {0, 0, right, bottom}, true);
    Fill(p.dc, {right, 0, right + 1, bottom}, line);
}

/// The rows, and the empty line behind them where the cursor may stand.
DWORD LinesToPaint(const SpreadGeometry& geometry) { return geometry.rowCount + (geometry.hasAppendRow ? 1 : 0); }

void DrawRowHeader(const Painting& p) {
    Spread& spread = p.spread;
    const SpreadGeometry& geometry = spread.geometry;
    const HBRUSH line = GetSysColorBrush(COLOR_BTNSHADOW);
    const LONG right = geometry.rowHeaderWidth, top = geometry.columnHeaderHeight;
    Fill(p.dc, {right, top, right + 1, geometry.client.cy}, line);
    SetTextColor(p.dc, GetSysColor(IsWindowEnabled(spread.window) ? COLOR_BTNTEXT : COLOR_GRAYTEXT));
    DWORD row = RowAt(geometry, std::max(p.due.top, top));
    for (; row < LinesToPaint(geometry) && RowTop(geometry, row) < p.due.bottom; ++row) {
        const LONG y = RowTop(geometry, row), bottom = y + geometry.rowHeight - 1;
        SetBkColor(p.dc, IsRowMarked(spread, row) ? look::Pressed : GetSysColor(COLOR_BTNFACE));
        DrawHeaderCell(spread, p.dc, row, {0, y, right, bottom});
        Fill(p.dc, {0, bottom, right, bottom + 1}, line);
    }
    FillHeader(p, {0, RowTop(geometry, row), right, geometry.client.cy}, false);
}

// ---- Cells

/// Thousands of ranges may be selected, but few of them meet in a row.
std::vector<QVSPREADRANGE> RangesInRow(const Spread& spread, DWORD row) {
    std::vector<QVSPREADRANGE> found;
    std::copy_if(spread.ranges.begin(), spread.ranges.end(), std::back_inserter(found), [row](const auto& range) {
        return Contains({range.firstRow, QVSPREAD_ALL, range.secondRow, QVSPREAD_ALL}, row, 0);
    });
    return found;
}

CellLook LookOf(const Spread& spread, const std::vector<QVSPREADRANGE>& ranges, DWORD row, DWORD column) {
    if (std::none_of(ranges.begin(), ranges.end(), [=](const auto& range) { return Contains(range, row, column); }))
        return CellLook::Plain;
    if (!spread.hasFocus) return CellLook::SelectedWithoutFocus;
    // Outside of lists the current cell has a frame, and is as readable as ever.
    const bool isCurrent = row == spread.currentRow && column == spread.currentColumn;
    return isCurrent && !LooksLikeList(spread) ? CellLook::Plain : CellLook::Selected;
}

void DrawLines(const Painting& p, const RECT& cell, bool isSelected) {
    const DWORD style = p.spread.style;
    const HBRUSH brush = isSelected ? p.selectedLine : style & QVSPS_SOLIDLINES ? p.solidLine : p.line;
    SetTextColor(p.dc, GetSysColor(COLOR_BTNSHADOW));
    SetBkColor(p.dc, p.spread.windowColour);
    if (style & QVSPS_HORZLINES) Fill(p.dc, {cell.left, cell.bottom - 1, cell.right, cell.bottom}, brush);
    if (style & QVSPS_VERTLINES) Fill(p.dc, {cell.right - 1, cell.top, cell.right, cell.bottom}, brush);
}

void DrawRow(const Painting& p, DWORD row) {
    Spread& spread = p.spread;
    const LONG top = RowTop(spread.geometry, row), bottom = top + spread.geometry.rowHeight;
    const bool isRow = row < spread.geometry.rowCount && spread.source.GetRow(&spread.source, row)->row;
    const bool hasLines = (spread.style & (QVSPS_HORZLINES | QVSPS_VERTLINES)) != 0;
    const LONG right = p.columns.empty() ? CellsArea(spread.geometry).left : p.columns.back().right;
    const std::vector<QVSPREADRANGE> ranges = RangesInRow(spread, row);
    for (const ShownColumn& column : p.columns) {
        if (column.right <= p.due.left || column.left >= p.due.right) continue;
        const CellLook look = LookOf(spread, ranges, row, column.index);
        const RECT inner = WithoutLines(spread, {column.left, top, column.right, bottom});
        if (isRow) {
            DrawCell(spread, p.dc, row, column.index, inner, look);
        } else {
            SetBkColor(p.dc, GroundColour(spread, look));
            ExtTextOut(p.dc, 0, 0, ETO_OPAQUE, &inner, "", 0, nullptr);
        }
        if (hasLines) DrawLines(p, {column.left, top, column.right, bottom}, look == CellLook::Selected);
    }
    FillGround(p, {right, top, spread.geometry.client.cx, bottom});
}

/// The current cell has a frame over its lines. In a list one selected row needs no mark of its own.
void DrawCurrentFrame(const Painting& p) {
    const Spread& spread = p.spread;
    const bool isWholeRow = spread.currentColumn == QVSPREAD_ALL;
    const auto cell = CellRect(spread.geometry, spread.currentRow, spread.currentColumn);
    if (!cell || !spread.hasFocus || spread.state == SpreadState::Editing || spread.currentRow == QVSPREAD_ALL) return;
    if (spread.currentRow >= LinesToPaint(spread.geometry)) return;
    const QVSPREADRANGE alone{spread.currentRow, QVSPREAD_ALL, spread.currentRow, QVSPREAD_ALL};
    if (isWholeRow && spread.ranges.size() == 1 && spread.ranges.front() == alone) return;

    RECT frame = *cell;
    if (isWholeRow) {
        frame.left = CellsArea(spread.geometry).left;
        if (!p.columns.empty()) frame.right = std::min(p.columns.back().right, frame.right);
        FrameRect(p.dc, &frame, Brush(look::FocusRing));
        return;
    }
    const HBRUSH brush = GetSysColorBrush(COLOR_HIGHLIGHT);
    constexpr DWORD BothLines = QVSPS_HORZLINES | QVSPS_VERTLINES;
    if ((spread.style & BothLines) == BothLines) {
        --frame.left;
        --frame.top;
        FrameRect(p.dc, &frame, brush);
        InflateRect(&frame, -1, -1);
    }
    FrameRect(p.dc, &frame, brush);
}

void DrawCells(const Painting& p) {
    const Spread& spread = p.spread;
    const SpreadGeometry& geometry = spread.geometry;
    const RECT cells = CellsArea(geometry);
    IntersectClipRect(p.dc, cells.left, cells.top, cells.right, cells.bottom);
    const DWORD end = LinesToPaint(geometry);
    DWORD row = RowAt(geometry, std::max(p.due.top, cells.top));
    for (; row < end && RowTop(geometry, row) < p.due.bottom; ++row) DrawRow(p, row);
    FillGround(p, {cells.left, RowTop(geometry, row), cells.right, cells.bottom});
    if (end == 0 && spread.hasFocus) Painter(p.dc).FocusRing(cells, 0);
    DrawCurrentFrame(p);
}

}  // namespace

void PaintGrid(Spread& spread) {
    RefreshTip(spread);
    PAINTSTRUCT paint;
    const HDC dc = BeginPaint(spread.window, &paint);
    if (spread.state == SpreadState::Locked || spread.state == SpreadState::NoSource) {
        EndPaint(spread.window, &paint);
        return;
    }
    const HGDIOBJ font = SelectObject(dc, spread.font);
    SetTextColor(dc, spread.textColour);
    SetBkColor(dc, spread.windowColour);
    SendMessage(GetParent(spread.window), QVSPREAD_CTLCOLOR, reinterpret_cast<WPARAM>(dc), spread.window);
    spread.textColour = GetTextColor(dc);
    spread.windowColour = GetBkColor(dc);

    const Painting painting{spread, dc, paint.rcPaint};
    const SpreadGeometry& geometry = spread.geometry;
    if (paint.rcPaint.top < geometry.columnHeaderHeight) DrawColumnHeader(painting);
    if (paint.rcPaint.left <= geometry.rowHeaderWidth && geometry.rowHeaderWidth > 0) DrawRowHeader(painting);
    const int saved = SaveDC(dc);
    DrawCells(painting);
    RestoreDC(dc, saved);
    if (geometry.coversBorder) Fill(dc, {0, 0, 1, geometry.client.cy}, GetSysColorBrush(COLOR_BTNSHADOW));
    InvertResizeLine(spread, dc);
    SelectObject(dc, font);
    EndPaint(spread.window, &paint);
}

void EraseGround(Spread& spread, HDC dc) {
    if (!spread.isLayoutDue && spread.state != SpreadState::Locked && spread.state != SpreadState::NoSource) return;
    SendMessage(GetParent(spread.window), WM_CTLCOLOREDIT, reinterpret_cast<WPARAM>(dc), spread.window);
    RECT client{};
    GetClientRect(spread.window, &client);
    ExtTextOut(dc, 0, 0, ETO_OPAQUE, &client, "", 0, nullptr);
}

LONG MeasureColumn(Spread& spread, DWORD index) {
    const SpreadGeometry& geometry = spread.geometry;
    const _spreadcol& column = geometry.columns[index];
    if (column.pixelWidth <= 0) return 0;
    const LONG limit = geometry.client.cx - geometry.rowHeaderWidth;
    const HDC dc = GetDC(spread.window);
    const HGDIOBJ font = SelectObject(dc, spread.font);
    LONG widest = TitleWidth(dc, spread.titles + column.title) + MeasuredPadding;
    for (DWORD row = 0; row < geometry.rowCount && widest < limit; ++row)
        widest = std::max(widest, MeasureCell(spread, dc, row, index));
    SelectObject(dc, font);
    ReleaseDC(spread.window, dc);
    return std::min(widest, limit);
}
