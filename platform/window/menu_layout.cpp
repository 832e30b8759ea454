#include "platform/window/menu_layout.h"

#include <algorithm>

#include "platform/screen/painter.h"
#include "platform/screen/pixels.h"

namespace {

constexpr int RowHeight = 22;
constexpr int SeparatorHeight = 9;
constexpr int ScrollStrip = 16;  ///< the height of each
constexpr int LabelLeft = 31;    ///< of a row's text, behind the check mark
constexpr int ShortcutGap = 28;  ///< at least, between label and shortcut
constexpr int RightMargin = 15;
constexpr int ArrowWidth = 16;
constexpr int SmallestWidth = 120;

constexpr int BarMargin = 3;
constexpr int TitlePadding = 9;

HFONT MenuFont() {
    static const HFONT font = [] {
        NONCLIENTMETRICS metrics{.cbSize = sizeof(NONCLIENTMETRICS)};
        SystemParametersInfo(SPI_GETNONCLIENTMETRICS, sizeof metrics, &metrics, 0);
        return CreateFontIndirect(&metrics.lfMenuFont);
    }();
    return font;
}

/// A device context with the menu font, for measuring.
class Measure {
public:
    Measure() : dc_(GetDC(nullptr)), font_(SelectObject(dc_, MenuFont())) {}
    ~Measure() {
        SelectObject(dc_, font_);
        ReleaseDC(nullptr, dc_);
    }
    Measure(const Measure&) = delete;
    Measure& operator=(const Measure&) = delete;

    int WidthOf(const std::string& text) const {
        SIZE size{};
        GetTextExtentPoint32(dc_, text.c_str(), static_cast<int>(text.size()), &size);
        return size.cx;
    }

private:
    HDC dc_;
    HGDIOBJ font_;
};

void DrawLabel(HDC dc, const std::string& label, RECT place, bool showsMnemonics, UINT format = 0) {
    const std::string text = showsMnemonics ? label : WithoutMnemonic(label);
    DrawText(dc, text.c_str(), -1, &place,
             DT_SINGLELINE | DT_VCENTER | DT_NOCLIP | format | (showsMnemonics ? 0 : DT_NOPREFIX));
}

void PaintRow(HDC dc, const MenuItem& item, const RECT& row, bool isSelected, bool showsMnemonics) {
    Painter painter(dc);
    if (isSelected) painter.Fill(row, look::Radius, item.IsGrey() ? look::Hover : GetSysColor(COLOR_HIGHLIGHT));
    const COLORREF colour = GetSysColor(item.IsGrey() ? COLOR_GRAYTEXT
                                        : isSelected  ? COLOR_HIGHLIGHTTEXT
                                                      : COLOR_MENUTEXT);
    const RECT mark{row.left, row.top, LabelLeft, row.bottom};
    if (item.state & MF_CHECKED && item.state & MFT_RADIOCHECK)
        painter.Disc({(mark.left + mark.right) / 2.0, (mark.top + mark.bottom) / 2.0}, 2.5, colour);
    else if (item.state & MF_CHECKED)
        painter.CheckMark(mark, colour);
    if (item.popup) painter.Chevron({row.right - ArrowWidth, row.top, row.right, row.bottom}, Side::Right, colour);

    const HGDIOBJ font = SelectObject(dc, MenuFont());
    SetTextColor(dc, colour);
    const RECT text{LabelLeft, row.top, row.right - (RightMargin - PopupMargin), row.bottom};
    DrawLabel(dc, item.Label(), text, showsMnemonics);
    if (const std::string shortcut = item.Shortcut(); !shortcut.empty()) DrawLabel(dc, shortcut, text, false, DT_RIGHT);
    SelectObject(dc, font);
}

}  // namespace

bool PopupLayout::Shows(int row) const {
    return row >= 0 && row < static_cast<int>(rows.size()) && !IsEmpty(rows[static_cast<std::size_t>(row)]);
}

PopupLayout LayOutPopup(const Menu& menu, int height, int first) {
    const Measure measure;
    int label = 0, shortcut = 0;
    for (const MenuItem& item : menu.items) {
        label = std::max(label, measure.WidthOf(WithoutMnemonic(item.Label())));
        const std::string keys = item.Shortcut();
        shortcut = std::max(shortcut, keys.empty() ? item.popup ? ArrowWidth : 0 : measure.WidthOf(keys));
    }
    const int text = LabelLeft + label + (shortcut ? ShortcutGap + shortcut : 0) + RightMargin;
    const auto heightOf = [](const MenuItem& item) { return item.IsSeparator() ? SeparatorHeight : RowHeight; };
    int all = 2 * PopupMargin;
    for (const MenuItem& item : menu.items) all += heightOf(item);

    PopupLayout layout{{std::max(text, SmallestWidth), std::min(all, height)}, {}};
    const LONG left = PopupMargin, right = layout.size.cx - PopupMargin;
    LONG top = PopupMargin, end = layout.size.cy - PopupMargin;
    if (all > height) {
        layout.up = {left, top, right, top + ScrollStrip};
        top += ScrollStrip;
        layout.down = {left, end - ScrollStrip, right, end};
        end -= ScrollStrip;
    }
    for (int i = 0; i < static_cast<int>(menu.items.size()); ++i) {
        const LONG bottom = top + heightOf(menu.items[static_cast<std::size_t>(i)]);
        const bool isShown = all <= height || (i >= first && bottom <= end);
        layout.rows.push_back(isShown ? RECT{left, top, right, bottom} : RECT{});
        if (isShown) top = bottom;
        if (all > height && i >= first && !isShown) end = 0;  // no later row, however small
    }
    return layout;
}

void PaintPopup(HDC dc, const Menu& menu, const PopupLayout& layout, int selected, bool showsMnemonics) {
    const RECT all{0, 0, layout.size.cx, layout.size.cy};
    FillRect(dc, &all, GetSysColorBrush(COLOR_MENU));
    {
        Painter painter(dc);
        painter.Edge(all, look::Radius, GetSysColor(COLOR_3DDKSHADOW));
        const auto colour = [&](std::size_t row) {
            return GetSysColor(layout.Shows(static_cast<int>(row)) ? COLOR_BTNSHADOW : COLOR_MENUTEXT);
        };
        if (!IsEmpty(layout.up)) painter.Chevron(layout.up, Side::Up, colour(0));
        if (!IsEmpty(layout.down)) painter.Chevron(layout.down, Side::Down, colour(menu.items.size() - 1));
    }
    SetBkMode(dc, TRANSPARENT);
    for (std::size_t i = 0; i < std::min(menu.items.size(), layout.rows.size()); ++i) {
        const RECT& row = layout.rows[i];
        if (IsEmpty(row)) continue;
        if (menu.items[i].IsSeparator()) {
            const LONG middle = (row.top + row.bottom) / 2;
            const RECT line{row.left + 6, middle, row.right - 6, middle + 1};
            FillRect(dc, &line, GetSysColorBrush(COLOR_BTNSHADOW));
            continue;
        }
        const int index = static_cast<int>(i);
        PaintRow(dc, menu.items[i], row, index == selected, showsMnemonics);
    }
}

BarLayout LayOutBar(const Menu& menu, int width) {
    const Measure measure;
    const int lineHeight = GetSystemMetrics(SM_CYMENU);
    BarLayout layout{lineHeight, {}};
    int left = BarMargin;
    for (const MenuItem& item : menu.items) {
        const int title = measure.WidthOf(WithoutMnemonic(item.Label())) + 2 * TitlePadding;
        if (left > BarMargin && left + title > width) {
            left = BarMargin;
            layout.height += lineHeight;
        }
        layout.titles.push_back({left, layout.height - lineHeight, left + title, layout.height});
        left += title;
    }
    return layout;
}

void PaintBar(HDC dc, const RECT& bar, const Menu& menu, int hot, int open, bool showsMnemonics) {
    FillRect(dc, &bar, GetSysColorBrush(COLOR_3DLIGHT));
    const BarLayout layout = LayOutBar(menu, bar.right - bar.left);
    const HGDIOBJ font = SelectObject(dc, MenuFont());
    SetBkMode(dc, TRANSPARENT);
    for (std::size_t i = 0; i < layout.titles.size(); ++i) {
        RECT title = layout.titles[i];
        OffsetRect(&title, bar.left, bar.top);
        const int index = static_cast<int>(i);
        if (index == open || index == hot) {
            const RECT ground{title.left, title.top + 1, title.right, title.bottom - 1};
            Painter(dc).Fill(ground, look::Radius, index == open ? look::Pressed : look::Hover);
        }
        SetTextColor(dc, GetSysColor(menu.items[i].IsGrey() ? COLOR_GRAYTEXT : COLOR_MENUTEXT));
        title.left += TitlePadding;
        DrawLabel(dc, menu.items[i].Label(), title, showsMnemonics);
    }
    SelectObject(dc, font);
}

int ItemAt(const std::vector<RECT>& places, POINT point) {
    const auto found = std::ranges::find_if(places, [&](const RECT& place) { return PtInRect(&place, point); });
    return found == places.end() ? -1 : static_cast<int>(found - places.begin());
}
