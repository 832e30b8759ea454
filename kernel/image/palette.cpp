#include "kernel/image/palette.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "kernel/image/xchg_select.h"
#include "platform/screen/gdi.h"

namespace {

constexpr LONG Cells = 32 * 32 * 32;
constexpr LONG LevelsPerChannel = 32;

// Distances between neighbouring cells.
constexpr LONG BlueStep = 1, GreenStep = 32, RedStep = 1024;

/// Lets each entry's colour grow over the cells around it, one step a generation, until all are taken.
void GrowOverCells(BYTE* map, const RGBQUAD* colours, LONG count) {
    std::vector<BYTE> generation(Cells);  // 0: still free
    LONG left = Cells;
    const auto take = [&](LONG cell, BYTE index, int by) {
        if (generation[cell]) return;
        generation[cell] = static_cast<BYTE>(by);
        map[cell] = index;
        --left;
    };
    for (LONG i = 0; i < count; ++i)
        take(ColourCell(colours[i].rgbBlue, colours[i].rgbGreen, colours[i].rgbRed), static_cast<BYTE>(i), 1);

    for (int current = 1; left > 0; ++current) {
        const BYTE* const end = generation.data() + Cells;
        const BYTE* next = generation.data();
        while ((next = static_cast<const BYTE*>(std::memchr(next, current, end - next)))) {
            const auto cell = static_cast<LONG>(next++ - generation.data());
            for (const LONG step : {RedStep, GreenStep, BlueStep})
                if (cell / step % LevelsPerChannel > 0) take(cell - step, map[cell], current + 1);
            for (const LONG step : {RedStep, GreenStep, BlueStep})
                if (cell / step % LevelsPerChannel < LevelsPerChannel - 1) take(cell + step, map[cell], current + 1);
        }
    }
}

/// The cells whose colours occur in a picture, and the boxes that are laid over them.
class ColourBoxes {
public:
    struct Shape {
        LONG red, green, blue;
    };

    void Add(LONG cell) {
        if (marks_[cell] == Empty) marks_[cell] = Occupied;
    }

    /// Covers all colours with boxes of one shape, which grow with brightness: nearly twice the shape at white.
    /// Calls `box` with the mean colour of each; the result is their number. Each pass needs a mark of its own.
    template <class Box>
    LONG Cover(const Shape& shape, BYTE mark, Box box) {
        LONG boxes = 0;
        for (LONG cell = 0; cell < Cells; ++cell) {
            if (marks_[cell] == Empty || marks_[cell] == mark) continue;
            ++boxes;
            box(CoverBox(cell, shape, mark));
        }
        return boxes;
    }

private:
    static constexpr BYTE Empty = 0xFF;
    static constexpr BYTE Occupied = 10;

    RGBQUAD CoverBox(LONG cell, const Shape& shape, BYTE mark) {
        const LONG red = cell / RedStep, green = cell / GreenStep % LevelsPerChannel, blue = cell % LevelsPerChannel;
        const LONG growth = 96 + red + green + blue;
        const auto end = [&](LONG from, LONG extent) {
            return std::min(LevelsPerChannel, from + extent * growth / 96);
        };
        const LONG redEnd = end(red, shape.red), greenEnd = end(green, shape.green), blueEnd = end(blue, shape.blue);
        LONG lastRed = red, lastGreen = green, lastBlue = blue;
        for (LONG r = red; r < redEnd; ++r) {
            for (LONG g = green; g < greenEnd; ++g) {
                for (LONG b = blue; b < blueEnd; ++b) {
                    BYTE& other = marks_[r * RedStep + g * GreenStep + b];
                    if (other == Empty) continue;
                    other = mark;
                    lastRed = r;
                    lastGreen = std::max(lastGreen, g);
                    lastBlue = std::max(lastBlue, b);
                }
            }
        }
        const auto middle = [](LONG low, LONG high) { return static_cast<BYTE>((low + high) / 2 * 8); };
        return {middle(blue, lastBlue), middle(green, lastGreen), middle(red, lastRed), 0};
    }

    std::vector<BYTE> marks_ = std::vector<BYTE>(Cells, Empty);
};

/// The shape whose boxes use as much of the palette as there is. When even the largest ones are too many, the
/// shape with the fewest.
ColourBoxes::Shape FindShape(ColourBoxes& boxes, LONG room) {
    const auto ignore = [](const RGBQUAD&) {};
    ColourBoxes::Shape best{}, smallest{};
    LONG bestCount = 0, smallestCount = Cells + 1;
    for (LONG large = 2; large <= LevelsPerChannel; ++large) {
        const LONG small = large - 1;
        const struct {
            ColourBoxes::Shape shape;
            BYTE mark;
        } passes[] = {{{large, small, small}, 1}, {{small, large, small}, 2}, {{small, small, large}, 3},
                      {{large, large, small}, 1}, {{large, small, large}, 2}, {{small, large, large}, 3},
                      {{large, large, large}, 4}};
        for (const auto& [shape, mark] : passes) {
            const LONG count = boxes.Cover(shape, mark, ignore);
            if (count <= room && count > bestCount) best = shape, bestCount = count;
            if (large == LevelsPerChannel && count < smallestCount) smallest = shape, smallestCount = count;
        }
        if (bestCount > 0) return best;
    }
    return smallest;
}

}  // namespace

HRESULT QvDibCreateColorQuantizer(BYTE** map, const BITMAPINFOHEADER* dib) {
    *map = nullptr;
    if (dib->biClrUsed == 0) return E_INVALIDARG;
    const HGLOBAL block = GlobalAlloc(GMEM_MOVEABLE, Cells);
    if (!block) return E_OUTOFMEMORY;
    *map = static_cast<BYTE*>(GlobalLock(block));
    GrowOverCells(*map, ColoursOfDib(dib), static_cast<LONG>(std::min<DWORD>(dib->biClrUsed, 256)));
    return S_OK;
}

HRESULT MakeInverseMap(const BITMAPINFOHEADER* dib, InverseMap* map) {
    if (!HasPalette(QvGetPixelType(dib))) return S_OK;
    BYTE* made;
    const HRESULT hr = QvDibCreateColorQuantizer(&made, dib);
    map->reset(made);
    return hr;
}

HRESULT QvDibQuantizePalette(BITMAPINFOHEADER* destination, const BITMAPINFOHEADER* source, const void* sourcePixels,
                             const RECT* sourceRect, LONG sourceStride, DWORD flags) {
    const QVPIXELTYPE sourceType = QvGetPixelType(source), destinationType = QvGetPixelType(destination);
    if (!IsPixelType(sourceType)) return E_NOTIMPL;
    RECT area = WholeRect(source);
    if (sourceRect && !IntersectRect(&area, &area, sourceRect)) return S_OK;
    if (IsRectEmpty(&area)) return S_OK;
    if (!HasPalette(destinationType)) return E_NOTIMPL;
    if (destination->biClrUsed == 0) return E_INVALIDARG;

    QVXCHGFUNCS exchange;
    QvXCHGGetFunctionPointers(destinationType, sourceType, flags, &exchange, nullptr);
    const DibPalette sourceColours(source);
    exchange.sourcePalette = sourceColours.colours;
    const ConstDibRows rows = RowsOfDib(source, sourcePixels, sourceStride);
    const bool wide = exchange.flags & QVDIB_WIDE;
    ColourBoxes boxes;
    for (LONG y = area.top; y < area.bottom; ++y) {
        SetSource(exchange, rows[y], area.left);
        for (LONG x = area.left; x < area.right; ++x) {
            exchange.readOne(&exchange);
            const QVRGBA16& colour = exchange.pixels[0].wide;
            const QVRGBA& colour8 = exchange.pixels[0].narrow;
            boxes.Add(wide ? ColourCell(colour.blue >> 8, colour.green >> 8, colour.red >> 8)
                           : ColourCell(colour8.blue, colour8.green, colour8.red));
        }
    }

    const auto room = static_cast<LONG>(std::min<DWORD>(destination->biClrUsed, 256));
    auto* palette = const_cast<RGBQUAD*>(ColoursOfDib(destination));
    LONG written = 0;
    boxes.Cover(FindShape(boxes, room), 5, [&](const RGBQUAD& colour) {
        if (written < room) palette[written++] = colour;
    });
    return S_OK;
}
