#include "platform/window/floating.h"

#include <array>

void RoundCorners(HWND window, SIZE size) {
    constexpr std::array<int, 2> Cuts{2, 1};  // by row, from the corner
    const HRGN shape = CreateRectRgn(0, Cuts.size(), size.cx, size.cy - static_cast<int>(Cuts.size()));
    for (int row = 0; row < static_cast<int>(Cuts.size()); ++row) {
        const int cut = Cuts[static_cast<std::size_t>(row)];
        for (const int y : {row, static_cast<int>(size.cy) - row - 1}) {
            const HRGN line = CreateRectRgn(cut, y, size.cx - cut, y + 1);
            CombineRgn(shape, shape, line, RGN_OR);
            DeleteObject(line);
        }
    }
    SetWindowRgn(window, shape, FALSE);
}
