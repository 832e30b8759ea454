#include "app/shell/start.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <utility>

#include "app/background.h"
#include "app/conversion/errors.h"
#include "app/conversion/job/engine.h"
#include "app/conversion/job/working_folder.h"
#include "app/conversion/list/queue.h"
#include "app/conversion/script/installed_effects.h"
#include "app/conversion/script/script_document.h"
#include "app/preferences.h"
#include "app/program_texts.h"
#include "app/shell/command_line.h"
#include "app/shell/commands/keyboard_map.h"
#include "app/shell/files/preview.h"
#include "app/shell/frame/frame.h"
#include "app/shell/frame/status_bar.h"
#include "app/shell/plugin_setup.h"
#include "app/shell/script/script_pane.h"
#include "app/shell/splash.h"
#include "app/shell/stored_placement.h"
#include "kernel/fileio/file_io_manager.h"
#include "kernel/kernel.h"
#include "kernel/runtime/path.h"
#include "kernel/runtime/printf.h"
#include "kernel/runtime/results.h"
#include "kernel/ui/error_box.h"
#include "kernel/ui/msgbox.h"
#include "kernel/ui/ui_resources.h"
#include "kernel/ui/window_tools.h"
#include "platform/base/file.h"
#include "platform/base/locale.h"
#include "platform/base/module.h"
#include "platform/base/registry.h"
#include "platform/base/slow_work.h"
#include "platform/base/text.h"
#include "platform/base/thread.h"
#include "platform/shell/notification.h"
#include "platform/shell/open_document.h"
#include "platform/window/dialog.h"

namespace {

constexpr int PlacementId = 100;
constexpr DWORD HostLevel = 0x2000200;
constexpr DWORD StartOperation = 26;

/// Without its settings the program knows no format, and would blame the films for it.
HRESULT MissingSettings(LONG error) {
    const HRESULT hr = error == ERROR_DISK_FULL ? QV_E_DISKFULL : QV_E_WRITE;
    QvErrorHandler_DetailsAddString(hr, "%s", ConfigFolder().c_str());
    return hr;
}

HRESULT TrySettings() {
    HKEY root = nullptr;
    const LONG error = RegOpenKey(HKEY_CURRENT_USER, nullptr, &root);
    RegCloseKey(root);
    return error == ERROR_SUCCESS ? S_OK : MissingSettings(error);
}

HRESULT OpenServices(HINSTANCE instance) {
    HRESULT hr = QvOleInit(TRUE) ? TrySettings() : E_UNEXPECTED;
    if (SUCCEEDED(hr)) hr = QvMetric_Open(&program.settings, PROGRAM_SHORTNAME, PROGRAM_VERSION, nullptr);
    if (SUCCEEDED(hr)) hr = QvLang_Open(&program.language, instance, 2, 0);
    if (SUCCEEDED(hr)) hr = QvMetric_Open(&program.plugInSettings, "Tarvex\\PlugInManager", 0x1000000, nullptr);
    if (SUCCEEDED(hr))
        hr = QvLang_AddStringTable(program.language, ProgramTexts(), PROGRAMTEXT_COUNT, FIRST_PROGRAMTEXT);
    SetInterfaceLanguage(QvLang_GetLangID(program.language));
    Convert_AddErrorTexts();
    return hr;
}

HRESULT StartWorkers() {
    if (!RegisterDeliveredPlugIns()) return MissingSettings(ERROR_DISK_FULL);
    ShareInformation();
    const HRESULT hr = TarvexKrn_InitFileManager(&program.fileIO, PROGRAM_NAME, FALSE, 0, HostLevel);
    if (FAILED(hr)) return hr;
    return BgOp_Init() ? S_OK : E_OUTOFMEMORY;
}

/// Only the caption and the status bar, which tells how far the work is.
void PlaceCompactFrame(WINDOWPLACEMENT& placement) {
    RECT& place = placement.rcNormalPosition;
    placement.showCmd = SW_HIDE;
    place.right = place.left + 60 * QvGetUIFontSize(QVFONT_UI)->cx;
    place.bottom =
        place.top + GetSystemMetrics(SM_CYCAPTION) + 2 * GetSystemMetrics(SM_CYFRAME) + StatusBar_DefaultHeight();
    QvForceRectOntoDesktop(&place, 80, 80);
}

/// What threads use ends with the process's statics. One that takes long goes with the process instead: the next start
/// takes up again what was left of old working folders.
void EndThreads(int exitCode) {
    constexpr DWORD longestEnd = 2000;
    if (IsSlowWorkRunning(longestEnd)) ExitProcess(static_cast<UINT>(exitCode));
}

void StartAnew() { ShellExecute(nullptr, nullptr, ModulePath(nullptr).c_str(), nullptr, nullptr, SW_SHOW); }

void TellMissingDesktop() {
    if (!std::getenv("WAYLAND_DISPLAY")) {
        std::fputs("Quorvane Tarvex needs a desktop: there is no display. On a server, connect with 'ssh -X'.\n",
                   stderr);
        return;
    }
    constexpr char Remedy[] =
        "Quorvane Tarvex needs XWayland, which doesn't answer. Install it, or switch it on in the desktop's settings.";
    std::fprintf(stderr, "%s\n", Remedy);
    ShowNotification(PROGRAM_SHORTNAME, Remedy);  // whoever has chosen the program in a menu sees no terminal
}

/// The marks around the details are for logs. A terminal shows them as a paragraph.
void PrintBox(LPCSTR text) {
    std::string lines = text;
    for (const auto& [mark, shown] : {std::pair<std::string_view, LPCSTR>("/r/n-----DETAILS START-----/r/n", "\n\n"),
                                      {"/r/n-----DETAILS END-----", ""}})
        if (const std::size_t place = lines.rfind(mark); place != std::string::npos)
            lines.replace(place, mark.size(), shown);
    std::fprintf(stderr, "%s\n", lines.c_str());
}

/// Nobody would ever close a box that nobody sees. To be called again whenever the boxes get another owner.
void AnswerBoxesWithoutDesktop() {
    if (HasDesktop()) return;
    QvMsgBoxSetNoUIHook(PrintBox);
}

/// As it stood last. False without a window: then the user knows why.
bool OpenFrame(HINSTANCE instance, WINDOWPLACEMENT placement, int showCommand) {
    FitStoredPlacement(placement);
    if (!Frame_Create(instance)) return false;
    Frame_UpdateTitle();
    AnswerBoxesWithoutDesktop();
    if (program.IsWithoutWindow())
        PlaceCompactFrame(placement);
    else if (program.splash)
        showCommand = static_cast<int>(std::exchange(placement.showCmd, SW_HIDE));
    SetWindowPlacement(program.frame, &placement);
    if (!IsWindowVisible(program.frame)) ShowWindow(program.frame, showCommand);
    if (!program.IsWithoutWindow()) Frame_OpenFloatingPanes(program.frameState);
    UpdateWindow(program.frame);  // the files and scripts of the command line take their time
    return true;
}

}  // namespace

HWND App_Init(HINSTANCE instance, int showCommand) {
    program = {};
    program.instance = instance;
    program.mainThread = GetCurrentThreadId();
    if (QvKernel_CheckVersion(nullptr, PROGRAM_NAME, PROGRAM_VERSION, 2, 0) != S_OK) return nullptr;
    QvMsgBoxSetAppData(instance, nullptr, PROGRAM_NAME);
    const std::string mistake = App_ReadDisplaySwitches();
    if (!program.IsWithoutWindow() && !HasDesktop()) {
        if (mistake.empty())
            TellMissingDesktop();
        else  // it may have cost a /NOWINDOW
            std::fprintf(stderr, "Quorvane Tarvex can't follow '%s' on its command line.\n", mistake.c_str());
        return nullptr;
    }
    App_LeaveFolderOfFiles();
    AnswerBoxesWithoutDesktop();
    QvPrintF_AddToken("AppName", PROGRAM_SHORTNAME);
    QvPrintF_AddToken("AppName.Full", PROGRAM_NAME);
    QvPrintF_AddToken("AppName.Title", PROGRAM_NAME);
    if (Prefs_IsResetWanted()) QvMetric_DeleteAll(PROGRAM_SHORTNAME, PROGRAM_VERSION);

    HRESULT hr = OpenServices(instance);
    WINDOWPLACEMENT placement{sizeof placement};
    if (SUCCEEDED(hr)) {
        Prefs_Load(&preferences);
        if (!(program.flags & APP_SPLASHCHOSEN) && !preferences.hidesSplash) program.flags |= APP_SHOWSPLASH;
        const bool isPlaced =
            QvLoadWindowPlacement(program.settings, PlacementId, QVPLACEMENT_LOADORDEFAULT, &placement);
        Splash_Show(isPlaced ? &placement : nullptr);
        hr = StartWorkers();
    }
    if (SUCCEEDED(hr)) {
        Script_MakeCurrent(Script_CreateUsual());
        if (!OpenFrame(instance, placement, showCommand)) return nullptr;
        KeepDeliveredPlugIns();
        PostMessage(program.frame, FRM_STARTUPDONE, reinterpret_cast<WPARAM>(program.splash), 0);
        Engine_Create(&program.engine, program.fileIO, THREAD_PRIORITY_NORMAL, program.frame, ENGINE_MESSAGE);
        Preview_Open();
        StartSlowWork(RecoverWorkingFolders);
    }
    if (FAILED(hr)) {
        Splash_Close();
        QvErrorHandler_MsgBox(nullptr, MB_ICONEXCLAMATION, QVOPERATION(StartOperation), hr, nullptr, FALSE);
    }
    return program.frame;
}

int App_Shutdown(int exitCode) {
    const bool hadFrame = program.frameState != nullptr;
    Preview_Close();
    if (hadFrame) Frame_Destroy(program.instance);
    if (!BgOp_Shutdown()) App_EndAtOnce();
    if (program.script) {
        Script_KeepDefaults(*program.script);
        Script_Release(std::exchange(program.script, nullptr));
    }
    if (hadFrame && !program.IsWithoutWindow()) {
        const bool isSaved = Prefs_Save(&preferences);
        Keys_Save();
        if (!isSaved)
            QvMsgBox(nullptr, MB_ICONEXCLAMATION,
                     "Your settings can't be saved, and will be as before at the next start.\n\n"
                     "The disk with your home folder may be full.");
    }
    Queue_Clear();
    if (program.language) {
        QvLang_DestroyStringTables(program.language);
        QvLang_Close(program.language);
    }
    QvMetric_Close(program.settings);
    QvMetric_Close(program.plugInSettings);
    if (program.fileIO) {
        program.fileIO->Uninitialize();
        program.fileIO->Release();
    }
    QvOleInit(FALSE);
    if (program.restarts) StartAnew();
    program = {};
    EndThreads(exitCode);
    return exitCode;
}

void App_EndAtOnce() {
    if (program.settings && !program.IsWithoutWindow()) {
        if (program.frameState) Frame_SaveLayout(program.frameState);
        ScriptWnd_StoreOutputSettings();
        ScriptWnd_KeepFormat();
        if (program.script) Script_KeepDefaults(*program.script);
        Prefs_Save(&preferences);
        Keys_Save();
    }
    QvPlugIn_EndSearch();
    // A network share that hangs holds the process, and with it the window, until it answers again.
    ShowWindow(program.frame, SW_HIDE);
    ExitProcess(static_cast<UINT>(BgOp_ExitCode()));
}
