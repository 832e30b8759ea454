#include "platform/controls/tab_control.h"

#include <algorithm>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "platform/base/text.h"
#include "platform/controls/control.h"
#include "platform/controls/control_classes.h"
#include "platform/screen/painter.h"
#include "platform/window/core.h"

namespace {

constexpr int TabPaddingX = 12, TabPaddingY = 4;
constexpr int NarrowestTab = 24;
constexpr int PageMargin = 4;

class TabControl : public Control {
public:
    using Control::Control;
    LRESULT Handle(UINT message, WPARAM wParam, LPARAM lParam);
    void SetHot(int tab);

private:
    struct Tab {
        std::string text;
        LPARAM value = 0;
    };

    int Count() const { return static_cast<int>(tabs_.size()); }
    bool Has(int tab) const { return tab >= 0 && tab < Count(); }
    int Insert(int place, const TCITEM& item);
    bool Get(int tab, TCITEM& item) const;
    void Change(int tab, const TCITEM& item);
    void Remove(int tab);
    void Select(int tab);
    /// By the user: the parent may refuse it.
    void Choose(int tab);
    bool PressKey(int key);

    /// Not what lies below them: the pages aren't painted again with it.
    void RedrawTabs() const;
    int TabHeight() const { return LineHeight() + 2 * TabPaddingY + 1; }
    std::vector<RECT> Places() const;
    int TabAt(POINT point) const;
    void AdjustToPages(RECT& area, bool larger) const;
    void Paint() const;
    void PaintTab(HDC dc, int tab, RECT place) const;

    std::vector<Tab> tabs_;
    int selected_ = -1;
    int hot_ = -1;
};

// ---- Tabs

void SetTab(const TCITEM& item, std::string& text, LPARAM& value) {
    if (item.mask & TCIF_TEXT) text = item.pszText ? item.pszText : "";
    if (item.mask & TCIF_PARAM) value = item.lParam;
}

int TabControl::Insert(int place, const TCITEM& item) {
    place = std::clamp(place, 0, Count());
    Tab& tab = *tabs_.insert(tabs_.begin() + place, Tab{});
    SetTab(item, tab.text, tab.value);
    if (selected_ < 0)
        selected_ = place;
    else if (selected_ >= place)
        ++selected_;
    RedrawTabs();
    return place;
}

bool TabControl::Get(int tab, TCITEM& item) const {
    if (!Has(tab)) return false;
    const Tab& found = tabs_[static_cast<std::size_t>(tab)];
    if (item.mask & TCIF_TEXT && item.pszText && item.cchTextMax > 0)
        lstrcpyn(item.pszText, found.text.c_str(), item.cchTextMax);
    if (item.mask & TCIF_PARAM) item.lParam = found.value;
    return true;
}

void TabControl::Change(int tab, const TCITEM& item) {
    if (!Has(tab)) return;
    SetTab(item, tabs_[static_cast<std::size_t>(tab)].text, tabs_[static_cast<std::size_t>(tab)].value);
    RedrawTabs();
}

void TabControl::Remove(int tab) {
    if (!Has(tab)) return;
    tabs_.erase(tabs_.begin() + tab);
    if (selected_ == tab)
        selected_ = -1;
    else if (selected_ > tab)
        --selected_;
    hot_ = -1;
    RedrawTabs();
}

void TabControl::Select(int tab) {
    if (!Has(tab)) tab = -1;
    if (std::exchange(selected_, tab) != tab) RedrawTabs();
}

void TabControl::Choose(int tab) {
    if (!Has(tab) || tab == selected_ || NotifyParent(window_, TCN_SELCHANGING) || !IsWindow(window_)) return;
    Select(tab);
    NotifyParent(window_, TCN_SELCHANGE);
}

bool TabControl::PressKey(int key) {
    const int last = Count() - 1;
    switch (key) {
        case VK_LEFT:
        case VK_UP:
            Choose(std::max(selected_ - 1, 0));
            return true;
        case VK_RIGHT:
        case VK_DOWN:
            Choose(std::min(selected_ + 1, last));
            return true;
        case VK_HOME:
            Choose(0);
            return true;
        case VK_END:
            Choose(last);
            return true;
        default:
            return false;
    }
}

// ---- Place

/// Tabs that don't fit side by side get narrower, the widest first, and their texts end in an ellipsis.
std::vector<RECT> TabControl::Places() const {
    const FontContext dc(window_, font_);
    std::vector<int> widths;
    for (const Tab& tab : tabs_) widths.push_back(TextWidth(dc, tab.text) + 2 * TabPaddingX);
    const auto sumWithin = [&](int widest) {
        int sum = 0;
        for (const int width : widths) sum += std::min(width, widest);
        return sum;
    };
    int widest = widths.empty() ? 0 : std::ranges::max(widths);
    while (widest > NarrowestTab && sumWithin(widest) > Client().right) --widest;

    std::vector<RECT> places;
    const int height = TabHeight();
    LONG left = 0;
    for (const int width : widths) {
        const LONG right = left + std::min(width, widest);
        places.push_back({left, 0, right, height});
        left = right;
    }
    return places;
}

int TabControl::TabAt(POINT point) const {
    const std::vector<RECT> places = Places();
    const auto found = std::ranges::find_if(places, [&](const RECT& place) { return PtInRect(&place, point); });
    return found == places.end() ? -1 : static_cast<int>(found - places.begin());
}

void TabControl::AdjustToPages(RECT& area, bool larger) const {
    const int sign = larger ? -1 : 1;
    area.left += sign * PageMargin;
    area.top += sign * (TabHeight() + PageMargin);
    area.right -= sign * PageMargin;
    area.bottom -= sign * PageMargin;
}

// ---- Painting

void TabControl::PaintTab(HDC dc, int tab, RECT place) const {
    const bool isSelected = tab == selected_;
    Painter painter(dc);
    if (isSelected) {
        // The round corners below are cut off: the tab is open to its page.
        RECT shape = place;
        shape.bottom += static_cast<int>(look::Radius) + 1;
        painter.Fill(shape, look::Radius, GetSysColor(COLOR_WINDOW));
        painter.Edge(shape, look::Radius, GetSysColor(COLOR_BTNSHADOW));
    } else if (tab == hot_ && IsEnabled()) {
        const RECT shape{place.left + 2, place.top + 2, place.right - 2, place.bottom - 3};
        painter.Fill(shape, look::Radius, look::Hover);
    }
    if (isSelected && HasFocus())
        painter.FocusRing({place.left + 3, place.top + 3, place.right - 3, place.bottom - 2}, 2);
    SetTextColor(dc, GetSysColor(isSelected && IsEnabled() ? COLOR_BTNTEXT : COLOR_GRAYTEXT));
    InflateRect(&place, -std::min<int>(TabPaddingX, (place.right - place.left) / 6), 0);
    DrawText(dc, tabs_[static_cast<std::size_t>(tab)].text.c_str(), -1, &place,
             DT_CENTER | DT_VCENTER | DT_SINGLELINE | DT_NOPREFIX | DT_END_ELLIPSIS);
}

void TabControl::Paint() const {
    PAINTSTRUCT paint;
    const HDC dc = BeginPaint(window_, &paint);
    const RECT client = Client();
    FillBehind(dc, paint.rcPaint);
    const int bottom = TabHeight();
    const RECT line{0, bottom - 1, client.right, bottom};
    FillRect(dc, &line, GetSysColorBrush(COLOR_BTNSHADOW));
    SetBkMode(dc, TRANSPARENT);
    SelectObject(dc, font_);
    IntersectClipRect(dc, 0, 0, client.right, bottom);
    const std::vector<RECT> places = Places();
    for (int tab = 0; tab < Count(); ++tab) PaintTab(dc, tab, places[static_cast<std::size_t>(tab)]);
    EndPaint(window_, &paint);
}

void TabControl::RedrawTabs() const {
    const RECT strip{0, 0, Client().right, TabHeight()};
    InvalidateRect(window_, &strip, FALSE);
}

void TabControl::SetHot(int tab) {
    if (std::exchange(hot_, tab) != tab) RedrawTabs();
}

LRESULT TabControl::Handle(UINT message, WPARAM wParam, LPARAM lParam) {
    const int tab = static_cast<int>(wParam);
    auto* const item = reinterpret_cast<TCITEM*>(lParam);
    switch (message) {
        case WM_PAINT:
            Paint();
            return 0;
        case WM_NCHITTEST: {
            POINT point = PointFromLParam(lParam);
            ScreenToClient(window_, &point);
            return TabAt(point) < 0 ? HTTRANSPARENT : HTCLIENT;
        }
        case WM_GETDLGCODE:
            return DLGC_WANTARROWS | DLGC_WANTCHARS;
        case WM_SETFOCUS:
        case WM_KILLFOCUS:
        case WM_ENABLE:
        case WM_UPDATEUISTATE:
            RedrawTabs();
            return 0;
        case WM_KEYDOWN:
            if (!PressKey(tab)) break;
            return 0;
        case WM_LBUTTONDOWN: {
            const int pressed = TabAt(PointFromLParam(lParam));
            if (pressed == selected_)
                SetFocus(window_);
            else
                Choose(pressed);
            return 0;
        }
        case WM_MOUSEMOVE:
            SetHot(TabAt(PointFromLParam(lParam)));
            TellWhenPointerLeaves(*FindWindowRecord(window_), [](Window& window) {
                if (const auto control = RecordOf<TabControl>(window.handle)) control->SetHot(-1);
            });
            return 0;

        case TCM_GETITEMCOUNT:
            return Count();
        case TCM_GETITEM:
            return Get(tab, *item);
        case TCM_SETITEM:
            Change(tab, *item);
            return Has(tab);
        case TCM_INSERTITEM:
            return Insert(tab, *item);
        case TCM_DELETEITEM:
            Remove(tab);
            return TRUE;
        case TCM_DELETEALLITEMS:
            tabs_.clear();
            selected_ = hot_ = -1;
            RedrawTabs();
            return TRUE;
        case TCM_GETITEMRECT:
            if (!Has(tab)) return FALSE;
            *reinterpret_cast<RECT*>(lParam) = Places()[static_cast<std::size_t>(tab)];
            return TRUE;
        case TCM_GETCURSEL:
            return selected_;
        case TCM_SETCURSEL: {
            const int before = selected_;
            Select(tab);
            return before;
        }
        case TCM_HITTEST: {
            auto& hit = *reinterpret_cast<TCHITTESTINFO*>(lParam);
            const int found = TabAt(hit.pt);
            hit.flags = found < 0 ? TCHT_NOWHERE : TCHT_ONITEMLABEL;
            return found;
        }
        case TCM_ADJUSTRECT:
            AdjustToPages(*reinterpret_cast<RECT*>(lParam), wParam != 0);
            return 0;
        default:
            break;
    }
    return HandleByDefault(message, wParam, lParam);
}

}  // namespace

WNDCLASS TabControlClass() {
    return {.style = CS_GLOBALCLASS,
            .lpfnWndProc = ControlProcedure<TabControl>,
            .cbWndExtra = sizeof(void*),
            .hCursor = LoadCursor(nullptr, MAKEINTRESOURCE(IDC_ARROW)),
            .lpszClassName = WC_TABCONTROL};
}
