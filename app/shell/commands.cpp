#include <cstring>

#include "app/conversion/batch.h"
#include "app/conversion/engine.h"
#include "app/conversion/open_dialog.h"
#include "app/conversion/pool_pane.h"
#include "app/program_texts.h"
#include "app/shell/background.h"
#include "app/shell/command_ids.h"
#include "app/shell/frame.h"
#include "app/shell/preferences.h"
#include "kernel/runtime/errors.h"
#include "kernel/runtime/lang_windows.h"
#include "platform/window/dialog.h"

namespace {

constexpr UINT FileExit = 1044;
constexpr UINT ViewFiles = 1100;
constexpr UINT ViewStatusBar = 1108;
constexpr UINT FileAdd = 40184;
constexpr UINT OptionSplash = 40220;
constexpr UINT OptionBackground = 40221;
constexpr UINT OptionRemoveConverted = 40223;

enum class MenuKind { File, View, Convert, Options, Help, Web, Other };

/// By its first command.
MenuKind KindOf(HMENU popup) {
    constexpr std::pair<UINT, MenuKind> Firsts[] = {
        {COMMAND_NEWSCRIPT, MenuKind::File}, {1108, MenuKind::View}, {COMMAND_CONVERT, MenuKind::Convert},
        {40219, MenuKind::Options},          {1069, MenuKind::Help}, {1168, MenuKind::Web},
    };
    for (int position = 0; position < GetMenuItemCount(popup); ++position) {
        const UINT id = GetMenuItemID(popup, position);
        if (id == 0 || id >= 0xFFFFFFFE) continue;
        for (const auto& [first, kind] : Firsts)
            if (id == first) return kind;
        return MenuKind::Other;
    }
    return MenuKind::Other;
}

void Toggle(BOOL& preference) { preference = !preference; }

void Enable(HMENU menu, UINT command, bool enabled) {
    EnableMenuItem(menu, command, MF_BYCOMMAND | (enabled ? MF_ENABLED : MF_GRAYED));
}

void Check(HMENU menu, UINT command, bool checked) {
    CheckMenuItem(menu, command, MF_BYCOMMAND | (checked ? MF_CHECKED : MF_UNCHECKED));
}

/// The pane answers for its own commands, but only while it has the focus.
bool PaneAllows(const FrameState* frame, UINT question) {
    const HWND focus = GetFocus();
    const bool hasFocus = focus && (focus == frame->files || IsChild(frame->files, focus));
    return hasFocus && SendMessage(MediaPool_Window(), question, 0, 0) != 0;
}

HRESULT NewScript() {
    ScriptDocument* const script = Script_CreateUsual();
    if (!script) return E_OUTOFMEMORY;
    Script_Release(Script_MakeCurrent(script));
    return S_OK;
}

HRESULT AddMedia(FrameState* frame) {
    constexpr DWORD Room = 0x400000;  // some ten thousand names
    std::string paths(Room, '\0');
    QVFILE_DLG_PARAMS parameters{.title = ProgramText(TEXT_ADDMEDIA), .flags = QVFILEDLG_SEVERAL, .room = Room};
    if (Project_FileOpenDlg(frame->window, paths.data(), &parameters, nullptr) != 0) return S_FALSE;
    std::string folder(paths, 0, parameters.fileOffset);
    folder.resize(std::strlen(folder.c_str()));
    if (!folder.ends_with('\\')) folder += '\\';
    OpenList files;
    for (const char* name = paths.c_str() + parameters.fileOffset; *name; name += std::strlen(name) + 1)
        OpenList_AddPath(files, folder + name);
    return OpenList_OpenAll(files);
}

HRESULT Run(FrameState* frame, UINT command, HWND control, UINT code) {
    switch (command) {
        case IDCANCEL:
            BgOp_CancelAll();
            BgOp_WaitAll();
            return S_FALSE;
        case FileExit:
            PostMessage(frame->window, WM_CLOSE, 0, 0);
            return S_FALSE;
        case COMMAND_NEWSCRIPT:
            return NewScript();
        case COMMAND_CONVERT:
            return Batch_IsRunning() ? S_FALSE : Batch_Start(program.script);
        case COMMAND_STOPAFTERFILE:
            Batch_StopAfterFile();
            return S_FALSE;
        case COMMAND_STOP:
            Batch_Stop();
            return S_FALSE;
        case ViewFiles:
            SetFocus(MediaPool_Window());
            return S_FALSE;
        case ViewStatusBar:
            Toggle(preferences.showsStatusBar);
            Frame_ApplyStatusBar(frame);
            return S_FALSE;
        case FileAdd:
            return AddMedia(frame);
        case COMMAND_REMOVE:
        case COMMAND_REMOVECONVERTED:
        case COMMAND_RESET:
        case COMMAND_RESETALL:
            SendMessage(MediaPool_Window(), WM_COMMAND, MAKEWPARAM(command, code), reinterpret_cast<LPARAM>(control));
            return S_FALSE;
        case OptionSplash:
            Toggle(preferences.hidesSplash);
            return S_FALSE;
        case OptionBackground:
            Toggle(preferences.followsActivation);
            return S_FALSE;
        case OptionRemoveConverted:
            Toggle(preferences.removesConverted);
            return S_FALSE;
        default:
            return S_FALSE;
    }
}

}  // namespace

void Frame_OnCommand(FrameState* frame, UINT command, HWND control, UINT code) {
    HRESULT hr = Run(frame, command, control, code);
    const bool isPending = TakePendingError(&hr);
    if (FAILED(hr) && hr != QV_E_CANCELLED)
        QvErrorHandler_MsgBox(nullptr, MB_ICONEXCLAMATION, QVOPERATION(0), hr, nullptr, isPending);
}

void Frame_OnInitMenuPopup(FrameState* frame, HMENU popup) {
    switch (KindOf(popup)) {
        case MenuKind::File:
            Enable(popup, COMMAND_REMOVE, PaneAllows(frame, PANE_CANREMOVE));
            Enable(popup, COMMAND_REMOVECONVERTED, PaneAllows(frame, PANE_CANREMOVE));
            break;
        case MenuKind::View:
            Check(popup, ViewStatusBar, frame->bands.statusHeight != 0);
            break;
        case MenuKind::Convert:
            Enable(popup, COMMAND_RESET, PaneAllows(frame, PANE_CANRESET));
            Enable(popup, COMMAND_RESETALL, PaneAllows(frame, PANE_CANRESETALL));
            break;
        case MenuKind::Options:
            Check(popup, OptionSplash, !preferences.hidesSplash);
            Check(popup, OptionBackground, preferences.followsActivation);
            Check(popup, OptionRemoveConverted, preferences.removesConverted);
            break;
        default:
            break;
    }
}

HMENU Menu_LoadPopup(UINT menu, int position) {
    const HMENU whole = QvLoadMenu(program.language, MAKEINTRESOURCE(menu));
    if (!whole) return nullptr;
    const HMENU popup = GetSubMenu(whole, position);
    RemoveMenu(whole, static_cast<UINT>(position), MF_BYPOSITION);
    DestroyMenu(whole);
    return popup;
}

UINT Menu_TrackPopup(HWND owner, HMENU popup, const POINT* point, UINT flags) {
    if (!popup) return 0;
    const DWORD last = GetMessagePos();
    const POINT place = point ? *point : PointFromLParam(last);
    const int chosen = TrackPopupMenu(popup, flags | TPM_RETURNCMD | TPM_NONOTIFY, place.x, place.y, 0, owner, nullptr);
    DestroyMenu(popup);
    return static_cast<UINT>(chosen);
}
