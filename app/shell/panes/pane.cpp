#include "app/shell/panes/pane.h"

#include <algorithm>
#include <utility>

#include "app/shell/frame/drop_target.h"
#include "app/shell/frame/frame.h"
#include "app/shell/main_loop.h"
#include "app/shell/panes/dock_bar.h"
#include "app/shell/panes/drag.h"
#include "app/shell/panes/nonclient.h"
#include "app/shell/panes/toolbar_strip.h"
#include "app/shell/stored_placement.h"
#include "kernel/ui/ui_cursors.h"
#include "kernel/ui/window_tools.h"
#include "platform/window/dialog.h"
#include "platform/window/menu.h"

namespace {

constexpr char PaneClass[] = "Tarvex.Class.Doc";

struct ModeStyles {
    DWORD style;
    DWORD exStyle;
};
ModeStyles StylesOf(const Pane& pane) {
    if (pane.mode == PANE_FLOATING && pane.border != PaneBorder::Caption)
        return {WS_POPUP | WS_CLIPSIBLINGS | WS_CLIPCHILDREN | WS_BORDER,
                WS_EX_CONTROLPARENT | WS_EX_DLGMODALFRAME | WS_EX_TOOLWINDOW | WS_EX_ACCEPTFILES};
    if (pane.mode == PANE_FLOATING && !pane.docksWhenDragged)
        return {WS_POPUP | WS_CLIPCHILDREN | WS_CAPTION | WS_SYSMENU | WS_THICKFRAME | WS_MINIMIZEBOX | WS_MAXIMIZEBOX,
                WS_EX_CONTROLPARENT | WS_EX_CLIENTEDGE | WS_EX_WINDOWEDGE | WS_EX_APPWINDOW | WS_EX_ACCEPTFILES};
    if (pane.mode == PANE_FLOATING)
        return {WS_POPUP | WS_CLIPCHILDREN | WS_CAPTION | WS_SYSMENU | WS_THICKFRAME,
                WS_EX_CONTROLPARENT | WS_EX_WINDOWEDGE | WS_EX_TOOLWINDOW | WS_EX_ACCEPTFILES};
    return {WS_CHILD | WS_CLIPSIBLINGS | WS_CLIPCHILDREN, WS_EX_CONTROLPARENT};
}

/// Without a record the pane hears nothing of the new window yet.
HWND MakeWindow(const Pane& pane, LPCSTR title, Pane* record) {
    const auto [style, exStyle] = StylesOf(pane);
    const HWND parent = pane.IsInDockBar() ? pane.frame->dockBar->window : pane.frame->window;
    return CreateWindowEx(exStyle, PaneClass, title, style, 0, 0, 0, 0, parent, nullptr, program.instance, record);
}

/// Comes when the pane has its controls: it lays them out on what it hears.
void ShowAt(const Pane& pane, const RECT& place) {
    PlaceWindow(pane.window, place);
    ShowWindow(pane.window, SW_SHOWNA);
}

Pane* PaneOf(HWND window) { return reinterpret_cast<Pane*>(GetWindowLong(window, GWL_USERDATA)); }

SIZE SizeOfWindow(HWND window) {
    RECT place;
    GetWindowRect(window, &place);
    return {place.right - place.left, place.bottom - place.top};
}

void Bind(Pane& pane, HWND window) {
    pane.window = window;
    SetWindowLong(window, GWL_USERDATA, reinterpret_cast<LONG_PTR>(&pane));
}

/// The pane that has got the focus, or else the uppermost one: without any the keyboard would be dead.
void FindNextActive(FrameState& frame) {
    Frame_SetActivePane(&frame, nullptr);
    Frame_FollowFocus(&frame);
    if (frame.activePane) return;
    if (Pane* const next = Frame_UppermostPane(&frame)) Pane_BringToFront(*next);
}

void Forget(FrameState& frame, const Pane* pane) {
    if (frame.hoverPane == pane) frame.hoverPane = nullptr;
    const auto found = std::ranges::find(frame.panes, pane, [](const auto& each) { return each.get(); });
    if (found == frame.panes.end()) return;
    const std::unique_ptr<Pane> last = std::move(*found);
    frame.panes.erase(found);
    if (frame.activePane == pane) FindNextActive(frame);
}

/// Gives the record its first window. NULL without one: then the record is gone.
Pane* Open(FrameState& frame, std::unique_ptr<Pane> record, DWORD mode, LPCSTR title) {
    Pane* const pane = frame.panes.emplace_back(std::move(record)).get();
    pane->frame = &frame;
    pane->mode = mode;
    if (MakeWindow(*pane, title, pane)) return pane;
    Forget(frame, pane);
    return nullptr;
}

/// In the dock bar or the strip above it.
void Enter(Pane& pane, const DockPlace& place, void (*insert)(DockBar&, const Pane&, const DockPlace&)) {
    if (pane.isToolbar)
        ToolbarStrip_Add(*pane.frame, pane);
    else
        insert(*pane.frame->dockBar, pane, place);
}

void Leave(FrameState& frame, const Pane& pane) {
    if (frame.isClosing) return;
    ToolbarStrip_Remove(frame, pane);
    if (frame.dockBar && Dock_ColumnOf(frame.dockBar->columns, pane.id) >= 0) DockBar_Detach(*frame.dockBar, pane);
}

/// Where the pane will be opened again.
void NoteLayout(const Pane& pane) {
    if (pane.frame->isClosing || !pane.CanDock()) return;
    pane.frame->layouts[pane.id] = Pane_LayoutOf(pane);
    pane.frame->layouts[pane.id].isOpen = false;
}

/// Another window for the pane, with everything in it; not placed yet. The old one is returned, for the caller to end
/// when the new one can be seen: there is never a hole in its place. NULL when everything stays.
HWND ReplaceWindow(Pane& pane, DWORD mode) {
    const HWND old = pane.window;
    char title[512];
    GetWindowText(old, title, sizeof title);
    const DWORD oldMode = std::exchange(pane.mode, mode);
    const HWND window = MakeWindow(pane, title, nullptr);
    if (!window) {
        pane.mode = oldMode;
        return nullptr;
    }
    SetWindowLong(old, GWL_USERDATA, 0);
    Bind(pane, window);
    Pane_RenewSystemMenu(pane);
    while (const HWND lowest = GetWindow(GetTopWindow(old), GW_HWNDLAST))
        SetParent(lowest, window);  // keeps their order
    if (pane.frame->activePane == &pane) App_SetDialogWindow(window);
    return old;
}

bool CreateContent(Pane& pane) {
    return CreateWindowEx(WS_EX_CONTROLPARENT | WS_EX_ACCEPTFILES, pane.descriptor.contentClass, "",
                          WS_CHILD | WS_VISIBLE | WS_CLIPCHILDREN, 0, 0, 0, 0, pane.window, nullptr, program.instance,
                          &pane) != nullptr;
}

/// The focus stays where it was in the pane, while that gets another window. A control that finds no room there loses
/// it: nobody would see what the keys do.
class FocusIsKept {
public:
    explicit FocusIsKept(const Pane& pane) : pane_(pane), focus_(GetFocus()) { hadFocus_ = Pane_HasFocus(pane); }
    ~FocusIsKept() {
        if (hadFocus_) SetFocus(IsWindowVisible(focus_) ? focus_ : pane_.window);
    }
    FocusIsKept(const FocusIsKept&) = delete;
    FocusIsKept& operator=(const FocusIsKept&) = delete;

private:
    const Pane& pane_;
    const HWND focus_;
    bool hadFocus_;
};

LRESULT PaneWndProc(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_NCCREATE)
        if (const auto* creation = reinterpret_cast<const CREATESTRUCT*>(lParam); creation->lpCreateParams)
            Bind(*static_cast<Pane*>(creation->lpCreateParams), window);
    Pane* const pane = PaneOf(window);
    if (!pane) return DefWindowProc(window, message, wParam, lParam);
    FrameState* const frame = pane->frame;
    if (LRESULT result; PaneGrip_OnMessage(*pane, message, wParam, lParam, result) ||
                        PaneCaption_OnMessage(*pane, message, wParam, lParam, result))
        return result;
    switch (message) {
        case WM_CREATE:
            if (pane->descriptor.contentClass && !CreateContent(*pane)) return -1;
            break;
        case WM_MENUSELECT:
        case WM_ENTERIDLE:
            return SendMessage(frame->window, message, wParam, lParam);
        case WM_SYSCOMMAND:
            if (Pane_OnSysCommand(*pane, wParam)) return 0;
            // Alt and a letter open the frame's menu from a floating pane, too.
            if ((wParam & 0xFFF0) == SC_KEYMENU && lParam != ' ' && IsWindowEnabled(frame->window))
                return SendMessage(frame->window, message, wParam, lParam);
            break;
        case WM_ENABLE:
            // A box over a floating pane holds up the whole program, as one over the frame does.
            if (pane->mode == PANE_FLOATING && !pane->IsModal()) EnableWindow(frame->window, wParam != 0);
            break;
        case WM_DROPFILES:
            Frame_OnDropFiles(frame, window, reinterpret_cast<HANDLE>(wParam));
            return 0;
        case WM_COMMAND:
            if (LOWORD(wParam) != IDCANCEL || lParam || !pane->CanDock()) break;
            // Esc ends a drag, or else what the status bar shows, such as the search through a large folder.
            if (const HWND capture = GetCapture()) {
                SendMessage(capture, WM_CANCELMODE, 0, 0);
                return ReleaseCapture();
            }
            return SendMessage(frame->window, message, wParam, lParam);
        case WM_MOUSEACTIVATE:
            if (pane->isToolbar && pane->mode == PANE_DOCKED) return MA_NOACTIVATE;
            break;
        case WM_SETFOCUS:
            if (!pane->overlay) break;
            SetFocus(frame->window);
            return 0;
        case WM_ENTERSIZEMOVE:
            PaneDrag_Begin(*pane);
            break;
        case WM_MOVING:
            PaneDrag_Move(*pane, *reinterpret_cast<RECT*>(lParam));
            return TRUE;
        case WM_EXITSIZEMOVE:
            PaneDrag_End(*pane);
            break;
        case WM_SIZE:
            if (pane->mode == PANE_FLOATING && !pane->isPreviewed && wParam == SIZE_RESTORED)
                pane->floatingSize = SizeOfWindow(pane->window);
            for (const HWND filling : {pane->content, pane->overlay})
                if (filling) MoveWindow(filling, 0, 0, LOWORD(lParam), HIWORD(lParam), TRUE);
            break;
        case WM_DESTROY:
            NoteLayout(*pane);
            break;
        case WM_NCDESTROY: {
            const LRESULT result = Pane_Default(*pane, message, wParam, lParam);
            Leave(*frame, *pane);
            Forget(*frame, pane);
            return result;
        }
        default:
            break;
    }
    return pane->descriptor.message(*pane, message, wParam, lParam);
}

struct ModalRun {
    Pane& pane;
    LPCSTR title;
    RECT place;
    bool hasDisabledFrame = false;
};

/// From its first message on the dialog is a pane's window like any other.
INT_PTR ModalDialogProc(HWND dialog, UINT message, WPARAM, LPARAM lParam) {
    if (message != WM_INITDIALOG) return FALSE;
    auto& [pane, title, place, hasDisabledFrame] = *reinterpret_cast<ModalRun*>(lParam);
    // Not before: what the dialog itself has disabled as its owner gets the keyboard back when it ends.
    hasDisabledFrame = !EnableWindow(pane.frame->window, FALSE);
    SetWindowText(dialog, title);
    pane.defaultProcedure =
        reinterpret_cast<WNDPROC>(SetWindowLong(dialog, GWL_WNDPROC, reinterpret_cast<LONG_PTR>(PaneWndProc)));
    Bind(pane, dialog);
    if (SendMessage(dialog, WM_CREATE, 0, 0) == -1)
        EndDialog(dialog, -1);
    else
        PlaceWindow(dialog, place);
    return FALSE;
}

/// A template without controls.
struct EmptyDialog {
    DWORD style = WS_POPUP | WS_CAPTION | WS_SYSMENU | WS_THICKFRAME | DS_CONTEXTHELP | DS_MODALFRAME | DS_ABSALIGN;
    DWORD exStyle = WS_EX_ACCEPTFILES;
    WORD controls = 0;
    short place[4]{};
    WORD menu = 0, windowClass = 0, title = 0;
};

}  // namespace

BOOL Pane_RegisterClass(HINSTANCE instance) {
    const WNDCLASS description{.style = CS_DBLCLKS,
                               .lpfnWndProc = PaneWndProc,
                               .hInstance = instance,
                               .hCursor = QvGetUICursor(IDC_ARROW),
                               .hbrBackground = reinterpret_cast<HBRUSH>(COLOR_BTNFACE + 1),
                               .lpszClassName = PaneClass};
    return QvRegisterClass(&description) != 0;
}

BOOL Pane_UnregisterClass(HINSTANCE instance) { return QvUnregisterClass(PaneClass, instance); }

Pane* Pane_Create(FrameState* frame, std::unique_ptr<Pane> record, LPCSTR title, bool isByKey) {
    const bool isUsual = record->id >= PANE_SLOTS || (!isByKey && GetAsyncKeyState(VK_CONTROL) < 0);
    PaneLayout layout = isUsual ? PaneLayout_Usual(record->id) : frame->layouts[record->id];
    record->floatingSize = layout.floating;
    record->dock = layout.dock;
    Pane* const pane = Open(*frame, std::move(record), layout.isDocked ? PANE_DOCKED : PANE_FLOATING, title);
    if (!pane) return nullptr;
    if (layout.isDocked) {
        Enter(*pane, layout.dock, DockBar_Insert);
    } else {
        Pane_RenewSystemMenu(*pane);
        FitStoredPlacement(layout.placement);
        ShowAt(*pane, layout.placement.rcNormalPosition);
    }
    Pane_BringToFront(*pane);
    return pane;
}

Pane* Pane_CreatePopup(FrameState* frame, std::unique_ptr<Pane> record, LPCSTR title, const RECT& place) {
    Pane* const pane = Open(*frame, std::move(record), PANE_FLOATING, title);
    if (!pane) return nullptr;
    Pane_RenewSystemMenu(*pane);
    ShowAt(*pane, place);
    Pane_BringToFront(*pane);
    return pane;
}

Pane* Pane_CreateChild(FrameState* frame, std::unique_ptr<Pane> record, LPCSTR title) {
    Pane* const pane = Open(*frame, std::move(record), PANE_CHILD, title);
    if (pane) ShowWindow(pane->window, SW_SHOWNA);
    return pane;
}

INT_PTR Pane_RunModal(FrameState* frame, HWND owner, std::unique_ptr<Pane> record, LPCSTR title, const RECT& place) {
    Pane* const pane = frame->panes.emplace_back(std::move(record)).get();
    pane->frame = frame;
    pane->mode = PANE_FLOATING;
    const HWND focus = GetFocus();
    ModalRun run{*pane, title, place};
    const EmptyDialog empty;
    const INT_PTR result = DialogBoxIndirectParam(program.instance, reinterpret_cast<const DLGTEMPLATE*>(&empty), owner,
                                                  ModalDialogProc, reinterpret_cast<LPARAM>(&run));
    if (run.hasDisabledFrame) EnableWindow(frame->window, TRUE);
    if (IsWindow(focus)) SetFocus(focus);
    Forget(*frame, pane);
    return result;
}

LRESULT Pane_Default(Pane& pane, UINT message, WPARAM wParam, LPARAM lParam) {
    return CallWindowProc(pane.defaultProcedure, pane.window, message, wParam, lParam);
}

LRESULT Pane_ContentProc(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_NCCREATE) {
        auto* const pane = static_cast<Pane*>(reinterpret_cast<const CREATESTRUCT*>(lParam)->lpCreateParams);
        pane->content = window;
        SetWindowLong(window, GWL_USERDATA, reinterpret_cast<LONG_PTR>(pane));
    }
    Pane* const pane = PaneOf(window);
    if (!pane) return DefWindowProc(window, message, wParam, lParam);
    const LRESULT result = pane->descriptor.contentMessage(*pane, window, message, wParam, lParam);
    if (message == WM_DESTROY) pane->content = nullptr;  // its controls end next: nobody may ask them any more
    return result;
}

bool Pane_Float(Pane& pane, const RECT& place) {
    const FocusIsKept focus(pane);
    const bool wasDocked = pane.mode == PANE_DOCKED;
    if (pane.IsInDockBar()) pane.dock = Dock_PlaceOf(pane.frame->dockBar->columns, pane.id);
    const HWND old = ReplaceWindow(pane, PANE_FLOATING);
    if (!old) return false;
    DestroyWindow(old);
    ShowAt(pane, place);
    if (wasDocked) Leave(*pane.frame, pane);
    return true;
}

bool Pane_Dock(Pane& pane, const DockPlace& place) {
    const FocusIsKept focus(pane);
    const HWND old = ReplaceWindow(pane, PANE_DOCKED);
    if (!old) return false;
    pane.docksWhenDragged = true;
    Enter(pane, place, DockBar_Drop);
    RedrawWindow(pane.frame->window, nullptr, nullptr, RDW_UPDATENOW | RDW_ALLCHILDREN);
    DestroyWindow(old);
    return true;
}

bool Pane_ChangeMode(Pane& pane, DWORD mode) {
    if (mode == pane.mode || !pane.CanDock()) return false;
    if (mode == PANE_DOCKED) return Pane_Dock(pane, pane.dock);
    RECT place;
    GetWindowRect(pane.window, &place);
    return Pane_Float(pane,
                      {place.left, place.top, place.left + pane.floatingSize.cx, place.top + pane.floatingSize.cy});
}

void Pane_SetDocking(Pane& pane, bool docks) {
    if (pane.mode != PANE_FLOATING || pane.docksWhenDragged == docks) return;
    WINDOWPLACEMENT placement{sizeof placement};
    GetWindowPlacement(pane.window, &placement);
    pane.docksWhenDragged = docks;
    if (!Pane_Float(pane, placement.rcNormalPosition)) pane.docksWhenDragged = !docks;
}

bool Pane_SetToolbarStyle(Pane& pane, bool isToolbar) {
    if (!pane.canBeToolbar || pane.isToolbar == isToolbar) return false;
    if (pane.mode != PANE_DOCKED) {
        pane.isToolbar = isToolbar;
        Pane_RenewSystemMenu(pane);
        return true;
    }
    if (pane.IsInDockBar()) pane.dock = Dock_PlaceOf(pane.frame->dockBar->columns, pane.id);
    const FocusIsKept focus(pane);
    pane.isToolbar = isToolbar;
    const HWND old = ReplaceWindow(pane, PANE_DOCKED);
    if (!old) {
        pane.isToolbar = !isToolbar;
        return false;
    }
    DestroyWindow(old);
    Leave(*pane.frame, pane);
    Enter(pane, pane.dock, DockBar_Insert);
    return true;
}

void Pane_TearOff(Pane& pane, bool tearsOff) {
    const auto tell = pane.descriptor.tearOff;
    if (tell) tell(&pane, tearsOff, true);
    if (tearsOff) {
        const FocusIsKept focus(pane);
        const PaneBorder border = std::exchange(pane.border, PaneBorder::Caption);
        RECT place;
        GetWindowRect(pane.window, &place);
        if (const HWND old = ReplaceWindow(pane, PANE_FLOATING)) {
            DestroyWindow(old);
            ShowAt(pane, place);
        } else {
            pane.border = border;
        }
    } else {
        DestroyWindow(pane.window);
    }
    if (tell) tell(tearsOff ? &pane : nullptr, tearsOff, false);
}

void Pane_SetClientSize(Pane& pane, SIZE size) {
    if (pane.mode != PANE_FLOATING) return;
    RECT window, client;
    GetWindowRect(pane.window, &window);
    GetClientRect(pane.window, &client);
    SetWindowPos(pane.window, nullptr, 0, 0, window.right - window.left - client.right + size.cx,
                 window.bottom - window.top - client.bottom + size.cy, SWP_NOMOVE | SWP_NOZORDER | SWP_NOACTIVATE);
}

PaneLayout Pane_LayoutOf(const Pane& pane) {
    PaneLayout layout{.isOpen = true,
                      .isDocked = pane.mode == PANE_DOCKED,
                      .dock = pane.IsInDockBar() ? Dock_PlaceOf(pane.frame->dockBar->columns, pane.id) : pane.dock,
                      .floating = pane.floatingSize};
    GetWindowPlacement(pane.window, &layout.placement);
    return layout;
}

void Pane_BringToFront(Pane& pane) {
    if (pane.IsInDockBar()) DockBar_Select(*pane.frame->dockBar, pane);
    if (IsIconic(pane.window)) ShowWindow(pane.window, SW_RESTORE);
    BringWindowToTop(pane.window);
    Frame_SetActivePane(pane.frame, &pane);
    if (pane.mode == PANE_DOCKED) pane.frame->lastFocus = pane.window;
    // Not while the user is elsewhere.
    if (program.flags & APP_FRAMEACTIVE || Frame_PaneFromWindow(pane.frame, GetActiveWindow())) SetFocus(pane.window);
}

void Pane_ShowWhenHidden(Pane* pane) {
    if (pane && !IsWindowVisible(pane->window)) Pane_BringToFront(*pane);
}

bool Pane_HasFocus(const Pane& pane) {
    const HWND focus = GetFocus();
    return focus && (focus == pane.window || IsChild(pane.window, focus));
}
