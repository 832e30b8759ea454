#include "platform/controls/static_control.h"

#include <utility>

#include "platform/controls/control.h"
#include "platform/controls/control_classes.h"

// Labels and icons. They let the mouse through to what lies below them.

namespace {

constexpr DWORD KindMask = 0x1F;

class Static : public Control {
public:
    using Control::Control;
    LRESULT Handle(UINT message, WPARAM wParam, LPARAM lParam);

private:
    bool IsIcon() const { return (Style() & KindMask) == SS_ICON; }
    /// The icons of the module come first, then those of the system.
    void LoadNamedIcon(const CREATESTRUCT& creation);
    HICON SetIcon(HICON icon);
    UINT TextFormat() const;
    void Paint() const;

    HICON icon_ = nullptr;
};

void Static::LoadNamedIcon(const CREATESTRUCT& creation) {
    if (!IsIcon() || !creation.lpszName || (!IS_INTRESOURCE(creation.lpszName) && !*creation.lpszName)) return;
    HICON icon = creation.hInstance ? LoadIcon(creation.hInstance, creation.lpszName) : nullptr;
    if (!icon) icon = LoadIcon(nullptr, creation.lpszName);
    SetIcon(icon);
}

HICON Static::SetIcon(HICON icon) {
    const HICON previous = std::exchange(icon_, icon);
    if (icon)
        SetWindowPos(window_, nullptr, 0, 0, GetSystemMetrics(SM_CXICON), GetSystemMetrics(SM_CYICON),
                     SWP_NOMOVE | SWP_NOZORDER | SWP_NOACTIVATE);
    Redraw();
    return previous;
}

UINT Static::TextFormat() const {
    // Words too long for a line, such as paths, go on in the next one. Where there is none, an ellipsis tells of it.
    const bool wraps = (Style() & KindMask) != SS_LEFTNOWORDWRAP && Client().bottom >= 2 * LineHeight();
    const UINT format = DT_EXPANDTABS | (Style() & SS_NOPREFIX ? DT_NOPREFIX : 0) |
                        (wraps ? DT_WORDBREAK | DT_EDITCONTROL : DT_END_ELLIPSIS);
    switch (Style() & KindMask) {
        case SS_CENTER:
            return format | DT_CENTER;
        case SS_RIGHT:
            return format | DT_RIGHT;
        default:
            return format;
    }
}

void Static::Paint() const {
    PAINTSTRUCT paint;
    const HDC dc = BeginPaint(window_, &paint);
    const RECT client = Client();
    FillRect(dc, &client, AskColours(WM_CTLCOLORSTATIC, dc));
    if (IsIcon()) {
        if (icon_) DrawIconEx(dc, 0, 0, icon_, client.right, client.bottom, 0, nullptr, DI_NORMAL);
    } else {
        if (!IsEnabled()) SetTextColor(dc, GetSysColor(COLOR_GRAYTEXT));
        // A last line that shows only in part is better than none.
        DrawLabel(dc, {client.left, client.top, client.right, client.bottom + LineHeight()}, TextFormat());
    }
    EndPaint(window_, &paint);
}

LRESULT Static::Handle(UINT message, WPARAM wParam, LPARAM lParam) {
    switch (message) {
        case WM_CREATE:
            LoadNamedIcon(*reinterpret_cast<const CREATESTRUCT*>(lParam));
            return 0;
        case WM_PAINT:
            Paint();
            return 0;
        case WM_NCHITTEST:
            return HTTRANSPARENT;
        case WM_GETDLGCODE:
            return DLGC_STATIC;
        case STM_SETICON:
            return reinterpret_cast<LRESULT>(SetIcon(reinterpret_cast<HICON>(wParam)));
        case STM_GETICON:
            return reinterpret_cast<LRESULT>(icon_);
        default:
            return HandleByDefault(message, wParam, lParam);
    }
}

}  // namespace

WNDCLASS StaticClass() {
    return {.style = CS_GLOBALCLASS,
            .lpfnWndProc = ControlProcedure<Static>,
            .cbWndExtra = sizeof(void*),
            .hCursor = LoadCursor(nullptr, MAKEINTRESOURCE(IDC_ARROW)),
            .lpszClassName = "Static"};
}
