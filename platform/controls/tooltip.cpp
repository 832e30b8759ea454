#include "platform/controls/tooltip.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "platform/base/resource.h"
#include "platform/controls/control_classes.h"
#include "platform/controls/control_record.h"
#include "platform/window/core.h"
#include "platform/window/floating.h"

// Tips: small windows that name what lies under the pointer. They never become active and let the mouse through.

namespace {

constexpr LONG PaddingX = 9, PaddingY = 4;
constexpr LONG BelowPointer = 20;
constexpr UINT ShowTimer = 1, PopTimer = 2;
constexpr UINT InitialDelay = 500;

struct Tool {
    HWND window = nullptr;
    UINT_PTR id = 0;
    UINT flags = 0;
    RECT area{};
    HINSTANCE module = nullptr;
    std::string text;
    UINT textId = 0;  ///< a resource of `module`
    bool asksForText = false;

    bool IsFor(const TOOLINFO& tool) const { return window == tool.hwnd && id == tool.uId; }
    /// The window that the pointer has to be over.
    HWND Target() const { return flags & TTF_IDISHWND ? reinterpret_cast<HWND>(id) : window; }
    bool Covers(HWND under, POINT point) const {
        return Target() == under && (flags & TTF_IDISHWND || PtInRect(&area, point));
    }
};

Tool ToolOf(const TOOLINFO& given) {
    Tool tool{.window = given.hwnd, .id = given.uId, .flags = given.uFlags, .area = given.rect, .module = given.hinst};
    if (given.lpszText == LPSTR_TEXTCALLBACK)
        tool.asksForText = true;
    else if (IS_INTRESOURCE(given.lpszText))
        tool.textId = static_cast<UINT>(reinterpret_cast<UINT_PTR>(given.lpszText));
    else
        tool.text = given.lpszText;
    return tool;
}

std::string TextFromResource(HINSTANCE module, UINT id) {
    char text[256] = "";
    if (id) LoadString(module, id, text, sizeof text);
    return text;
}

class Tip {
public:
    explicit Tip(HWND window) : window_(window) {}
    LRESULT Handle(UINT message, WPARAM wParam, LPARAM lParam);

private:
    std::vector<Tool>::iterator Find(const TOOLINFO& tool) {
        return std::find_if(tools_.begin(), tools_.end(), [&](const Tool& each) { return each.IsFor(tool); });
    }
    std::string TextFor(const Tool& tool) const;
    void SetDelay(WPARAM kind, UINT milliseconds);
    void Relay(const MSG& message);
    void Hover(HWND under, POINT point);
    void Show(const Tool& tool, POINT corner);
    void ShowUnderPointer();
    void Hide();
    void Track(bool shows, const TOOLINFO* tool);
    void Paint() const;
    SIZE MeasureText(const std::string& text) const;
    UINT TextFormat() const { return DT_NOPREFIX | DT_EXPANDTABS | (widestText_ > 0 ? DT_WORDBREAK : 0); }

    HWND window_;
    HFONT font_ = nullptr;
    LONG widestText_ = -1;  ///< no limit
    bool isActive_ = true;
    UINT initial_ = InitialDelay, reshow_ = InitialDelay / 5, autopop_ = InitialDelay * 10;
    std::vector<Tool> tools_;
    std::optional<Tool> hot_;      ///< under the pointer
    std::optional<Tool> tracked_;  ///< shown by message
    POINT trackPoint_{};
    std::string shown_;
};

HWND waitingTip = nullptr;  // there is one pointer, so one tip follows it

std::string Tip::TextFor(const Tool& tool) const {
    if (!tool.asksForText) return tool.text.empty() ? TextFromResource(tool.module, tool.textId) : tool.text;
    NMTTDISPINFO request{.hdr = {window_, tool.id, TTN_NEEDTEXT}, .uFlags = tool.flags};
    request.lpszText = request.szText;
    SendMessage(tool.window, WM_NOTIFY, tool.id, &request);
    if (IS_INTRESOURCE(request.lpszText))
        return TextFromResource(request.hinst, static_cast<UINT>(reinterpret_cast<UINT_PTR>(request.lpszText)));
    return request.lpszText;
}

void Tip::SetDelay(WPARAM kind, UINT milliseconds) {
    if (kind == TTDT_AUTOMATIC || kind == TTDT_INITIAL) initial_ = milliseconds;
    if (kind == TTDT_AUTOMATIC || kind == TTDT_RESHOW) reshow_ = kind ? milliseconds : milliseconds / 5;
    if (kind == TTDT_AUTOMATIC || kind == TTDT_AUTOPOP) autopop_ = kind ? milliseconds : milliseconds * 10;
}

void Tip::Relay(const MSG& message) {
    if (message.message == WM_MOUSEMOVE)
        Hover(message.hwnd, PointFromLParam(message.lParam));
    else if (message.message > WM_MOUSEMOVE && message.message <= WM_MOUSELAST)
        Hide();  // until the pointer comes to another tool
}

void Tip::Hover(HWND under, POINT point) {
    const auto tool = std::find_if(tools_.begin(), tools_.end(), [&](const Tool& each) {
        return !(each.flags & TTF_TRACK) && each.Covers(under, point);
    });
    if (tool == tools_.end() || !isActive_) {
        if (hot_) Hide();
        hot_.reset();
        return;
    }
    if (hot_ && hot_->window == tool->window && hot_->id == tool->id) return;
    const bool wasShown = IsWindowVisible(window_);
    Hide();
    hot_ = *tool;
    SetTimer(window_, ShowTimer, wasShown ? reshow_ : initial_, nullptr);
    waitingTip = window_;
    TellWhenPointerLeaves(*FindWindowRecord(under), [](Window&) {
        if (const auto tip = RecordOf<Tip>(waitingTip)) tip->Hover(nullptr, {});
    });
}

SIZE Tip::MeasureText(const std::string& text) const {
    const HDC dc = GetDC(window_);
    const HGDIOBJ old = SelectObject(dc, font_ ? font_ : GetStockObject(DEFAULT_GUI_FONT));
    RECT area{0, 0, widestText_, 0};
    DrawText(dc, text.c_str(), -1, &area, DT_CALCRECT | TextFormat());
    SelectObject(dc, old);
    ReleaseDC(window_, dc);
    return {area.right, area.bottom};
}

void Tip::Show(const Tool& tool, POINT corner) {
    shown_ = TextFor(tool);
    if (shown_.empty()) {
        Hide();
        return;
    }
    const SIZE text = MeasureText(shown_);
    const SIZE size{text.cx + 2 * PaddingX, text.cy + 2 * PaddingY};
    MONITORINFO monitor{.cbSize = sizeof monitor};
    GetMonitorInfo(MonitorFromPoint(corner, MONITOR_DEFAULTTONEAREST), &monitor);
    const RECT& work = monitor.rcWork;
    corner.x = std::max(std::min(corner.x, work.right - size.cx), work.left);
    if (corner.y + size.cy > work.bottom) corner.y -= size.cy + BelowPointer + PaddingY;
    corner.y = std::max(corner.y, work.top);

    RoundCorners(window_, size);
    NMHDR notice{window_, tool.id, TTN_SHOW};
    SendMessage(tool.window, WM_NOTIFY, tool.id, &notice);
    SetWindowPos(window_, HWND_TOPMOST, corner.x, corner.y, size.cx, size.cy, SWP_NOACTIVATE | SWP_SHOWWINDOW);
    InvalidateRect(window_, nullptr, FALSE);
}

void Tip::ShowUnderPointer() {
    KillTimer(window_, ShowTimer);
    const bool mayShow = GetWindowLong(window_, GWL_STYLE) & TTS_ALWAYSTIP ||
                         (hot_ && GetAncestor(hot_->window, GA_ROOT) == GetActiveWindow());
    if (!hot_ || !isActive_ || !mayShow) return;
    POINT pointer{};
    GetCursorPos(&pointer);
    if (WindowFromPoint(pointer) != hot_->Target()) return;  // a menu has come up over it
    Show(*hot_, {pointer.x, pointer.y + BelowPointer});
    SetTimer(window_, PopTimer, autopop_, nullptr);
}

void Tip::Hide() {
    KillTimer(window_, ShowTimer);
    KillTimer(window_, PopTimer);
    if (!IsWindowVisible(window_)) return;
    ShowWindow(window_, SW_HIDE);
    if (!hot_) return;
    NMHDR notice{window_, hot_->id, TTN_POP};
    SendMessage(hot_->window, WM_NOTIFY, hot_->id, &notice);
}

void Tip::Track(bool shows, const TOOLINFO* tool) {
    tracked_.reset();
    if (tool && shows)
        if (const auto found = Find(*tool); found != tools_.end()) tracked_ = *found;
    if (tracked_)
        Show(*tracked_, trackPoint_);
    else
        Hide();
}

void Tip::Paint() const {
    PAINTSTRUCT paint;
    const HDC dc = BeginPaint(window_, &paint);
    RECT area{};
    GetClientRect(window_, &area);
    FillRect(dc, &area, GetSysColorBrush(COLOR_INFOBK));
    const HGDIOBJ old = SelectObject(dc, font_ ? font_ : GetStockObject(DEFAULT_GUI_FONT));
    SetTextColor(dc, GetSysColor(COLOR_INFOTEXT));
    SetBkMode(dc, TRANSPARENT);
    InflateRect(&area, -PaddingX, -PaddingY);
    DrawText(dc, shown_.c_str(), -1, &area, TextFormat());
    SelectObject(dc, old);
    EndPaint(window_, &paint);
}

LRESULT Tip::Handle(UINT message, WPARAM wParam, LPARAM lParam) {
    const auto* const given = reinterpret_cast<const TOOLINFO*>(lParam);
    switch (message) {
        case TTM_ACTIVATE:
            isActive_ = wParam != 0;
            if (!isActive_) Hide();
            return 0;
        case TTM_SETDELAYTIME:
            SetDelay(wParam, LOWORD(static_cast<DWORD>(lParam)));
            return 0;
        case TTM_ADDTOOL:
            tools_.push_back(ToolOf(*given));
            return TRUE;
        case TTM_DELTOOL:
            if (const auto tool = Find(*given); tool != tools_.end()) tools_.erase(tool);
            if (hot_ && hot_->IsFor(*given)) Hover(nullptr, {});
            return 0;
        case TTM_NEWTOOLRECT:
            if (const auto tool = Find(*given); tool != tools_.end()) tool->area = given->rect;
            return 0;
        case TTM_SETTOOLINFO:
        case TTM_UPDATETIPTEXT: {
            const auto tool = Find(*given);
            if (tool == tools_.end()) return 0;
            const Tool before = *tool;
            *tool = ToolOf(*given);
            if (message == TTM_UPDATETIPTEXT) {
                tool->flags = before.flags;
                tool->area = before.area;
            }
            if (tracked_ && tracked_->IsFor(*given)) Track(true, given);
            if (hot_ && hot_->IsFor(*given)) {  // the pointer has come to another part of it
                hot_ = *tool;
                SetTimer(window_, ShowTimer, IsWindowVisible(window_) ? reshow_ : initial_, nullptr);
            }
            return 0;
        }
        case TTM_RELAYEVENT:
            Relay(*reinterpret_cast<const MSG*>(lParam));
            return 0;
        case TTM_TRACKACTIVATE:
            Track(wParam != 0, given);
            return 0;
        case TTM_TRACKPOSITION:
            trackPoint_ = PointFromLParam(lParam);
            if (tracked_) Show(*tracked_, trackPoint_);
            return 0;
        case TTM_SETMAXTIPWIDTH:
            return std::exchange(widestText_, static_cast<LONG>(lParam));
        case TTM_ADJUSTRECT:
            InflateRect(reinterpret_cast<RECT*>(lParam), wParam ? PaddingX : -PaddingX, wParam ? PaddingY : -PaddingY);
            return TRUE;

        case WM_TIMER:
            if (wParam == ShowTimer) ShowUnderPointer();
            if (wParam == PopTimer) Hide();
            return 0;
        case WM_SETFONT:
            font_ = reinterpret_cast<HFONT>(wParam);
            return 0;
        case WM_GETFONT:
            return reinterpret_cast<LRESULT>(font_);
        case WM_PAINT:
            Paint();
            return 0;
        case WM_NCHITTEST:
            return HTTRANSPARENT;
        case WM_MOUSEACTIVATE:
            return MA_NOACTIVATE;
        default:
            return DefWindowProc(window_, message, wParam, lParam);
    }
}

}  // namespace

HWND CreateTips() {
    return CreateWindowEx(WS_EX_TOOLWINDOW, TOOLTIPS_CLASS, nullptr, WS_POPUP | TTS_ALWAYSTIP, 0, 0, 0, 0, nullptr,
                          nullptr, nullptr, nullptr);
}

WNDCLASS TooltipClass() {
    return {.style = CS_GLOBALCLASS,
            .lpfnWndProc = ControlProcedure<Tip>,
            .cbWndExtra = sizeof(void*),
            .hCursor = LoadCursor(nullptr, MAKEINTRESOURCE(IDC_ARROW)),
            .lpszClassName = TOOLTIPS_CLASS};
}
