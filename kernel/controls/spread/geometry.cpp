#include "kernel/controls/spread/geometry.h"

#include <algorithm>
#include <limits>
#include <span>

#include "platform/base/clock.h"

namespace {

constexpr LONG WidthUnit = 8;      // of fixed widths: parts of a digit
constexpr LONG ShareUnit = -1000;  // of proportional ones: parts of what is left

short AsWidth(LONG value) {
    return static_cast<short>(
        std::clamp<LONG>(value, std::numeric_limits<short>::min(), std::numeric_limits<short>::max()));
}

LONG PixelsOf(const SpreadGeometry& geometry, DWORD from, DWORD to) {
    LONG pixels = 0;
    for (DWORD i = from; i < std::min(to, geometry.columnCount); ++i) pixels += geometry.columns[i].pixelWidth;
    return pixels;
}

LONG ScrollingWidth(const SpreadGeometry& geometry) {
    return geometry.client.cx - geometry.rowHeaderWidth - PixelsOf(geometry, 0, geometry.frozen);
}

LONG CellsLeft(const SpreadGeometry& geometry) {
    return geometry.rowHeaderWidth > 0 || geometry.coversBorder ? geometry.rowHeaderWidth + 1 : 0;
}

_spreadcol* FillColumn(const SpreadGeometry& geometry, std::span<_spreadcol> columns) {
    const auto wanted = std::find_if(columns.rbegin(), columns.rend(),
                                     [](const _spreadcol& column) { return (column.flags & QVSPCOL_FILL) != 0; });
    if (wanted != columns.rend()) return &*wanted;
    return geometry.fillsLastColumn ? &columns.back() : nullptr;
}

SpreadScroll Scrolled(const SpreadGeometry& geometry, DWORD minimum, DWORD last, DWORD page, DWORD wanted) {
    const DWORD range = last > page ? std::max(last - page, minimum) : minimum;
    if (range == minimum) wanted = minimum;
    if (geometry.keepsPageFull) wanted = std::min(wanted, range);
    return {minimum, range, std::clamp(wanted, minimum, std::max(last, minimum)), page};
}

}  // namespace

std::vector<ShownColumn> ShownColumns(const SpreadGeometry& geometry) {
    std::vector<ShownColumn> shown;
    shown.reserve(geometry.columnCount);
    LONG left = CellsLeft(geometry), right = geometry.rowHeaderWidth + 1;
    for (DWORD i = 0; i < geometry.columnCount; ++i) {
        const LONG width = geometry.columns[i].pixelWidth;
        if (width <= 0 || (i >= geometry.frozen && i < geometry.across.position)) continue;
        right += width;
        shown.push_back({i, left, right});
        left = right;
    }
    return shown;
}

RECT CellsArea(const SpreadGeometry& geometry) {
    return {CellsLeft(geometry), geometry.columnHeaderHeight, geometry.client.cx, geometry.client.cy};
}

RECT ScrollingArea(const SpreadGeometry& geometry) {
    const LONG left = geometry.rowHeaderWidth + PixelsOf(geometry, 0, geometry.frozen) + 1;
    return {std::min(left, geometry.client.cx), std::min(geometry.columnHeaderHeight, geometry.client.cy),
            geometry.client.cx, geometry.client.cy};
}

LONG RowTop(const SpreadGeometry& geometry, DWORD row) {
    row = std::min(row, QVSPREAD_MAXINDEX);  // clients may name any number
    return geometry.columnHeaderHeight + static_cast<LONG>(row - geometry.down.position) * geometry.rowHeight;
}

DWORD LastRow(const SpreadGeometry& geometry) {
    return geometry.hasAppendRow || geometry.rowCount == 0 ? geometry.rowCount : geometry.rowCount - 1;
}

DWORD ColumnAt(const SpreadGeometry& geometry, LONG x) {
    if (x < 0 || (geometry.rowHeaderWidth > 0 && x <= geometry.rowHeaderWidth)) return QVSPREAD_ALL;
    for (const ShownColumn& column : ShownColumns(geometry))
        if (x < column.right) return column.index;
    return geometry.columnCount;
}

DWORD RowAt(const SpreadGeometry& geometry, LONG y) {
    if (y < geometry.columnHeaderHeight) return QVSPREAD_ALL;
    return geometry.down.position + static_cast<DWORD>((y - geometry.columnHeaderHeight) / geometry.rowHeight);
}

std::optional<RECT> CellRect(const SpreadGeometry& geometry, DWORD row, DWORD column) {
    RECT cell{0, 0, geometry.client.cx, geometry.client.cy};
    if (row != QVSPREAD_ALL) {
        if (row < geometry.down.position) return std::nullopt;
        cell.top = RowTop(geometry, row);
        cell.bottom = cell.top + geometry.rowHeight;
    }
    if (column == QVSPREAD_ALL) return cell;
    for (const ShownColumn& shown : ShownColumns(geometry))
        if (shown.index == column) return RECT{shown.left, cell.top, shown.right, cell.bottom};
    return std::nullopt;
}

RECT RangeRect(const SpreadGeometry& geometry, const QVSPREADRANGE& range) {
    RECT area = CellsArea(geometry);
    if (range.firstRow != QVSPREAD_ALL && range.secondRow != QVSPREAD_ALL) {
        const auto [upper, lower] = std::minmax(range.firstRow, range.secondRow);
        if (lower < geometry.down.position) return {};
        area.top = RowTop(geometry, std::max(upper, geometry.down.position));
        area.bottom = RowTop(geometry, lower) + geometry.rowHeight;
    }
    if (range.firstColumn != QVSPREAD_ALL && range.secondColumn != QVSPREAD_ALL) {
        const auto [first, last] = std::minmax(range.firstColumn, range.secondColumn);
        area.right = area.left = 0;
        for (const ShownColumn& shown : ShownColumns(geometry)) {
            if (shown.index < first || shown.index > last) continue;
            if (area.right == 0) area.left = shown.left;
            area.right = shown.right;
        }
    }
    return area;
}

SIZE IdealSize(const SpreadGeometry& geometry) {
    SIZE size{geometry.rowHeaderWidth,
              geometry.rowHeight * static_cast<LONG>(geometry.rowCount) + geometry.columnHeaderHeight - 1};
    for (DWORD i = 0; i < geometry.columnCount; ++i)
        if (const short width = geometry.columns[i].width; width > 0)
            size.cx += MulDiv(width, geometry.digit.cx, WidthUnit);
    if (geometry.rowHeaderWidth || geometry.columnHeaderHeight) {
        size.cx += 4;
        size.cy += 4;
    }
    return size;
}

bool LayOutColumns(const SpreadGeometry& geometry, _spreadcol* first, DWORD count) {
    if (count == 0) return false;
    const std::span columns(first, count);
    const LONG available = std::max<LONG>(geometry.client.cx - geometry.rowHeaderWidth, 0);
    LONG left = available;
    for (_spreadcol& column : columns) {
        column.pixelWidth = column.width < 0 ? short{0} : AsWidth(MulDiv(column.width, geometry.digit.cx, WidthUnit));
        left -= column.pixelWidth;
    }
    _spreadcol* const fill = FillColumn(geometry, columns);
    if (left > 0) {
        const LONG shared = left;
        for (_spreadcol& column : columns) {
            if (column.width >= 0) continue;
            column.pixelWidth = AsWidth(MulDiv(column.width, shared, ShareUnit));
            left -= column.pixelWidth;
        }
        if (fill) fill->pixelWidth = AsWidth(std::max<LONG>(fill->pixelWidth + left, 0));
    } else if (left < 0 && fill && !geometry.keepsPageFull) {
        // Scrolled to the end, the last columns would leave a gap behind them.
        LONG gap = available;
        for (auto column = columns.rbegin(); column != columns.rend() && column->pixelWidth <= gap; ++column)
            gap -= column->pixelWidth;
        fill->pixelWidth = AsWidth(fill->pixelWidth + gap);
    }
    return std::any_of(columns.begin(), columns.end(), [](const _spreadcol& column) { return column.pixelWidth != 0; });
}

void ResizeColumn(_spreadcol& column, LONG pixels, LONG digitWidth) {
    if (column.width < 0) {
        // What had no width before has nothing to compare with, and a share of 0 would make it a column of fixed width.
        const LONG share = column.pixelWidth > 0 ? MulDiv(column.width, pixels, column.pixelWidth) : -pixels;
        column.width = AsWidth(std::min(share, -1));
        column.pixelWidth = AsWidth(pixels);
        return;
    }
    if (digitWidth > 0) {
        column.width = AsWidth(MulDiv(pixels, WidthUnit, digitWidth));
        pixels = MulDiv(column.width, digitWidth, WidthUnit);
    }
    column.pixelWidth = AsWidth(pixels);
}

SpreadScroll ScrollAcross(const SpreadGeometry& geometry, DWORD first) {
    if (!geometry.scrollsAcross) return {};
    const DWORD count = geometry.columnCount;
    LONG room = ScrollingWidth(geometry) + 1;
    DWORD page = 0;
    while (page < count && geometry.columns[count - 1 - page].pixelWidth <= room)
        room -= geometry.columns[count - 1 - page++].pixelWidth;
    if (page < count && page > 0) --page;
    return Scrolled(geometry, geometry.frozen, count ? count - 1 : 0, page, first);
}

SpreadScroll ScrollDown(const SpreadGeometry& geometry, DWORD top) {
    if (!geometry.scrollsDown) return {};
    const LONG height = std::max<LONG>(geometry.client.cy - geometry.columnHeaderHeight, 0);
    const auto fits = static_cast<DWORD>((height + 1) / geometry.rowHeight);
    return Scrolled(geometry, 0, LastRow(geometry), fits ? fits - 1 : 0, top);
}

DWORD FirstColumnToShow(const SpreadGeometry& geometry, DWORD column) {
    const DWORD position = geometry.across.position;
    if (column >= QVSPREAD_MAXINDEX || column < geometry.frozen || geometry.columnCount == 0) return position;
    DWORD first = std::min(column, geometry.columnCount - 1);
    LONG room = ScrollingWidth(geometry) - geometry.columns[first].pixelWidth;
    while (first > position && geometry.columns[first - 1].pixelWidth <= room)
        room -= geometry.columns[--first].pixelWidth;
    return first;
}

DWORD TopRowToShow(const SpreadGeometry& geometry, DWORD row) {
    const SpreadScroll& down = geometry.down;
    if (row >= QVSPREAD_MAXINDEX) return down.position;
    row = std::min(row, LastRow(geometry));
    if (row < down.position) return row;
    return row > down.position + down.page ? row - down.page : down.position;
}
