#include "kernel/controls/done_bar.h"

#include <algorithm>
#include <new>
#include <string>

#include "kernel/runtime/lang_windows.h"
#include "platform/base/text.h"

namespace {

struct DoneBar {
    HFONT font = nullptr;
    bool showsPercentage = false;
    LONG range = 100;
    LONG position = 0;
};

std::string Caption(HWND window, const DoneBar& bar) {
    char text[245]{};
    std::string caption(text, static_cast<std::size_t>(GetWindowText(window, text, sizeof text)));
    if (caption.empty() || bar.showsPercentage)
        caption += std::to_string(std::int64_t{bar.position} * 100 / bar.range) + " %";
    return caption;
}

void Paint(HWND window, DoneBar& bar) {
    PAINTSTRUCT paint;
    const HDC dc = BeginPaint(window, &paint);
    bar.position = std::min(bar.position, bar.range);
    RECT done, rest;
    GetClientRect(window, &done);
    rest = done;
    done.right = rest.left = static_cast<LONG>(std::int64_t{bar.position} * rest.right / bar.range);

    const std::string caption = Caption(window, bar);
    const int length = static_cast<int>(caption.size());
    const HGDIOBJ font = bar.font ? SelectObject(dc, bar.font) : nullptr;
    SIZE size{};
    GetTextExtentPoint32(dc, caption.c_str(), length, &size);
    const int x = std::max<int>((rest.right - size.cx) / 2, 3);
    const int y = (rest.bottom - size.cy) / 2;
    const auto draw = [&](const RECT& part, int text, int background) {
        SetTextColor(dc, GetSysColor(text));
        SetBkColor(dc, GetSysColor(background));
        ExtTextOut(dc, x, y, ETO_CLIPPED | ETO_OPAQUE, &part, caption.c_str(), static_cast<UINT>(length), nullptr);
    };
    draw(done, COLOR_HIGHLIGHTTEXT, COLOR_HIGHLIGHT);
    draw(rest, COLOR_WINDOWTEXT, COLOR_WINDOW);
    if (font) SelectObject(dc, font);
    EndPaint(window, &paint);
}

LRESULT Store(HWND window, LONG& value, LONG wanted, bool paints) {
    value = wanted;
    if (paints) {
        InvalidateRect(window, nullptr, TRUE);
        UpdateWindow(window);
    }
    return value;
}

LRESULT DoneBarWndProc(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    auto* const bar = reinterpret_cast<DoneBar*>(GetWindowLong(window, GWL_USERDATA));
    if (message == WM_CREATE) {
        auto* const created = new (std::nothrow) DoneBar;
        if (!created) return -1;
        created->showsPercentage = (GetWindowLong(window, GWL_STYLE) & QVDBS_PERCENTAGE) != 0;
        SetWindowLong(window, GWL_USERDATA, reinterpret_cast<LONG_PTR>(created));
        SetWindowText(window, reinterpret_cast<const CREATESTRUCT*>(lParam)->lpszName);
        return 0;
    }
    if (!bar) return DefWindowProc(window, message, wParam, lParam);
    switch (message) {
        case WM_DESTROY:
            SetWindowLong(window, GWL_USERDATA, 0);
            delete bar;
            break;
        case WM_PAINT:
            Paint(window, *bar);
            return 0;
        case WM_ERASEBKGND:
            return 0;
        case WM_SETTEXT:
            InvalidateRect(window, nullptr, TRUE);
            break;
        case WM_SETFONT:
            bar->font = reinterpret_cast<HFONT>(wParam);
            break;
        case WM_GETFONT:
            return reinterpret_cast<LRESULT>(bar->font);
        case WM_NCHITTEST:
            return HTTRANSPARENT;
        case WM_GETDLGCODE:
            return DLGC_STATIC;
        case QVDBM_GETPOSITION:
            return bar->position;
        case QVDBM_GETRANGE:
            return bar->range;
        case QVDBM_SETPOSITION:
            return Store(window, bar->position, std::max<LONG>(static_cast<LONG>(lParam), 0), wParam != 0);
        case QVDBM_SETRANGE:
            return Store(window, bar->range, std::max<LONG>(static_cast<LONG>(lParam), 1), wParam != 0);
        default:
            break;
    }
    return DefWindowProc(window, message, wParam, lParam);
}

}  // namespace

BOOL DoneBarInitialize(HINSTANCE module, LPCSTR className) {
    const WNDCLASS description{.style = CS_GLOBALCLASS | CS_HREDRAW | CS_VREDRAW,
                               .lpfnWndProc = DoneBarWndProc,
                               .hInstance = module,
                               .hCursor = QvLoadCursor(nullptr, MAKEINTRESOURCE(IDC_ARROW)),
                               .hbrBackground = reinterpret_cast<HBRUSH>(COLOR_WINDOW + 1),
                               .lpszClassName = className};
    return RegisterClass(&description) != 0;
}

BOOL DoneBarTerminate(HINSTANCE module, LPCSTR className) { return UnregisterClass(className, module); }
