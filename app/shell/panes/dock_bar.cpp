#include "app/shell/panes/dock_bar.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "app/program_texts.h"
#include "app/shell/frame/drop_target.h"
#include "app/shell/frame/frame.h"
#include "app/shell/skin/skin.h"
#include "kernel/controls/tab_control.h"
#include "kernel/ui/ui_cursors.h"
#include "kernel/ui/ui_resources.h"
#include "platform/base/text.h"
#include "platform/window/dialog.h"

namespace {

constexpr int TabsId = 96;
constexpr int TabPadding = 4;
constexpr UINT SplitterCursor = 11;
constexpr std::size_t MostTabs = PANE_SLOTS;

const Pane* PaneOf(const DockBar& bar, UINT id) { return Frame_FindPaneById(bar.frame, id); }

// ---- Tabs

/// The record that the control takes, with room for all panes.
struct TabsRecord {
    tQVTABS tabs{};
    tQVTABITEM others[MostTabs]{};
};

TabsRecord RecordOf(const DockBar& bar, const DockColumn& column) {
    TabsRecord record;
    const std::size_t count = std::min(column.panes.size(), MostTabs);
    record.tabs.size = static_cast<DWORD>(sizeof(tQVTABS) + (count - 1) * sizeof(tQVTABITEM));
    record.tabs.count = static_cast<DWORD>(count);
    record.tabs.flags = QVTABS_REORDER;
    for (std::size_t i = 0; i < count; ++i) {
        tQVTABITEM& item = i == 0 ? record.tabs.items[0] : record.others[i - 1];
        if (const Pane* const pane = PaneOf(bar, column.panes[i]))
            GetWindowText(pane->window, item.text, sizeof item.text);
        item.data = static_cast<int>(column.panes[i]);
    }
    return record;
}

bool ShowsTheseTabs(HWND tabs, const DockColumn& column) {
    if (SendMessage(tabs, QVTCM_GETCOUNT, 0, 0) != std::ssize(column.panes)) return false;
    for (std::size_t i = 0; i < column.panes.size(); ++i)
        if (SendMessage(tabs, QVTCM_GETDATA, i, 0) != static_cast<LRESULT>(column.panes[i])) return false;
    return true;
}

/// Each column has the tabs that it needs, and no other ones.
void RenewTabs(DockBar& bar) {
    for (std::size_t i = bar.columns.size(); i < bar.tabs.size(); ++i)
        if (bar.tabs[i]) DestroyWindow(bar.tabs[i]);
    bar.tabs.resize(bar.columns.size());
    for (std::size_t i = 0; i < bar.columns.size(); ++i) {
        const DockColumn& column = bar.columns[i];
        HWND& tabs = bar.tabs[i];
        if (!column.IsTabbed()) {
            if (tabs) DestroyWindow(std::exchange(tabs, nullptr));
            continue;
        }
        TabsRecord record = RecordOf(bar, column);
        if (!tabs) {
            tabs = CreateWindowEx(WS_EX_NOPARENTNOTIFY, QVTABCONTROL_CLASS, "", WS_CHILD | QVTCS_BUFFERED, 0, 0, 0, 0,
                                  bar.window, ChildId(TabsId), program.instance, &record);
        } else if (!ShowsTheseTabs(tabs, column)) {
            SendMessage(tabs, QVTCM_SETTABS, 0, &record);
            InvalidateRect(tabs, nullptr, TRUE);
        }
        const auto current = std::ranges::find(column.panes, column.front) - column.panes.begin();
        if (SendMessage(tabs, QVTCM_GETCURRENT, 0, 0) != current)
            SendMessage(tabs, QVTCM_SETCURRENT, static_cast<WPARAM>(current), 0);
    }
}

// ---- Place

int TabsHeight() { return QvGetUIFontSize(QVFONT_UIBOLD)->cy + TabPadding; }

/// All windows in one step: nobody sees some of them moved.
void LayOut(DockBar& bar) {
    const std::vector<DockSpan> spans = Dock_Layout(bar.columns, bar.width, bar.widest);
    constexpr UINT Flags = SWP_NOACTIVATE | SWP_NOZORDER;
    HDWP moves = BeginDeferWindowPos(8);
    for (std::size_t i = 0; i < bar.columns.size(); ++i) {
        const DockColumn& column = bar.columns[i];
        const DockSpan& span = spans[i];
        const int bottom = std::max(bar.height - (bar.tabs[i] ? TabsHeight() : 0), 0);
        if (bar.tabs[i])
            moves = DeferWindowPos(moves, bar.tabs[i], nullptr, span.left, bottom, span.Width(), bar.height - bottom,
                                   Flags | SWP_SHOWWINDOW);
        for (const UINT id : column.panes) {
            const Pane* const pane = PaneOf(bar, id);
            if (!pane || !pane->window) continue;
            if (id == column.front)
                moves = DeferWindowPos(moves, pane->window, nullptr, span.left, 0, span.Width(), bottom,
                                       Flags | SWP_SHOWWINDOW);
            else
                moves = DeferWindowPos(moves, pane->window, nullptr, 0, 0, 0, 0,
                                       Flags | SWP_NOMOVE | SWP_NOSIZE | SWP_HIDEWINDOW);
        }
    }
    EndDeferWindowPos(moves);
    InvalidateRect(bar.window, nullptr, TRUE);
}

void Renew(DockBar& bar) {
    RenewTabs(bar);
    LayOut(bar);
}

void OnReordered(DockBar& bar, const QVTABNOTIFY& notice) {
    const auto found = std::ranges::find(bar.tabs, notice.hdr.hwndFrom);
    if (found != bar.tabs.end()) Dock_MoveTab(bar.columns[found - bar.tabs.begin()], notice.index, notice.value);
}

void SelectById(DockBar& bar, UINT id) {
    if (Pane* const pane = Frame_FindPaneById(bar.frame, id)) Pane_BringToFront(*pane);
}

// ---- Splitters

int SplitterUnder(const DockBar& bar, POINT point) {
    return bar.widest < 0 ? Dock_SplitterAt(bar.columns, bar.width, point.x) : 0;
}

void PressSplitter(DockBar& bar, POINT point) {
    bar.splitter = SplitterUnder(bar, point);
    if (!bar.splitter) {
        if (!(program.flags & APP_FRAMEDISABLED)) SetFocus(bar.frame->window);
        return;
    }
    bar.isDragging = false;
    bar.pressX = point.x;
    bar.grabOffset = point.x - Dock_Layout(bar.columns, bar.width)[bar.splitter].left;
    bar.columnsBefore = bar.columns;
    SetCapture(bar.window);
}

void DragSplitter(DockBar& bar, POINT point) {
    if (!bar.splitter) return;
    if (!bar.isDragging && std::abs(point.x - bar.pressX) <= GetSystemMetrics(SM_CXDOUBLECLK) / 2) return;
    bar.isDragging = true;
    Dock_MoveSplitter(bar.columns, bar.width, bar.splitter, point.x - bar.grabOffset);
    LayOut(bar);
    RedrawWindow(bar.window, nullptr, nullptr, RDW_UPDATENOW | RDW_ALLCHILDREN);
}

void EndSplitter(DockBar& bar, bool isCancelled) {
    if (!std::exchange(bar.splitter, 0)) return;
    if (isCancelled && bar.isDragging) {
        bar.columns = bar.columnsBefore;
        LayOut(bar);
    }
    if (GetCapture() == bar.window) ReleaseCapture();
}

// ---- Painting

/// The gaps are quiet; only the column left of each one ends with a line.
void Erase(const DockBar& bar, HDC dc) {
    RECT client{0, 0, bar.width, bar.height};
    Skin_DrawEdge(bar.frame->skin, dc, &client, 0, BF_MIDDLE);
    const std::vector<DockSpan> spans = Dock_Layout(bar.columns, bar.width, bar.widest);
    for (std::size_t i = 0; i + 1 < spans.size(); ++i) {
        const RECT line{spans[i].right, 0, spans[i].right + 1, bar.height};
        FillRect(dc, &line, GetSysColorBrush(COLOR_BTNSHADOW));
    }
}

// ---- Drops

/// The pane whose tab lies under the point.
Pane* PaneOfTabAt(const DockBar& bar, POINT screen) {
    for (const HWND tabs : bar.tabs) {
        if (!tabs || WindowFromPoint(screen) != tabs) continue;
        POINT point = screen;
        ScreenToClient(tabs, &point);
        const LRESULT tab = SendMessage(tabs, QVTCM_HITTEST, 0, MAKELPARAM(point));
        if (tab < 0) return nullptr;
        const LRESULT id = SendMessage(tabs, QVTCM_GETDATA, static_cast<WPARAM>(tab), 0);
        return Frame_FindPaneById(bar.frame, static_cast<UINT>(id));
    }
    return nullptr;
}

/// A drag that rests on a tab brings its pane to the front.
LRESULT OnDrop(Pane& pane, OpenList* files, POINT screen, int mode) {
    constexpr int OverTabs = 15;
    auto& bar = static_cast<DockBar&>(pane);
    Pane* const target = PaneOfTabAt(bar, screen);
    if (mode == DROP_HOVER) {
        if (target) DockBar_Select(bar, *target);
        return OverTabs;
    }
    if (mode != DROP_RIGHTBUTTON && mode != DROP_LEFTBUTTON) return FALSE;
    return target && target->descriptor.drop ? target->descriptor.drop(*target, files, screen, mode) : FALSE;
}

// ---- Messages

LRESULT OnMessage(Pane& pane, UINT message, WPARAM wParam, LPARAM lParam) {
    auto& bar = static_cast<DockBar&>(pane);
    switch (message) {
        case WM_SIZE:
            bar.width = LOWORD(lParam);
            bar.height = HIWORD(lParam);
            LayOut(bar);
            return 0;
        case WM_ERASEBKGND:
            Erase(bar, reinterpret_cast<HDC>(wParam));
            return TRUE;
        case WM_SETCURSOR: {
            if (reinterpret_cast<HWND>(wParam) != bar.window) break;
            POINT point;
            GetCursorPos(&point);
            ScreenToClient(bar.window, &point);
            SetCursor(QvGetUICursor(SplitterUnder(bar, point) ? SplitterCursor : UINT{IDC_ARROW}));
            return TRUE;
        }
        case WM_LBUTTONDOWN:
            PressSplitter(bar, PointFromLParam(lParam));
            return 0;
        case WM_MOUSEMOVE:
            DragSplitter(bar, PointFromLParam(lParam));
            return 0;
        case WM_LBUTTONUP:
            EndSplitter(bar, false);
            return 0;
        case WM_CANCELMODE:
            EndSplitter(bar, true);
            return 0;
        case WM_COMMAND:
            if (LOWORD(wParam) == TabsId)
                SelectById(bar, HIWORD(wParam));
            else
                SendMessage(bar.frame->window, message, wParam, lParam);
            return 0;
        case WM_NOTIFY: {
            const auto& notice = *reinterpret_cast<const QVTABNOTIFY*>(lParam);
            if (wParam != TabsId) return 0;
            if (notice.hdr.code == static_cast<UINT>(QVTCN_REORDERED)) OnReordered(bar, notice);
            if (notice.hdr.code != static_cast<UINT>(QVTCN_BACKGROUND)) return 0;
            const auto& ground = *reinterpret_cast<const QVTABBACKGROUNDNOTIFY*>(lParam);
            Skin_FillRect(bar.frame->skin, ground.dc, *ground.area);
            return TRUE;
        }
        case WM_SYSCOLORCHANGE:
            for (const HWND tabs : bar.tabs)
                if (tabs) SendMessage(tabs, message, wParam, lParam);
            break;
        case WM_CTLCOLORSTATIC:
            return reinterpret_cast<LRESULT>(Skin_GetBackgroundBrush());
        default:
            break;
    }
    return Pane_Default(pane, message, wParam, lParam);
}

constexpr PaneDescriptor Descriptor{.message = OnMessage, .drop = OnDrop};

}  // namespace

DockBar::DockBar() : Pane(Descriptor, PANE_DOCKBAR) {}

DockBar* DockBar_Create(FrameState* frame) {
    return static_cast<DockBar*>(Pane_CreateChild(frame, std::make_unique<DockBar>(), ProgramText(TEXT_DOCKER)));
}

void DockBar_Insert(DockBar& bar, const Pane& pane, const DockPlace& place) {
    bar.widest = -1;
    Dock_Insert(bar.columns, pane.id, place);
    Renew(bar);
}

void DockBar_Drop(DockBar& bar, const Pane& pane, const DockPlace& place) {
    bar.widest = -1;
    Dock_Drop(bar.columns, bar.width, pane.id, place);
    Renew(bar);
}

void DockBar_Detach(DockBar& bar, const Pane& pane) {
    bar.widest = -1;
    Dock_Remove(bar.columns, pane.id);
    Renew(bar);
}

void DockBar_Select(DockBar& bar, const Pane& pane) {
    const int column = Dock_ColumnOf(bar.columns, pane.id);
    if (column < 0 || std::exchange(bar.columns[column].front, pane.id) == pane.id) return;
    Renew(bar);
}

void DockBar_MaximizeColumn(DockBar& bar, const Pane& pane) {
    const int column = Dock_ColumnOf(bar.columns, pane.id);
    if (column < 0) return;
    bar.widest = bar.widest == column ? -1 : column;
    LayOut(bar);
}
