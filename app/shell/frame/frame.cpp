#include "app/shell/frame/frame.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "app/conversion/batch.h"
#include "app/conversion/job/engine.h"
#include "app/conversion/list/notify.h"
#include "app/conversion/list/open_list.h"
#include "app/conversion/script/installed_effects.h"
#include "app/desktop_opening.h"
#include "app/preferences.h"
#include "app/program_texts.h"
#include "app/shell/command_line.h"
#include "app/shell/commands/keyboard_map.h"
#include "app/shell/commands/menus.h"
#include "app/shell/files/pool_pane.h"
#include "app/shell/frame/background_view.h"
#include "app/shell/frame/drop_target.h"
#include "app/shell/frame/status_bar.h"
#include "app/shell/main_loop.h"
#include "app/shell/panes/dock_bar.h"
#include "app/shell/script/commands.h"
#include "app/shell/script/script_pane.h"
#include "app/shell/splash.h"
#include "app/shell/toolbars/rebar.h"
#include "app/shell/toolbars/toolbars.h"
#include "kernel/controls/plexiglas.h"
#include "kernel/kernel.h"
#include "kernel/runtime/lang_windows.h"
#include "kernel/runtime/path.h"
#include "kernel/ui/error_box.h"
#include "kernel/ui/help_files.h"
#include "kernel/ui/msgbox.h"
#include "kernel/ui/ui_cursors.h"
#include "kernel/ui/wheel.h"
#include "kernel/ui/window_tools.h"
#include "platform/base/file.h"
#include "platform/base/registry.h"
#include "platform/base/thread.h"
#include "platform/controls/rebar.h"
#include "platform/controls/tooltip.h"
#include "platform/window/dialog.h"

namespace {

constexpr char FrameClass[] = "Tarvex.Class.Frame";
constexpr UINT FrameIcon = 73;
constexpr UINT CornerIcon = 80;
constexpr UINT FrameMenu = 82;
constexpr int StatusBarId = 100;
constexpr int PlacementId = 100;
constexpr DWORD StartOperation = 26;
constexpr int SmallestLeftBand = 100;

/// The columns from the left, as they stood last. A new tab comes before the others, so the last one of a column is
/// opened first.
void OpenDockedPanes(FrameState* frame) {
    const PaneLayouts layouts = frame->layouts;
    std::vector<UINT> slots;
    for (UINT slot = 0; slot < PANE_SLOTS; ++slot)
        if (layouts[slot].isOpen && layouts[slot].isDocked) slots.push_back(slot);
    std::ranges::stable_sort(slots, {},
                             [&](UINT slot) { return std::pair(layouts[slot].dock.column, -layouts[slot].dock.tab); });
    for (const UINT slot : slots) Frame_OnCommand(frame, COMMAND_FIRSTPANE + slot, nullptr, 0);
    std::ranges::stable_sort(slots, std::greater(),
                             [&](UINT slot) { return std::pair(layouts[slot].dock.column, layouts[slot].dock.tab); });
    for (const UINT slot : slots)
        if (Pane* const pane = Frame_FindPaneById(frame, slot); pane && layouts[slot].dock.isFront)
            Pane_BringToFront(*pane);
}

bool OnCreate(FrameState* frame, HWND window) {
    frame->window = program.frame = window;
    SetWindowLong(window, GWL_USERDATA, reinterpret_cast<LONG_PTR>(frame));
    if (!program.IsWithoutWindow()) {
        SetMenu(window, QvLoadMenu(program.language, MAKEINTRESOURCE(FrameMenu)));
        Keys_BuildAccelerators(KEYS_DEFAULTS | KEYS_STORED | KEYS_BUILD);
    }
    frame->statusBar = StatusBar_Create(window, StatusBarId);
    frame->bands.statusHeight = preferences.showsStatusBar ? StatusBar_DefaultHeight() : 0;
    frame->cornerIcon = QvLoadIcon(program.language, MAKEINTRESOURCE(CornerIcon));
    if (program.IsWithoutWindow()) return true;
    frame->tips = CreateWindowEx(0, TOOLTIPS_CLASS, nullptr, WS_POPUP | TTS_ALWAYSTIP, 0, 0, 0, 0, window, nullptr,
                                 program.instance, nullptr);
    Tooltip_AddTool(frame, frame->statusBar, 0, false);
    Rebar_Create(frame);
    frame->dockBar = DockBar_Create(frame);
    if (!frame->dockBar) return false;
    frame->layouts = PaneLayouts_Load();
    OpenDockedPanes(frame);
    return true;
}

/// They seem to be stored as always, and are gone some day.
void WarnOfPassingSettings() {
    if (RegIsKept()) return;
    QvMsgBox(program.frame, MB_ICONEXCLAMATION,
             "The folder for your settings can't be written, or file locks don't work there.\n\n"
             "For now they are kept in '%s'.",
             ConfigFolder().c_str());
}

void OnStartupDone(FrameState* frame) {
    program.flags |= APP_STARTED;
    if (program.IsWithoutWindow()) {
        UpdateWindow(frame->window);
        App_RunCommandString(GetCommandLine(), true);
        BgOp_WaitAll();
        PostMessage(frame->window, WM_CLOSE, 0, 0);
        return;
    }
    Frame_RegisterDropTarget(frame);
    WarnOfPassingSettings();
    Frame_RunStartupCommandLine();
    NoteChange(CHANGE_COMMANDS);
    StatusBar_UpdateDiskFree();
}

void SetHelpFiles(HINSTANCE instance) {
    for (const int kind : {QVHELP_WINHELP, QVHELP_HTMLHELP}) {
        char path[MAX_PATH_UTF8]{};
        QvHelp_CreateHelpFilePathEX(kind, instance, path, sizeof path);
        QvHelp_SetHelpFilePath(kind, path);
    }
}

/// The conversion gives way to what the user does elsewhere.
void OnActivateApplication(FrameState* frame, bool isActive) {
    if (!(program.flags & APP_STARTED)) return;
    program.flags = isActive ? program.flags | APP_ACTIVE : program.flags & ~APP_ACTIVE;
    SendMessage(frame->tips, TTM_ACTIVATE, isActive, 0);
    PostMessage(frame->window, FRM_ACTIVATED, isActive, 0);
    if (preferences.followsActivation && program.engine)
        Engine_SetPriority(program.engine, isActive ? preferences.normalPriority : preferences.lowPriority);
}

/// Comes when the field that was left has stored its text.
void OnActivated() {
    if (program.flags & APP_ACTIVE) return StatusBar_UpdateDiskFree();
    // The next film may be opened from the file manager, in a window of its own. A window where nothing was chosen
    // leaves the choices of others alone.
    const ScriptDocument* const script = program.script;
    if (script && (script->isModified || !script->isUntitled)) Script_StoreDefaults(*script);
}

/// While a box or a dialog is open, the frame is disabled.
void OnEnable(FrameState* frame, bool isEnabled) {
    if (!isEnabled) {
        Splash_Close();            // it would lie over the box
        Frame_FollowFocus(frame);  // what was typed may just have been stored, and its field hidden
    }
    Frame_EnablePanes(frame, isEnabled);
    if (isEnabled) PostMessage(frame->window, FRM_SCRIPTFOUND, 0, 0);  // one may have waited
}

/// Of the desktop.
void OnColoursChanged(FrameState& frame) {
    Skin_Colorize(frame.skin);
    if (frame.toolbar) Toolbar_TakePictures(frame.toolbar);
    for (const auto& pane : frame.panes) SendMessage(pane->window, WM_SYSCOLORCHANGE, 0, 0);
}

void OnSetFocus(FrameState* frame) {
    if (frame->overlay)
        SetFocus(frame->overlay);
    else if (IsChild(frame->window, frame->lastFocus) && IsWindowVisible(frame->lastFocus))
        SetFocus(frame->lastFocus);
    else if (const Pane* const pane = Frame_UppermostPane(frame))
        SetFocus(pane->window);
}

/// A window that has a menu of its own shows it where nothing else takes the click.
void OnContextMenu(const FrameState& frame, HWND window, LPARAM point) {
    if (window != frame.window && !frame.overlay && GetSystemMenu(window, FALSE))
        DefWindowProc(window, WM_SYSCOMMAND, SC_MOUSEMENU, point);
}

void OnClose(FrameState* frame) {
    if (BgOp_ConfirmQuit() && Frame_PromptSaveScript())
        Frame_Close(frame);
    else
        program.restarts = false;  // the user stays, and the next end is one
}

/// The script that a running conversion follows stays. A dialog may be at work on the effects of the current one.
void OnScriptFound(const FrameState& frame) {
    if (!IsWindowEnabled(frame.window)) return;  // until it is again
    const std::string path = OpenList_TakeScript();
    if (path.empty()) return;
    if (Batch_IsRunning())
        QvBeep(0);
    else
        Script_AskAndOpen(path);
}

void OnDestroy(FrameState* frame) {
    frame->isClosing = true;
    Frame_RevokeDropTarget(frame);
    while (!frame->panes.empty()) DestroyWindow(frame->panes.back()->window);
    StatusBar_Destroy(frame->statusBar);
    QvHelp_ContextPopupHelp(QVHELP_WINHELP, nullptr, 0, 0, nullptr, nullptr);
    SetWindowLong(frame->window, GWL_USERDATA, 0);
    frame->window = program.frame = nullptr;
    PostQuitMessage(BgOp_ExitCode());
}

void OnNotOpened(DesktopOpening* opening) {
    const std::unique_ptr<DesktopOpening> own(opening);
    QvMsgBox(nullptr, MB_ICONEXCLAMATION, "%s", own->failure.c_str());
}

LRESULT OnFrameMessage(FrameState* frame, UINT message, WPARAM wParam, LPARAM lParam) {
    auto* const operation = reinterpret_cast<BgOp*>(lParam);
    switch (message) {
        case FRM_STARTUPDONE:
            OnStartupDone(frame);
            return 0;
        case FRM_ACTIVATED:
            OnActivated();
            return 0;
        case FRM_SCRIPTFOUND:
            OnScriptFound(*frame);
            return 0;
        case FRM_NOTOPENED:
            OnNotOpened(reinterpret_cast<DesktopOpening*>(lParam));
            return 0;
        case FRM_BGOPDONE:
            BgOp_OnDone(operation);
            return 0;
        case FRM_BGOPSTEP:
            BgOp_OnStep(operation);
            return 0;
        case FRM_BGOPCOUNTED:
            BgOp_OnCounted(operation);
            return 0;
        case FRM_BGQUEUEIDLE:
            BgOp_RefreshProgress();
            return 0;
        case FRM_BGOPWARNING:
            BgOp_TellWarnings();
            return 0;
        case ENGINE_MESSAGE:
            // A batch ends only when no file waits: those that have just come must be in the list.
            if (LOWORD(wParam) == ENGINE_BATCHDONE) Frame_FlushChanges(true);
            return MediaPool_OnEngineNotify(wParam, lParam);
        default:
            return DefWindowProc(frame->window, message, wParam, lParam);
    }
}

LRESULT FrameWndProc(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    auto* const frame = reinterpret_cast<FrameState*>(GetWindowLong(window, GWL_USERDATA));
    if (message == WM_CREATE) {
        const auto* creation = reinterpret_cast<const CREATESTRUCT*>(lParam);
        return OnCreate(static_cast<FrameState*>(creation->lpCreateParams), window) ? 0 : -1;
    }
    if (!frame) return DefWindowProc(window, message, wParam, lParam);
    switch (message) {
        case WM_NCHITTEST:
            return Frame_OnHitTest(frame, wParam, lParam);
        case WM_SETCURSOR:
            if (Frame_OnSetCursor(frame, reinterpret_cast<HWND>(wParam), LOWORD(lParam))) return TRUE;
            break;
        case WM_PAINT:
            Frame_OnPaint(frame);
            return 0;
        case WM_MOUSEMOVE:
        case WM_LBUTTONDOWN:
        case WM_LBUTTONUP:
        case WM_LBUTTONDBLCLK:
            Frame_OnMouse(frame, message, PointFromLParam(lParam));
            return 0;
        case WM_MOUSEWHEEL:  // what has the keyboard, such as a button, doesn't scroll
            return QvWheel_PassToHover(GetFocus(), wParam, lParam) ? QVWHEEL_HANDLED : 0;
        case WM_SIZE:
            Frame_Layout(frame, static_cast<int>(wParam));
            Frame_Invalidate(frame);
            return 0;
        case WM_ACTIVATE:
            program.flags = LOWORD(wParam) ? program.flags | APP_FRAMEACTIVE : program.flags & ~APP_FRAMEACTIVE;
            break;
        case WM_ACTIVATEAPP:
            OnActivateApplication(frame, wParam != 0);
            return 0;
        case WM_SETFOCUS:
            OnSetFocus(frame);
            return 0;
        case WM_ENABLE:
            OnEnable(frame, wParam != 0);
            return 0;
        case WM_CLOSE:
            OnClose(frame);
            return 0;
        case WM_QUERYENDSESSION:
            if (program.IsWithoutWindow()) return TRUE;
            Frame_SaveLayout(frame);  // the desktop doesn't wait for long
            // Whoever logs out is still there to answer for the script. The films may take all night.
            return Frame_PromptSaveScript() && BgOp_FinishForLogOut();
        case WM_ENDSESSION:
            if (wParam) App_EndAtOnce();
            return 0;
        case WM_DESTROY:
            OnDestroy(frame);
            return 0;
        case WM_SYSCOLORCHANGE:
        case WM_SETTINGCHANGE:
            QvKernel_UserPrefChanges(window, message, wParam, lParam);
            OnColoursChanged(*frame);
            return 0;
        case WM_CONTEXTMENU:
            OnContextMenu(*frame, reinterpret_cast<HWND>(wParam), lParam);
            return 0;
        case WM_SYSCHAR:
            if (wParam == VK_BACK) return 0;  // Alt+Backspace opens no menu
            break;
        case WM_COMMAND:
            Frame_OnCommand(frame, LOWORD(wParam), reinterpret_cast<HWND>(lParam), HIWORD(wParam));
            return 0;
        case WM_TIMER:
            if (wParam == BGOP_TIMER) BgOp_RefreshProgress();
            if (wParam == BGOP_WARNINGTIMER) BgOp_TellWarnings();
            return 0;
        case WM_INITMENUPOPUP:
            if (HIWORD(lParam)) return 0;
            ScriptMru_OnMenuOpens(frame->recentScripts);
            Frame_OnInitMenuPopup(reinterpret_cast<HMENU>(wParam));
            return 0;
        case WM_MENUSELECT:
            if (!frame->overlay) Frame_OnMenuSelect(wParam, lParam);
            return 0;
        case WM_ENTERIDLE:
            App_OnEnterIdle(static_cast<int>(wParam), reinterpret_cast<HWND>(lParam));
            return 0;
        case WM_NOTIFY:
            if (wParam == REBAR_ID && reinterpret_cast<const NMHDR*>(lParam)->code == RBN_HEIGHTCHANGE)
                Frame_Layout(frame, FRAME_LAYOUTREBAR);
            return 0;
        case WM_DROPFILES:
            Frame_OnDropFiles(frame, window, reinterpret_cast<HANDLE>(wParam));
            return 0;
        default:
            break;
    }
    return OnFrameMessage(frame, message, wParam, lParam);
}

/// With a pane that shows everything below it, and lets nothing through.
HWND CoverWindow(HWND window, int width, int height) {
    const HWND cover = CreateWindowEx(WS_EX_TRANSPARENT, QVPLEXIGLAS_CLASS, nullptr, WS_CHILD | WS_VISIBLE, 0, 0, width,
                                      height, window, nullptr, program.instance, nullptr);
    BringWindowToTop(cover);
    return cover;
}

void ShowBatch() {
    const BatchProgress& progress = Batch_Progress();
    StatusBar_ShowProgress(Batch_IsRunning(), progress.text.c_str());
    if (Batch_IsRunning()) StatusBar_SetProgress(progress.percentage, progress.item, progress.count);
}

}  // namespace

HWND Frame_Create(HINSTANCE instance) {
    const WNDCLASS description{.style = CS_DBLCLKS,
                               .lpfnWndProc = FrameWndProc,
                               .hInstance = instance,
                               .hIcon = QvLoadIcon(program.language, MAKEINTRESOURCE(FrameIcon)),
                               .hCursor = QvGetUICursor(IDC_ARROW),
                               .hbrBackground = reinterpret_cast<HBRUSH>(COLOR_BTNFACE + 1),
                               .lpszClassName = FrameClass};
    HRESULT hr = QvRegisterClass(&description) && Pane_RegisterClass(instance) && MediaPool_RegisterClasses(instance) &&
                         ScriptPane_RegisterClass(instance)
                     ? S_OK
                     : E_OUTOFMEMORY;
    if (SUCCEEDED(hr)) {
        program.frameState = new FrameState;
        Skin_Load(program.frameState->skin, preferences.skin);
        program.frameState->bands.left = std::max<int>(preferences.leftDockWidth, SmallestLeftBand);
        program.frameState->bands.bottom = preferences.bottomDockHeight;
        CreateWindowEx(WS_EX_ACCEPTFILES, FrameClass, PROGRAM_NAME, WS_OVERLAPPEDWINDOW | WS_CLIPCHILDREN,
                       CW_USEDEFAULT, CW_USEDEFAULT, CW_USEDEFAULT, CW_USEDEFAULT, nullptr, nullptr, instance,
                       program.frameState);
        if (!program.frame) hr = MakeHresult(0x8004E00F);
    }
    if (FAILED(hr)) {
        Splash_Close();
        QvErrorHandler_MsgBox(nullptr, MB_ICONEXCLAMATION, QVOPERATION(StartOperation), hr, nullptr, FALSE);
        return nullptr;
    }
    QvMsgBoxSetAppData(instance, program.frame, PROGRAM_NAME);
    SetHelpFiles(instance);
    if (!program.IsWithoutWindow()) ScriptMru_Load(program.frameState->recentScripts);
    return program.frame;
}

/// The batch and the engine's worker still talk to the window: they end first.
void Frame_Close(FrameState* frame) {
    if (std::exchange(frame->isClosing, true)) return;
    if (!Batch_End()) App_EndAtOnce();
    PlugInList_EndSearch();
    Engine_Release(std::exchange(program.engine, nullptr));
    Frame_SaveLayout(frame);  // floating panes end before the frame hears of its own end
    DestroyWindow(frame->window);
}

void Frame_OpenFloatingPanes(FrameState* frame) {
    Pane* const active = frame->activePane;
    const PaneLayouts layouts = frame->layouts;
    for (UINT slot = 0; slot < PANE_SLOTS; ++slot)
        if (layouts[slot].isOpen && !layouts[slot].isDocked)
            Frame_OnCommand(frame, COMMAND_FIRSTPANE + slot, nullptr, 0);
    if (active) Pane_BringToFront(*active);
}

void Frame_SaveLayout(FrameState* frame) {
    if (program.IsWithoutWindow() || !frame->window) return;
    QvWindowPlacement(frame->window, program.settings, PlacementId, QVPLACEMENT_SAVE);
    for (const auto& pane : frame->panes) {
        if (pane->CanDock()) frame->layouts[pane->id] = Pane_LayoutOf(*pane);
        pane->SaveSettings();
    }
    PaneLayouts_Save(frame->layouts);
    ScriptMru_Save(frame->recentScripts);
}

void Frame_Destroy(HINSTANCE instance) {
    ScriptPane_UnregisterClass(instance);
    MediaPool_UnregisterClasses(instance);
    Pane_UnregisterClass(instance);
    delete std::exchange(program.frameState, nullptr);
    PlugInList_Free();
    QvUnregisterClass(FrameClass, instance);
}

void Frame_NotifyChange(FrameState* frame, DWORD wordA, DWORD wordB, bool forced) {
    if (wordA & CHANGE_WORK) BgOp_ShowWork();
    frame->heldWordA |= wordA & ~CHANGE_WORK;
    frame->heldWordB |= wordB;
    if (frame->overlay && !forced) return;
    wordA = std::exchange(frame->heldWordA, 0);
    wordB = std::exchange(frame->heldWordB, 0);
    if (!wordA && !wordB) return;
    // The items follow the files also while no pane shows them.
    if (wordA & CHANGE_FILES && MediaPool_RebuildItems()) wordA |= CHANGE_ITEMS;
    Frame_TellPanes(frame, wordA, wordB);
    if (wordA & (CHANGE_COMMANDS | CHANGE_BATCH | CHANGE_ITEMS | CHANGE_TITLE) && frame->toolbar)
        Toolbar_UpdateMain(frame);
    if (wordA & CHANGE_BATCH) ShowBatch();
    // Results beside their sources go to the disks of these.
    const bool followsFiles = program.script && program.script->output.usesSourceFolder;
    if (wordA & CHANGE_DISK || (followsFiles && wordA & CHANGE_ITEMS)) StatusBar_UpdateDiskFree();
    if (wordA & CHANGE_TITLE) Frame_UpdateTitle();
    if (wordA & CHANGE_SCRIPTFOUND) PostMessage(frame->window, FRM_SCRIPTFOUND, 0, 0);
}

void Frame_UpdateTitle() {
    const ScriptDocument* const script = program.script;
    if (!script || !program.frame) return;
    const std::string name = script->path.empty() ? "Untitled" : ReadablePath(QvGetFileNamePtrA(script->path.c_str()));
    SetWindowText(program.frame,
                  FormatProgramText("%s - %s %s", PROGRAM_NAME, name.c_str(), script->isModified ? "*" : " ").c_str());
}

bool Frame_IsBusy() { return program.frameState && program.frameState->overlay; }

void Frame_ShowBusyOverlay(FrameState* frame) {
    if (!frame || frame->overlay) return;
    UpdateWindow(frame->window);
    SendMessage(frame->window, WM_SETREDRAW, FALSE, 0);
    frame->overlay = CoverWindow(frame->window, frame->bands.width, frame->bands.available);
    for (const auto& pane : frame->panes) {
        if (pane->mode != PANE_FLOATING) continue;
        RECT client;
        GetClientRect(pane->window, &client);
        pane->overlay = CoverWindow(pane->window, client.right, client.bottom);
    }
    SetFocus(frame->overlay);
    SendMessage(frame->window, WM_SETREDRAW, TRUE, 0);
}

void Frame_HideBusyOverlay(FrameState* frame) {
    if (!frame || !frame->overlay) return;
    DestroyWindow(std::exchange(frame->overlay, nullptr));
    for (const auto& pane : frame->panes)
        if (pane->overlay) DestroyWindow(std::exchange(pane->overlay, nullptr));
    Splash_Close();
    if (program.flags & APP_FRAMEACTIVE) SetFocus(frame->window);
    Frame_NotifyChange(frame, 0, 0, false);
}
