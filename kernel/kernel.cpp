#include "kernel/kernel.h"

#include <atomic>

#include "kernel/controls/control_classes.h"
#include "kernel/runtime/path.h"
#include "kernel/runtime/printf.h"
#include "kernel/runtime/strings.h"
#include "kernel/runtime/system.h"
#include "kernel/runtime/timer.h"
#include "kernel/ui/explorer/window.h"
#include "kernel/ui/monitors.h"
#include "kernel/ui/msgbox.h"
#include "kernel/ui/ui_cursors.h"
#include "kernel/ui/ui_resources.h"
#include "platform/base/locale.h"
#include "platform/base/module.h"
#include "platform/base/sync.h"
#include "platform/base/system.h"
#include "platform/base/text.h"
#include "platform/window/dialog.h"

namespace {

constexpr char RunnerName[] = "RunDLL32.exe";

std::atomic<HWND> splash = nullptr;  ///< effects are looked for on a thread of its own
bool isRunner = false;
LONG attachedThreads = 0;

bool Initialize(HINSTANCE module) {
    StartTimer();
    KernelState& kernel = StateOfKernel();
    kernel.module = module;
    kernel.application = GetModuleHandle(nullptr);
    QvMonitor_Initialize();
    QvUI_ResetColorCache(TRUE);
    CreateTokenList();
    const bool isOpen = SUCCEEDED(QvLang_Open(&kernel.language, module, LANGIDFROMLCID(GetUserDefaultLCID()), 0));
    if (isOpen) {
        QvLang_AddStringTable(kernel.language, KernelStrings, QVKERNEL_STRINGCOUNT, QVKERNEL_FIRSTSTRING);
        QvLang_GetInternationals(nullptr, 0);
    }
    QvTimer_LateInitialize();
    return isOpen;
}

void Terminate() {
    QvLang_DestroyStringTables(KernelLanguage());
    QvLang_Close(KernelLanguage());
    DestroyTokenList();
    QvUI_FreeGdiCache();
    QvUICursor_FreeCache();
    StateOfKernel() = {};
    splash = nullptr;
}

bool IsRunner() { return EqualNoCase(QvGetFileNamePtrA(ModulePath(nullptr).c_str()), RunnerName); }

BOOL Attach(HINSTANCE module) {
    const bool isReady = Initialize(module);
    if (isReady) {
        isRunner = IsRunner();
        if (!isRunner) {
            QvMetric_Open(&StateOfKernel().settings, QVKERNEL_PRODUCT, QVKERNEL_VERSION, "Kernel");
            QvControls_Initialize(module);
            QvExplorerEx_RegisterClass(QVEXPLORER_CLASS, module);
        }
    }
    InterlockedIncrement(&attachedThreads);
    return isReady;
}

void Detach() {
    InterlockedDecrement(&attachedThreads);
    if (!isRunner) {
        QvExplorerEx_UnregisterClass(QVEXPLORER_CLASS, KernelModule());
        QvControls_Terminate(KernelModule());
    }
    QvMetric_Close(KernelSettings());
    Terminate();
}

}  // namespace

BOOL KernelMain(HINSTANCE instance, DWORD reason, void*) {
    switch (reason) {
        case DLL_PROCESS_ATTACH:
            return Attach(instance);
        case DLL_THREAD_ATTACH:
            InterlockedIncrement(&attachedThreads);
            return TRUE;
        case DLL_THREAD_DETACH:
            InterlockedDecrement(&attachedThreads);
            return TRUE;
        case DLL_PROCESS_DETACH:
            Detach();
            return TRUE;
        default:
            return TRUE;
    }
}

HWND SplashWindow() { return splash; }
bool IsRunnerProcess() { return isRunner; }

DWORD QvKernel_GetVersion() { return QVKERNEL_VERSION; }
LONG QvKernelGetThreadCount() { return attachedThreads; }
HWND QvKernel_SetSplash(HWND window) { return splash = window; }

HRESULT QvKernel_CheckVersion(HWND owner, LPCSTR client, DWORD version, LONG mode, DWORD) {
    char text[512];
    OSVERSIONINFO system{sizeof system};
    GetVersionEx(&system);
    if (system.dwMajorVersion < 4) {
        lstrcpyn(text, "This product requires Windows 95 or Windows NT 4.0 or later.", sizeof text);
    } else if (mode == 2) {
        if (version <= QVKERNEL_VERSION) return S_OK;
        lstrcpyn(text, "The version of the Quorvane Kernel is too old.", sizeof text);
    } else {
        FormatBounded(text, sizeof text,
                      "The version of the Quorvane Kernel is incompatible with the following client:\n\n%.127s.",
                      client);
    }
    QvMessageBox(owner, text, "Quorvane Kernel", MB_OK | MB_ICONINFORMATION);
    return E_FAIL;
}

LRESULT QvKernel_UserPrefChanges(HWND, UINT message, WPARAM, LPARAM) {
    if (message == WM_DISPLAYCHANGE || message == WM_SYSCOLORCHANGE) RefreshHighColorFlags();
    if (message == WM_SYSCOLORCHANGE) {
        QvUI_ResetColorCache(FALSE);
        QvUI_ResetColorCache(TRUE);
        QvControls_UserPrefChanges(0, QVPREF_SYSTEMCOLOURS);
    }
    return 0;
}
