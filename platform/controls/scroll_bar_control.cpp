#include "platform/controls/scroll_bar_control.h"

#include <utility>

#include "platform/controls/control.h"
#include "platform/controls/control_classes.h"
#include "platform/screen/painter.h"
#include "platform/window/core.h"
#include "platform/window/scroll_bar.h"

namespace {

class ScrollBar : public Control {
public:
    using Control::Control;
    LRESULT Handle(UINT message, WPARAM wParam, LPARAM lParam);
    void CoolDown();

private:
    bool IsVertical() const { return (Style() & SBS_VERT) != 0; }
    bool IsGrip() const { return (Style() & SBS_SIZEGRIP) != 0; }
    ScrollBarState& State() const { return FindWindowRecord(window_)->scrollBars[SB_HORZ]; }
    void Press(POINT client) const;
    void Hover(POINT point) const;
    void Paint() const;
};

/// Three dots along each diagonal that ends in the corner.
void PaintGrip(HDC dc, const RECT& client) {
    constexpr int Step = 4, Size = 2, Rows = 3;
    Painter painter(dc);
    for (int row = 0; row < Rows; ++row)
        for (int column = 0; column <= row; ++column) {
            const LONG x = client.right - (column + 1) * Step, y = client.bottom - (Rows - row) * Step;
            painter.Fill({x, y, x + Size, y + Size}, 0, GetSysColor(COLOR_3DDKSHADOW));
        }
}

void ScrollBar::Paint() const {
    PAINTSTRUCT paint;
    const HDC dc = BeginPaint(window_, &paint);
    const RECT client = Client();
    if (IsGrip()) {
        FillBehind(dc, client);
        PaintGrip(dc, client);
    } else {
        ScrollBarState state = State();
        state.isEnabled = state.isEnabled && IsEnabled();
        DrawScrollBar(dc, client, IsVertical(), state);
    }
    EndPaint(window_, &paint);
}

void ScrollBar::Press(POINT client) const {
    ClientToScreen(window_, &client);
    if (IsGrip()) {
        const LPARAM words = MAKELPARAM(static_cast<DWORD>(client.x), static_cast<DWORD>(client.y));
        SendMessage(GetAncestor(window_, GA_ROOT), WM_NCLBUTTONDOWN, HTBOTTOMRIGHT, words);
        return;
    }
    TrackScrollBar({.window = *FindWindowRecord(window_),
                    .area = Client(),
                    .isVertical = IsVertical(),
                    .state = State(),
                    .target = GetParent(window_),
                    .control = window_},
                   client);
}

void ScrollBar::Hover(POINT point) const {
    const ScrollBarLayout layout = LayOutScrollBar(Client(), IsVertical(), State());
    const ScrollPart part = HitTestScrollBar(layout, IsVertical(), point);
    if (std::exchange(State().hot, part) != part) Redraw();
    TellWhenPointerLeaves(*FindWindowRecord(window_), [](Window& window) {
        if (const auto bar = RecordOf<ScrollBar>(window.handle)) bar->CoolDown();
    });
}

void ScrollBar::CoolDown() {
    if (std::exchange(State().hot, ScrollPart::None) != ScrollPart::None) Redraw();
}

LRESULT ScrollBar::Handle(UINT message, WPARAM wParam, LPARAM lParam) {
    const POINT point = PointFromLParam(lParam);
    switch (message) {
        case WM_PAINT:
            Paint();
            return 0;
        case WM_LBUTTONDOWN:
            Press(point);
            return 0;
        case WM_MOUSEMOVE:
            if (!IsGrip()) Hover(point);
            return 0;
        case WM_SETCURSOR:
            if (!IsGrip()) break;
            SetCursor(LoadCursor(nullptr, MAKEINTRESOURCE(IDC_SIZENWSE)));
            return TRUE;
        default:
            break;
    }
    return HandleByDefault(message, wParam, lParam);
}

}  // namespace

WNDCLASS ScrollBarClass() {
    return {.style = CS_GLOBALCLASS,
            .lpfnWndProc = ControlProcedure<ScrollBar>,
            .cbWndExtra = sizeof(void*),
            .hCursor = LoadCursor(nullptr, MAKEINTRESOURCE(IDC_ARROW)),
            .lpszClassName = "ScrollBar"};
}
