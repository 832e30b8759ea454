#include "platform/controls/drop_list.h"

#include <algorithm>

#include "platform/controls/control_classes.h"
#include "platform/window/input.h"

namespace {

constexpr int Border = 1, Margin = 4;
constexpr int RowPadding = 9, TextLeft = 8;
constexpr int FewestRows = 8;  ///< where the combo box was given no height for its list

const DropList::Request* opened = nullptr;  // what the window that is being made shows

int WidestText(HDC dc, const ListItems& items) {
    int widest = 0;
    for (int i = 0; i < items.Count(); ++i)
        widest = std::max(widest, RoomForPicture(items, i) + TextWidth(dc, items.TextOf(i)));
    return widest;
}

/// Below the combo box, or above it where there is more room.
RECT PlaceFor(const DropList::Request& request) {
    RECT field{};
    GetWindowRect(request.comboBox, &field);
    MONITORINFO monitor{.cbSize = sizeof monitor};
    GetMonitorInfo(MonitorFromRect(&field, MONITOR_DEFAULTTONEAREST), &monitor);
    const RECT& work = monitor.rcWork;

    const FontContext dc(request.comboBox, request.font);
    const int row = TextHeight(dc) + RowPadding, around = 2 * (Border + Margin);
    const int rows = std::max(request.items.Count(), 1);
    const int givenRows = std::max((request.height - around) / row, 0);
    int height = std::min(rows, givenRows ? givenRows : FewestRows) * row + around;
    const LONG below = work.bottom - field.bottom, above = field.top - work.top;
    const bool isBelow = height <= below || below >= above;
    const LONG room = isBelow ? below : above;
    if (height > room) height = std::max((static_cast<int>(room) - around) / row, 1) * row + around;

    const bool scrolls = rows * row + around > height;
    const int text = WidestText(dc, request.items) + 2 * TextLeft + around;
    const LONG wanted = text + (scrolls ? GetSystemMetrics(SM_CXVSCROLL) : 0);
    const LONG width = std::min(std::max(field.right - field.left, wanted), work.right - work.left);
    const LONG left = std::max(std::min(field.left, work.right - width), work.left);
    const LONG top = isBelow ? field.bottom : field.top - height;
    return {left, top, left + width, top + height};
}

}  // namespace

HWND DropList::Open(const Request& request) {
    const RECT place = PlaceFor(request);
    opened = &request;
    const HWND window =
        CreateWindowEx(WS_EX_TOPMOST | WS_EX_TOOLWINDOW, "ComboLBox", nullptr, WS_POPUP | WS_BORDER | WS_VSCROLL,
                       place.left, place.top, place.right - place.left, place.bottom - place.top,
                       GetAncestor(request.comboBox, GA_ROOT), nullptr, nullptr, nullptr);
    opened = nullptr;
    if (!window) return nullptr;
    ShowWindow(window, SW_SHOWNA);
    UpdateWindow(window);
    SetCapture(window);
    return window;
}

DropList::DropList(HWND window)
    : ListPane(window, {.rowPadding = RowPadding, .margin = Margin, .textLeft = TextLeft, .isFloating = true},
               opened->items),
      comboBox_(opened->comboBox),
      end_(opened->end) {
    openingPress_.Begin();
    font_ = opened->font;
    selected_ = opened->selected;
}

bool DropList::PressKey(int key) {
    const int target = TargetOfKey(key);
    if (target >= 0) Select(target);
    return target >= 0;
}

/// A press beside the list closes it, and then goes where it was meant to. On the combo box itself, though not on its
/// edit, it was meant to close.
void DropList::Press(POINT client, bool isLeft) {
    POINT screen = client;
    ClientToScreen(window_, &screen);
    RECT own{};
    GetWindowRect(window_, &own);
    if (PtInRect(&own, screen)) {
        openingPress_.Forget();
        if (isLeft) ScrollByHand(screen);
        return;
    }
    POINT inBox = screen;
    ScreenToClient(comboBox_, &inBox);
    const bool isMeantToClose = ChildWindowFromPoint(comboBox_, inBox) == comboBox_;
    end_(-1);
    if (!isMeantToClose) RepeatPress();
}

void DropList::Release(POINT client) {
    if (openingPress_.EndsAsClick()) return;
    const int item = ItemAt(client);
    if (item < 0) return;
    SpendPress();
    end_(item);
}

void DropList::ScrollByHand(POINT screen) {
    const LPARAM words = MAKELPARAM(static_cast<DWORD>(screen.x), static_cast<DWORD>(screen.y));
    if (SendMessage(window_, WM_NCHITTEST, 0, words) != HTVSCROLL) return;
    isScrolling_ = true;
    SendMessage(window_, WM_NCLBUTTONDOWN, HTVSCROLL, words);
    isScrolling_ = false;
    SetCapture(window_);
}

LRESULT DropList::Handle(UINT message, WPARAM wParam, LPARAM lParam) {
    const POINT point = PointFromLParam(lParam);
    switch (message) {
        case WM_SIZE:
            UpdateBar();
            Select(selected_);
            return 0;
        case WM_PAINT:
            Paint();
            return 0;
        case WM_MOUSEACTIVATE:
            return MA_NOACTIVATE;
        case WM_MOUSEMOVE:
            if (ItemAt(point) >= 0) Select(ItemAt(point));
            return 0;
        case WM_LBUTTONDOWN:
        case WM_RBUTTONDOWN:
        case WM_MBUTTONDOWN:
            Press(point, message == WM_LBUTTONDOWN);
            return 0;
        case WM_LBUTTONUP:
            Release(point);
            return 0;
        case WM_VSCROLL:
            ScrollTo(PositionAfterScroll(window_, SB_VERT, LOWORD(wParam)));
            return 0;
        case WM_CAPTURECHANGED:
            if (!isScrolling_) end_(-1);
            return 0;
        default:
            return HandleByDefault(message, wParam, lParam);
    }
}

WNDCLASS DropListClass() {
    return {.style = CS_GLOBALCLASS,
            .lpfnWndProc = ControlProcedure<DropList>,
            .cbWndExtra = sizeof(void*),
            .hCursor = LoadCursor(nullptr, MAKEINTRESOURCE(IDC_ARROW)),
            .lpszClassName = "ComboLBox"};
}
