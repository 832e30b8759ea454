#include "kernel/controls/done_bar.h"

#include <algorithm>
#include <string>

#include "kernel/controls/register_control.h"
#include "platform/controls/control.h"
#include "platform/screen/painter.h"

namespace {

class DoneBar : public Control {
public:
    using Control::Control;
    LRESULT Handle(UINT message, WPARAM wParam, LPARAM lParam);

private:
    std::string Caption() const;
    void Paint();
    LRESULT Store(LONG& value, LONG wanted, bool paints);

    LONG range_ = 100;
    LONG position_ = 0;
};

std::string DoneBar::Caption() const {
    std::string caption = TextOf(window_);
    if (caption.empty() || Style() & QVDBS_PERCENTAGE)
        caption += std::to_string(std::int64_t{position_} * 100 / range_) + " %";
    return caption;
}

void DoneBar::Paint() {
    PAINTSTRUCT paint;
    const HDC dc = BeginPaint(window_, &paint);
    position_ = std::min(position_, range_);
    RECT done = Client(), rest = done;
    done.right = rest.left = static_cast<LONG>(std::int64_t{position_} * rest.right / range_);

    const std::string caption = Caption();
    const HGDIOBJ font = SelectObject(dc, font_);
    const int x = std::max<int>((rest.right - TextWidth(dc, caption)) / 2, 3);
    const int y = (rest.bottom - TextHeight(dc)) / 2;
    SetTextColor(dc, GetSysColor(COLOR_WINDOWTEXT));
    const auto draw = [&](const RECT& part, COLORREF background) {
        SetBkColor(dc, background);
        ExtTextOut(dc, x, y, ETO_CLIPPED | ETO_OPAQUE, &part, caption.c_str(), static_cast<UINT>(caption.size()),
                   nullptr);
    };
    draw(done, look::Done);
    draw(rest, GetSysColor(COLOR_WINDOW));
    SelectObject(dc, font);
    EndPaint(window_, &paint);
}

LRESULT DoneBar::Store(LONG& value, LONG wanted, bool paints) {
    value = wanted;
    if (paints) {
        Redraw();
        UpdateWindow(window_);
    }
    return value;
}

LRESULT DoneBar::Handle(UINT message, WPARAM wParam, LPARAM lParam) {
    switch (message) {
        case WM_PAINT:
            Paint();
            return 0;
        case WM_NCHITTEST:
            return HTTRANSPARENT;
        case WM_GETDLGCODE:
            return DLGC_STATIC;
        case QVDBM_GETPOSITION:
            return position_;
        case QVDBM_GETRANGE:
            return range_;
        case QVDBM_SETPOSITION:
            return Store(position_, std::max<LONG>(static_cast<LONG>(lParam), 0), wParam != 0);
        case QVDBM_SETRANGE:
            return Store(range_, std::max<LONG>(static_cast<LONG>(lParam), 1), wParam != 0);
        default:
            return HandleByDefault(message, wParam, lParam);
    }
}

}  // namespace

BOOL DoneBarInitialize(HINSTANCE module, LPCSTR className) {
    return RegisterControl<DoneBar>(module, className, CS_HREDRAW | CS_VREDRAW, COLOR_WINDOW);
}

BOOL DoneBarTerminate(HINSTANCE module, LPCSTR className) { return UnregisterClass(className, module); }
