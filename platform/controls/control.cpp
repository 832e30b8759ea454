#include "platform/controls/control.h"

std::string TextOf(HWND window) {
    std::string text(static_cast<std::size_t>(GetWindowTextLength(window)), '\0');
    GetWindowText(window, text.data(), static_cast<int>(text.size()) + 1);
    return text;
}

int TextWidth(HDC dc, std::string_view text) {
    SIZE size{};
    GetTextExtentPoint32(dc, text.data(), static_cast<int>(text.size()), &size);
    return size.cx;
}

int TextHeight(HDC dc) {
    TEXTMETRIC metrics{};
    GetTextMetrics(dc, &metrics);
    return metrics.tmHeight;
}

LRESULT NotifyParent(HWND control, UINT code, NMHDR& header) {
    header = {control, static_cast<UINT_PTR>(GetWindowLong(control, GWL_ID)), code};
    return SendMessage(GetParent(control), WM_NOTIFY, header.idFrom, &header);
}

LRESULT NotifyParent(HWND control, UINT code) {
    NMHDR header;
    return NotifyParent(control, code, header);
}

LRESULT PassMouseToParent(HWND control, UINT message, WPARAM wParam, LPARAM lParam) {
    const HWND parent = GetParent(control);
    POINT point = PointFromLParam(lParam);
    MapWindowPoints(control, parent, &point, 1);
    return SendMessage(parent, message, wParam, MAKELPARAM(static_cast<WORD>(point.x), static_cast<WORD>(point.y)));
}

HIMAGELIST PictureForDrag(HWND control, HFONT font, SIZE size, const std::function<void(HDC dc)>& draw) {
    const HDC screen = GetDC(control), dc = CreateCompatibleDC(screen);
    const HBITMAP picture = CreateCompatibleBitmap(screen, size.cx, size.cy);
    const HGDIOBJ before = SelectObject(dc, picture);
    ReleaseDC(control, screen);
    SelectObject(dc, font);
    SetBkMode(dc, TRANSPARENT);
    SetTextColor(dc, GetSysColor(COLOR_HIGHLIGHTTEXT));
    const RECT whole{0, 0, size.cx, size.cy};
    FillRect(dc, &whole, GetSysColorBrush(COLOR_HIGHLIGHT));
    draw(dc);
    SelectObject(dc, before);
    DeleteDC(dc);

    const HIMAGELIST images = ImageList_Create(size.cx, size.cy, ILC_COLOR32, 1, 0);
    ImageList_Add(images, picture, nullptr);
    DeleteObject(picture);
    return images;
}

LRESULT Control::HandleByDefault(UINT message, WPARAM wParam, LPARAM lParam) {
    switch (message) {
        case WM_SETFONT:
            font_ = wParam ? reinterpret_cast<HFONT>(wParam) : static_cast<HFONT>(GetStockObject(DEFAULT_GUI_FONT));
            Redraw();
            return 0;
        case WM_GETFONT:
            return reinterpret_cast<LRESULT>(font_);
        case WM_ERASEBKGND:
            return TRUE;
        case WM_SETTEXT: {
            const LRESULT answer = DefWindowProc(window_, message, wParam, lParam);
            Redraw();
            return answer;
        }
        case WM_SIZE:
        case WM_ENABLE:
        case WM_SYSCOLORCHANGE:
        case WM_UPDATEUISTATE:
            Redraw();
            return 0;
        default:
            return DefWindowProc(window_, message, wParam, lParam);
    }
}

void Control::TellParent(UINT code) const {
    const DWORD id = static_cast<DWORD>(GetWindowLong(window_, GWL_ID));
    SendMessage(GetParent(window_), WM_COMMAND, MAKEWPARAM(id, code), window_);
}

HBRUSH Control::AskColours(UINT message, HDC dc) const {
    const auto ask = [&](WNDPROC procedure) {
        return reinterpret_cast<HBRUSH>(
            procedure(GetParent(window_), message, reinterpret_cast<WPARAM>(dc), reinterpret_cast<LPARAM>(window_)));
    };
    const HBRUSH brush = ask(SendMessage);
    return brush ? brush : ask(DefWindowProc);
}

HBRUSH Control::AskFieldColours(UINT message, HDC dc, bool canWrite) const {
    const bool isOpen = canWrite && IsEnabled();
    const HBRUSH brush = AskColours(isOpen ? message : WM_CTLCOLORSTATIC, dc);
    if (!IsEnabled()) SetTextColor(dc, GetSysColor(COLOR_GRAYTEXT));
    if (isOpen || brush != GetSysColorBrush(COLOR_BTNFACE)) return brush;
    SetBkColor(dc, GetSysColor(COLOR_3DLIGHT));
    return GetSysColorBrush(COLOR_3DLIGHT);
}

void Control::FillBehind(HDC dc, const RECT& area) const {
    const int saved = SaveDC(dc);
    FillRect(dc, &area, AskColours(WM_CTLCOLORBTN, dc));
    RestoreDC(dc, saved);
}

void Control::DrawLabel(HDC dc, RECT place, UINT format) const {
    const std::string text = TextOf(window_);
    const HGDIOBJ font = SelectObject(dc, font_);
    SetBkMode(dc, TRANSPARENT);
    if (GetKeyState(VK_MENU) >= 0) format |= DT_HIDEPREFIX;
    DrawText(dc, text.c_str(), static_cast<int>(text.size()), &place, format);
    SelectObject(dc, font);
}

int Control::LineHeight() const { return TextHeight(FontContext(window_, font_)); }

RECT Control::Client() const {
    RECT client{};
    GetClientRect(window_, &client);
    return client;
}
