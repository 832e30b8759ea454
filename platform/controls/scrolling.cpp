#include "platform/controls/scrolling.h"

#include <algorithm>

int PositionAfterScroll(HWND window, int bar, int code) {
    SCROLLINFO information{.cbSize = sizeof information, .fMask = SIF_ALL};
    GetScrollInfo(window, bar, &information);
    const int page = std::max(static_cast<int>(information.nPage), 1);
    const int greatest = std::max(information.nMax - page + 1, information.nMin);
    const auto to = [&](int position) { return std::clamp(position, information.nMin, greatest); };
    switch (code) {
        case SB_LINEUP:
            return to(information.nPos - 1);
        case SB_LINEDOWN:
            return to(information.nPos + 1);
        case SB_PAGEUP:
            return to(information.nPos - page);
        case SB_PAGEDOWN:
            return to(information.nPos + page);
        case SB_TOP:
            return information.nMin;
        case SB_BOTTOM:
            return greatest;
        case SB_THUMBTRACK:
        case SB_THUMBPOSITION:
            return to(information.nTrackPos);
        default:
            return information.nPos;
    }
}

int LinesPerNotch(int page) {
    UINT lines = 0;
    SystemParametersInfo(SPI_GETWHEELSCROLLLINES, 0, &lines, 0);
    return lines == WHEEL_PAGESCROLL ? std::max(page, 1) : static_cast<int>(lines);
}
