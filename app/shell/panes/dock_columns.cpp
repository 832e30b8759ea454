#include "app/shell/panes/dock_columns.h"

#include <algorithm>

namespace {

constexpr int GrabPoint = 28;  ///< this far right of its left edge a moving pane looks for its column
constexpr int TabZone = 50;

int Count(const DockColumns& columns) { return static_cast<int>(columns.size()); }

void AddTab(DockColumn& column, UINT pane) {
    column.panes.insert(column.panes.begin(), pane);
    column.front = pane;
}

/// What a column keeps of its wish when there is too little room for all.
int LeastWidth(const DockColumn& column, int share) { return std::max(std::min(column.least, share), DOCK_LEASTWIDTH); }

int ColumnAt(const std::vector<DockSpan>& spans, int x) {
    const auto found = std::ranges::find_if(spans, [&](const DockSpan& span) { return x < span.right + DOCK_GAP; });
    return static_cast<int>(std::min(found, spans.end() - 1) - spans.begin());
}

}  // namespace

std::vector<DockSpan> Dock_Layout(const DockColumns& columns, int width, int widest) {
    const int count = Count(columns);
    const int share = count ? (width - DOCK_GAP * (count - 1)) / count : 0;
    const auto leastOf = [&](int i) { return widest >= 0 ? DOCK_LEASTWIDTH : LeastWidth(columns[i], share); };
    // From the right: how far each column may begin, so that those behind it have room.
    std::vector<int> limits(columns.size());
    for (int i = count - 1, end = width; i >= 0; --i) {
        limits[i] = end - leastOf(i);
        end = limits[i] - DOCK_GAP;
    }
    std::vector<DockSpan> spans(columns.size());
    int left = 0;
    for (int i = 0; i < count; ++i) {
        int right = width;
        if (i + 1 < count) {
            const int wished = widest < 0 ? columns[i + 1].left : i < widest ? 0 : width;
            right = std::max(std::min(limits[i + 1], wished) - DOCK_GAP, left + leastOf(i));
        }
        spans[i] = {std::min(left, width), std::min(right, width)};
        left = right + DOCK_GAP;
    }
    return spans;
}

int Dock_ColumnOf(const DockColumns& columns, UINT pane) {
    const auto found = std::ranges::find_if(
        columns, [&](const DockColumn& column) { return std::ranges::find(column.panes, pane) != column.panes.end(); });
    return found == columns.end() ? -1 : static_cast<int>(found - columns.begin());
}

DockPlace Dock_PlaceOf(const DockColumns& columns, UINT pane) {
    const int number = Dock_ColumnOf(columns, pane);
    if (number < 0) return {};
    const DockColumn& column = columns[number];
    return {.column = number,
            .tab = static_cast<int>(std::ranges::find(column.panes, pane) - column.panes.begin()),
            .left = column.left,
            .least = column.least,
            .isTab = column.IsTabbed(),
            .isFront = column.front == pane};
}

void Dock_Insert(DockColumns& columns, UINT pane, const DockPlace& place) {
    if (place.isTab && place.column >= 0 && place.column < Count(columns)) {
        AddTab(columns[place.column], pane);
        return;
    }
    const auto behind = std::ranges::find_if(columns, [&](const DockColumn& each) { return each.left > place.left; });
    if (behind != columns.begin() && std::prev(behind)->left == place.left)
        AddTab(*std::prev(behind), pane);
    else
        columns.insert(behind, {.left = place.left, .least = place.least, .panes = {pane}, .front = pane});
}

void Dock_Remove(DockColumns& columns, UINT pane) {
    const int number = Dock_ColumnOf(columns, pane);
    if (number < 0) return;
    DockColumn& column = columns[number];
    std::erase(column.panes, pane);
    if (column.panes.empty())
        columns.erase(columns.begin() + number);
    else if (column.front == pane)
        column.front = column.panes.front();
}

void Dock_MoveTab(DockColumn& column, int from, int to) {
    const int count = static_cast<int>(column.panes.size());
    if (from < 0 || to < 0 || from >= count || to >= count) return;
    const UINT pane = column.panes[from];
    column.panes.erase(column.panes.begin() + from);
    column.panes.insert(column.panes.begin() + to, pane);
}

DockPlace Dock_Propose(const DockColumns& columns, int width, int left) {
    if (columns.empty()) return {};
    const std::vector<DockSpan> spans = Dock_Layout(columns, width);
    const int column = ColumnAt(spans, left + GrabPoint);
    const DockSpan& span = spans[column];
    if (left - span.left <= std::min(TabZone, std::max(DOCK_LEASTWIDTH, span.Width() / 2)))
        return {.column = column, .left = span.left, .isTab = true};
    const int edge = std::max(std::min(left, span.right - DOCK_LEASTWIDTH), span.left + DOCK_LEASTWIDTH + DOCK_GAP);
    return {.column = column + 1, .left = edge, .least = std::min(span.right - edge, DOCK_USABLEWIDTH)};
}

DockSpan Dock_Preview(const DockColumns& columns, int width, const DockPlace& place) {
    if (columns.empty()) return {0, width};
    const std::vector<DockSpan> spans = Dock_Layout(columns, width);
    if (place.isTab) return spans[place.column];
    return {place.left, std::max(spans[place.column - 1].right, place.left + DOCK_LEASTWIDTH)};
}

void Dock_Drop(DockColumns& columns, int width, UINT pane, const DockPlace& place) {
    const std::vector<DockSpan> spans = Dock_Layout(columns, width);
    for (std::size_t i = 0; i < columns.size(); ++i) columns[i].left = spans[i].left;
    Dock_Insert(columns, pane, place);
}

int Dock_SplitterAt(const DockColumns& columns, int width, int x) {
    const std::vector<DockSpan> spans = Dock_Layout(columns, width);
    for (int i = 1; i < Count(columns); ++i)
        if (x >= spans[i - 1].right - 1 && x <= spans[i].left) return i;
    return 0;
}

void Dock_MoveSplitter(DockColumns& columns, int width, int column, int x) {
    const std::vector<DockSpan> spans = Dock_Layout(columns, width);
    const int lowest = spans[column - 1].left + DOCK_LEASTWIDTH + DOCK_GAP;
    const int edge = std::max(std::min(x, spans[column].right - DOCK_LEASTWIDTH), lowest);
    columns[column].left = edge;
    columns[column].least = std::min(spans[column].right - edge, DOCK_USABLEWIDTH);
    columns[column - 1].least = std::min(edge - DOCK_GAP - spans[column - 1].left, DOCK_USABLEWIDTH);
}
