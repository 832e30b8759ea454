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

SIZE RoomBesideBars(HWND window, SIZE content) {
    const LONG barWidth = GetSystemMetrics(SM_CXVSCROLL), barHeight = GetSystemMetrics(SM_CYHSCROLL);
    const auto style = static_cast<DWORD>(GetWindowLong(window, GWL_STYLE));
    RECT client{};
    GetClientRect(window, &client);
    const SIZE room{client.right + (style & WS_VSCROLL ? barWidth : 0),
                    client.bottom + (style & WS_HSCROLL ? barHeight : 0)};
    bool isTall = content.cy > room.cy;
    const bool isWide = content.cx > room.cx - (isTall ? barWidth : 0);
    if (isWide) isTall = content.cy > room.cy - barHeight;
    return {std::max<LONG>(room.cx - (isTall ? barWidth : 0), 1),
            std::max<LONG>(room.cy - (isWide ? barHeight : 0), 1)};
}

void UpdateBar(HWND window, int bar, int range, int inView, int position) {
    const SCROLLINFO information{.cbSize = sizeof information,
                                 .fMask = SIF_RANGE | SIF_PAGE | SIF_POS,
                                 .nMax = std::max(range - 1, 0),
                                 .nPage = static_cast<UINT>(std::max(inView, 1)),
                                 .nPos = position};
    SetScrollInfo(window, bar, &information, TRUE);
}

int LinesPerNotch(int page) {
    UINT lines = 0;
    SystemParametersInfo(SPI_GETWHEELSCROLLLINES, 0, &lines, 0);
    return lines == WHEEL_PAGESCROLL ? std::max(page, 1) : static_cast<int>(lines);
}
