#include <algorithm>

#include "platform/base/system.h"
#include "platform/controls/button.h"
#include "platform/window/backend.h"
#include "platform/window/dialog_record.h"
#include "platform/window/menu.h"

namespace {

struct BoxButton {
    int id;
    const char* text;
};

std::vector<BoxButton> ButtonsOf(UINT type) {
    constexpr BoxButton Ok{IDOK, "OK"}, Cancel{IDCANCEL, "Cancel"}, Abort{IDABORT, "&Abort"}, Retry{IDRETRY, "&Retry"},
        Ignore{IDIGNORE, "&Ignore"}, Yes{IDYES, "&Yes"}, No{IDNO, "&No"};
    switch (type & MB_TYPEMASK) {
        case MB_OKCANCEL:
            return {Ok, Cancel};
        case MB_ABORTRETRYIGNORE:
            return {Abort, Retry, Ignore};
        case MB_YESNOCANCEL:
            return {Yes, No, Cancel};
        case MB_YESNO:
            return {Yes, No};
        case MB_RETRYCANCEL:
            return {Retry, Cancel};
        default:
            return {Ok};
    }
}

std::size_t DefaultButtonOf(UINT type, std::size_t count) {
    return std::min<std::size_t>((type & MB_DEFMASK) / MB_DEFBUTTON2, count - 1);
}

UINT IconOf(UINT type) {
    switch (type & MB_ICONMASK) {
        case MB_ICONHAND:
            return IDI_HAND;
        case MB_ICONQUESTION:
            return IDI_QUESTION;
        case MB_ICONEXCLAMATION:
            return IDI_EXCLAMATION;
        case MB_ICONASTERISK:
            return IDI_ASTERISK;
        default:
            return 0;
    }
}

constexpr int Margin = 16;
constexpr int IconSize = 32;
constexpr int ButtonWidth = 75, ButtonHeight = 23, ButtonGap = 6;
constexpr int ButtonMargin = 12;
constexpr int LongestLine = 380;

SIZE MeasureText(LPCSTR text) {
    const HDC dc = GetDC(nullptr);
    const HGDIOBJ font = SelectObject(dc, GetStockObject(DEFAULT_GUI_FONT));
    RECT place{0, 0, LongestLine, 0};
    DrawText(dc, text, -1, &place, DT_CALCRECT | DT_WORDBREAK | DT_EXPANDTABS | DT_NOPREFIX | DT_EDITCONTROL);
    SelectObject(dc, font);
    ReleaseDC(nullptr, dc);
    return {place.right, place.bottom};
}

DialogDescription LayOutBox(LPCSTR text, LPCSTR caption, UINT type) {
    DialogDescription box;
    box.style = WS_POPUP | WS_CAPTION | WS_SYSMENU | DS_MODALFRAME;
    if (type & (MB_TOPMOST | MB_SYSTEMMODAL)) box.exStyle = WS_EX_TOPMOST;
    box.title = caption ? caption : "Error";
    box.isInPixels = true;

    const UINT icon = IconOf(type);
    const SIZE size = MeasureText(text);
    const int textLeft = Margin + (icon ? IconSize + 8 : 0);
    // A single line stands beside the middle of the icon.
    const int textTop = icon ? std::max(Margin, Margin + (IconSize - static_cast<int>(size.cy)) / 2) : Margin;
    const std::vector<BoxButton> buttons = ButtonsOf(type);
    const int count = static_cast<int>(buttons.size());
    const int row = count * (ButtonWidth + ButtonGap) - ButtonGap;
    const int width = std::max<int>({textLeft + static_cast<int>(size.cx) + Margin + 4, row + 2 * ButtonMargin, 200});
    const int textBottom = std::max<int>(textTop + size.cy, icon ? Margin + IconSize : 0);
    const int buttonTop = textBottom + Margin;
    box.place = {0, 0, width, buttonTop + ButtonHeight + ButtonMargin};

    if (icon)
        box.items.push_back({.style = WS_VISIBLE | SS_ICON,
                             .place = {Margin, Margin, IconSize, IconSize},
                             .id = -1,
                             .className = "Static",
                             .picture = icon});
    box.items.push_back({.style = WS_VISIBLE | SS_NOPREFIX,
                         .place = {textLeft, textTop, size.cx + 2, size.cy},
                         .id = -1,
                         .className = "Static",
                         .text = text});
    const std::size_t standard = DefaultButtonOf(type, buttons.size());
    int left = width - ButtonMargin - row;
    for (std::size_t i = 0; i < buttons.size(); ++i, left += ButtonWidth + ButtonGap)
        box.items.push_back({.style = WS_VISIBLE | WS_TABSTOP | (i == 0 ? WS_GROUP : 0) |
                                      (i == standard ? BS_DEFPUSHBUTTON : BS_PUSHBUTTON),
                             .place = {left, buttonTop, ButtonWidth, ButtonHeight},
                             .id = buttons[i].id,
                             .className = "Button",
                             .text = buttons[i].text});
    return box;
}

/// A third of the way down over its owner, or on its monitor.
void Place(HWND box) {
    const HWND owner = GetWindow(box, GW_OWNER);
    MONITORINFO monitor{.cbSize = sizeof monitor};
    GetMonitorInfo(MonitorFromWindow(owner ? owner : box, MONITOR_DEFAULTTONEAREST), &monitor);
    const RECT& area = monitor.rcWork;
    RECT over = area, own;
    if (owner && IsWindowVisible(owner) && !IsIconic(owner)) GetWindowRect(owner, &over);
    GetWindowRect(box, &own);
    const LONG width = own.right - own.left, height = own.bottom - own.top;
    const LONG x = (over.left + over.right - width) / 2, y = over.top + (over.bottom - over.top - height) / 3;
    SetWindowPos(box, nullptr, std::max(std::min(x, area.right - width), area.left),
                 std::max(std::min(y, area.bottom - height), area.top), 0, 0, SWP_NOSIZE | SWP_NOZORDER);
}

INT_PTR BoxProc(HWND box, UINT message, WPARAM wParam, LPARAM lParam) {
    const int onlyButton = static_cast<int>(GetWindowLong(box, DWL_USER));
    switch (message) {
        case WM_INITDIALOG: {
            const auto type = static_cast<UINT>(lParam);
            const std::vector<BoxButton> buttons = ButtonsOf(type);
            // Who can only agree may also do it by closing. Who must choose can't close.
            if (buttons.size() == 1) SetWindowLong(box, DWL_USER, buttons[0].id);
            if (buttons.size() > 1 && !GetDlgItem(box, IDCANCEL))
                EnableMenuItem(GetSystemMenu(box, FALSE), SC_CLOSE, MF_BYCOMMAND | MF_GRAYED);
            Place(box);
            MessageBeep(type & MB_ICONMASK);
            SetFocus(GetDlgItem(box, buttons[DefaultButtonOf(type, buttons.size())].id));
            return FALSE;
        }
        case WM_COMMAND: {
            const int id = LOWORD(wParam);
            if (GetDlgItem(box, id))
                EndDialog(box, id);
            else if (id == IDCANCEL && onlyButton)
                EndDialog(box, onlyButton);
            return TRUE;
        }
        default:
            return FALSE;
    }
}

}  // namespace

int MessageBox(HWND owner, LPCSTR text, LPCSTR caption, UINT type) {
    return OnWindowThread([&] {
        const LPCSTR shown = text ? text : "";
        if (!Backend().HasUser()) {
            LogBox(caption && *caption ? std::string(caption) + ": " + shown : shown);
            const std::vector<BoxButton> buttons = ButtonsOf(type);
            return buttons[DefaultButtonOf(type, buttons.size())].id;
        }
        const HWND parent = IsWindow(owner) ? owner : nullptr;
        return static_cast<int>(
            RunDialog(LayOutBox(shown, caption, type), nullptr, parent, BoxProc, static_cast<LPARAM>(type)));
    });
}

BOOL MessageBeep(UINT type) {
    switch (type & MB_ICONMASK) {
        case MB_ICONEXCLAMATION:
            return sndPlaySound("SystemExclamation", 0);
        case MB_ICONASTERISK:
            return sndPlaySound("SystemAsterisk", 0);
        case MB_ICONQUESTION:
            return sndPlaySound("SystemQuestion", 0);
        default:
            return sndPlaySound("SystemDefault", 0);
    }
}
