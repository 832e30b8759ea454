#include "kernel/controls/focus_caret.h"

#include <utility>

#include "platform/screen/painter.h"

void FocusCaret::Place(HWND window, const RECT& area, bool isShown,
                       const std::function<void(HDC dc, HBRUSH mark)>& draw) {
    End();
    const HDC screen = GetDC(window), dc = CreateCompatibleDC(screen);
    bitmap_ = CreateCompatibleBitmap(screen, area.right - area.left, area.bottom - area.top);
    const HGDIOBJ old = SelectObject(dc, bitmap_);
    SetViewportOrgEx(dc, -area.left, -area.top, nullptr);
    FillRect(dc, &area, static_cast<HBRUSH>(GetStockObject(BLACK_BRUSH)));
    const HBRUSH mark = CreateSolidBrush(RGB(255, 255, 255) ^ look::FocusRing);
    draw(dc, mark);
    SelectObject(dc, old);
    DeleteDC(dc);
    DeleteObject(mark);
    ReleaseDC(window, screen);
    CreateCaret(window, bitmap_, 0, 0);
    SetCaretPos(area.left, area.top);
    if (isShown) ShowCaret(window);
}

void FocusCaret::End() {
    if (!bitmap_) return;
    DestroyCaret();
    DeleteObject(std::exchange(bitmap_, nullptr));
}
