#include <algorithm>
#include <string>
#include <utility>

#include "kernel/runtime/kernel_state.h"
#include "kernel/runtime/strings.h"
#include "kernel/ui/about_box.h"
#include "kernel/ui/dialog_template.h"
#include "kernel/ui/ui_cursors.h"
#include "kernel/ui/ui_resources.h"
#include "kernel/ui/window_tools.h"
#include "platform/base/memory.h"
#include "platform/controls/styles.h"

// The tip of the day: a picture and a text, painted over a control that the dialog has for it.

namespace {

constexpr int CloseButton = 1001, NextButton = 1002, StartupBox = 1003, Display = 1004;
constexpr UINT HeadingText = 4187, TitleText = 4191, StartupText = 4192, NextText = 4193, CloseText = 4194;
constexpr UINT BulbPicture = 2;
constexpr std::size_t LongestTip = 1024;

void DrawBulb(HDC dc, HBITMAP bulb, int band) {
    BITMAP size{};
    GetObject(bulb, sizeof size, &size);
    const HDC source = CreateCompatibleDC(dc);
    const HGDIOBJ old = SelectObject(source, bulb);
    QvBitmapColorTranslate(source, &size, GetSysColor(COLOR_INACTIVECAPTION));
    BitBlt(dc, (band - size.bmWidth) / 2, 16, size.bmWidth, size.bmHeight, source, 0, 0, SRCCOPY);
    SelectObject(source, old);
    DeleteDC(source);
}

void DrawFrame(HDC dc, const RECT& area) {
    const auto line = [&](int colour, POINT from, POINT corner, POINT to) {
        const HGDIOBJ old = SelectObject(dc, QvGetUIPen(colour));
        MoveToEx(dc, from.x, from.y, nullptr);
        LineTo(dc, corner.x, corner.y);
        LineTo(dc, to.x, to.y);
        SelectObject(dc, old);
    };
    const int right = area.right - 1, bottom = area.bottom - 1;
    line(COLOR_BTNSHADOW, {0, bottom}, {0, 0}, {right, 0});
    line(COLOR_BTNHIGHLIGHT, {right, 0}, {right, bottom}, {0, bottom});
}

void DrawTip(HDC dc, const RECT& area, const QVTIPOFDAYINFO& tip, const std::string& text) {
    const int band = area.right / 8, head = area.bottom / 4;
    FillRect(dc, &area, QvGetUIBrush(COLOR_WINDOW));
    const RECT side{0, 0, band, area.bottom}, line{0, head, area.right, head + 1};
    FillRect(dc, &side, QvGetUIBrush(COLOR_INACTIVECAPTION));
    FillRect(dc, &line, QvGetUIBrush(COLOR_INACTIVECAPTION));
    DrawFrame(dc, area);
    if (tip.bulb) DrawBulb(dc, tip.bulb, band);

    SetTextColor(dc, GetSysColor(COLOR_WINDOWTEXT));
    SetBkMode(dc, TRANSPARENT);
    const HGDIOBJ old = SelectObject(dc, QvGetUIFont(QVFONT_HEADING));
    const std::string heading = KernelText(HeadingText);
    TextOut(dc, band + 8, 1 + (head - QvGetUIFontSize(QVFONT_HEADING)->cy - 2) / 2, heading.c_str(),
            static_cast<int>(heading.size()));
    constexpr int TipFont = 130;
    SelectObject(dc, QvGetUIFont(TipFont));
    RECT place{band + 8, head + 9, area.right - 9, area.bottom - 1};
    DrawText(dc, text.c_str(), -1, &place, DT_WORDBREAK | DT_EXPANDTABS | DT_NOPREFIX);
    SelectObject(dc, old);
}

void PaintDisplay(HWND window, const QVTIPOFDAYINFO& tip) {
    PAINTSTRUCT paint;
    RECT area{};
    GetClientRect(window, &area);
    const HDC dc = BeginPaint(window, &paint), picture = CreateCompatibleDC(dc);
    const HBITMAP bitmap = CreateCompatibleBitmap(dc, area.right, area.bottom);
    const HGDIOBJ old = SelectObject(picture, bitmap);
    std::string text(LongestTip, '\0');
    text.resize(static_cast<std::size_t>(GetWindowText(window, text.data(), LongestTip)));
    DrawTip(picture, area, tip, text);
    BitBlt(dc, 0, 0, area.right, area.bottom, picture, 0, 0, SRCCOPY);
    SelectObject(picture, old);
    DeleteObject(bitmap);
    DeleteDC(picture);
    EndPaint(window, &paint);
}

LRESULT DisplayProcedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    const auto& tip = *reinterpret_cast<const QVTIPOFDAYINFO*>(GetWindowLong(GetParent(window), DWL_USER));
    switch (message) {
        case WM_ERASEBKGND:
            return TRUE;
        case WM_PAINT:
            PaintDisplay(window, tip);
            return 0;
        case WM_SETTEXT:
            InvalidateRect(window, nullptr, FALSE);
            break;
        default:
            break;
    }
    return CallWindowProc(tip.displayProcedure, window, message, wParam, lParam);
}

void ShowTip(HWND dialog, const QVTIPOFDAYINFO& tip) {
    const LPCSTR compiledIn = QvGetString2(tip.language, static_cast<UINT>(tip.current));
    SetDlgItemText(dialog, Display,
                   compiledIn && *compiledIn ? compiledIn : QvGetString(tip.language, static_cast<UINT>(tip.current)));
}

void GoOn(QVTIPOFDAYINFO& tip) {
    if (++tip.current > tip.last) tip.current = tip.first;
}

void Begin(HWND dialog, QVTIPOFDAYINFO& tip) {
    SetWindowLong(dialog, DWL_USER, reinterpret_cast<LONG_PTR>(&tip));
    QvWndCenter(dialog, nullptr, nullptr, QVCENTER_PARENT | QVCENTER_ONETHIRD);
    CheckDlgButton(dialog, StartupBox, tip.showsAtStart != FALSE);
    const HWND display = GetDlgItem(dialog, Display);
    tip.bulb = LoadBitmap(KernelModule(), MAKEINTRESOURCE(BulbPicture));
    tip.displayProcedure = reinterpret_cast<WNDPROC>(GetWindowLong(display, GWL_WNDPROC));
    SetWindowLong(display, GWL_WNDPROC, reinterpret_cast<LONG_PTR>(DisplayProcedure));
    if (tip.current > tip.last) tip.current = tip.first;
    ShowTip(dialog, tip);
}

INT_PTR TipProcedure(HWND dialog, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_INITDIALOG) {
        Begin(dialog, *reinterpret_cast<QVTIPOFDAYINFO*>(lParam));
        return TRUE;
    }
    auto* const tip = reinterpret_cast<QVTIPOFDAYINFO*>(GetWindowLong(dialog, DWL_USER));
    if (!tip) return FALSE;
    if (message == WM_DESTROY && tip->bulb) DeleteObject(std::exchange(tip->bulb, nullptr));
    if (message != WM_COMMAND) return FALSE;
    switch (LOWORD(wParam)) {
        case IDOK:
        case IDCANCEL:
        case CloseButton:
            EndDialog(dialog, 0);
            return TRUE;
        case NextButton:
            GoOn(*tip);
            ShowTip(dialog, *tip);
            return TRUE;
        case StartupBox:
            tip->showsAtStart = IsDlgButtonChecked(dialog, StartupBox) != 0;
            return TRUE;
        default:
            return FALSE;
    }
}

DLGTEMPLATE* MakeTemplate() {
    constexpr DWORD Style = WS_POPUP | WS_VISIBLE | WS_CAPTION | WS_SYSMENU | DS_MODALFRAME | DS_3DLOOK | DS_SETFONT;
    constexpr DWORD ItemStyle = WS_CHILD | WS_VISIBLE | WS_GROUP | WS_TABSTOP;
    constexpr DWORD ExStyle = WS_EX_NOPARENTNOTIFY;
    const LPCSTR button = MAKEINTRESOURCE(QVDLGCLASS_BUTTON);
    const QVDLGTEMPLATEITEM items[] = {
        {ItemStyle | BS_DEFPUSHBUTTON, ExStyle, 222, 136, 50, 14, CloseButton, button, KernelText(CloseText)},
        {ItemStyle | BS_PUSHBUTTON, ExStyle, 162, 136, 50, 14, NextButton, button, KernelText(NextText)},
        {ItemStyle | BS_AUTOCHECKBOX, ExStyle, 8, 140, 103, 10, StartupBox, button, KernelText(StartupText)},
        {ItemStyle | BS_GROUPBOX, ExStyle, 8, 4, 264, 126, Display, button, ""},
    };
    const QVDLGTEMPLATEHEADER header{.style = Style,
                                     .itemCount = static_cast<WORD>(std::size(items)),
                                     .width = 280,
                                     .height = 158,
                                     .title = KernelText(TitleText),
                                     .pointSize = 8,
                                     .face = "MS Sans Serif"};
    return QvCreateDialogTemplate(KernelLanguage(), &header, items);
}

}  // namespace

unsigned QvTipOfDay(HWND owner, QVTIPOFDAYINFO* tip, int force) {
    if (!force && !tip->showsAtStart) return 0;
    tip->current = std::max(tip->current, tip->first);
    if (DLGTEMPLATE* const dialog = MakeTemplate()) {
        DialogBoxIndirectParam(KernelModule(), dialog, owner, TipProcedure, reinterpret_cast<LPARAM>(tip));
        GlobalFree(dialog);
    }
    const auto next = static_cast<unsigned>(tip->current) + 1;
    GoOn(*tip);
    return next;
}
