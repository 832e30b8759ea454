#include "app/shell/main_loop.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <utility>

#include "app/shell/commands/keyboard_map.h"
#include "app/shell/frame/frame.h"
#include "platform/base/clock.h"
#include "platform/base/sync.h"
#include "platform/base/text.h"
#include "platform/base/thread.h"
#include "platform/window/dialog.h"
#include "platform/window/menu.h"

namespace {

constexpr DWORD PointerInterval = 500;
constexpr UINT IsSheetMessage = 0x475;
constexpr UINT CurrentPageWindow = 0x476;
constexpr int NoEndCode = -2;

struct LoopState {
    HWND dialog = nullptr;
    HWND excluded = nullptr;
    HWND mouseLeave = nullptr;
    APPIDLE idle = nullptr;
    void* idleData = nullptr;
    APPPERIODIC periodic = nullptr;
    void* periodicData = nullptr;
    DWORD period = 0;
    DWORD due = 0;
    HWND modal = nullptr;
    int endCode = NoEndCode;
    bool hasDisabledFrame = false;
};
LoopState loop;

bool IsMouseMessage(UINT message) {
    return (message >= WM_MOUSEFIRST && message <= WM_MOUSELAST) ||
           (message >= WM_NCMOUSEMOVE && message <= WM_NCMBUTTONDBLCLK);
}

void TellMouseLeft() {
    if (const HWND window = std::exchange(loop.mouseLeave, nullptr)) SendMessage(window, WM_MOUSELEAVE, 0, -1);
}

void PollMouseLeave() {
    if (!loop.mouseLeave) return;
    POINT pointer;
    GetCursorPos(&pointer);
    if (WindowFromPoint(pointer) != loop.mouseLeave) TellMouseLeft();
}

void WatchPointer(const MSG& message) {
    if (!IsMouseMessage(message.message)) return;
    if (loop.mouseLeave && message.hwnd != loop.mouseLeave) TellMouseLeft();
    if (program.frameState) Tooltip_Relay(*program.frameState, message);
}

/// Alt with the letter of a menu. Controls that have the same letter stand back.
bool OpensMenu(const MSG& message) {
    if (message.message != WM_SYSCHAR) return false;
    const HMENU bar = GetMenu(program.frame);
    for (int i = 0; i < GetMenuItemCount(bar); ++i) {
        char name[80]{};
        GetMenuString(bar, static_cast<UINT>(i), name, sizeof name, MF_BYPOSITION);
        const char* const mark = std::strchr(name, '&');
        if (mark && message.wParam < 128 && std::toupper(mark[1]) == std::toupper(static_cast<int>(message.wParam)))
            return true;
    }
    return false;
}

void Process(MSG& message) {
    WatchPointer(message);
    const bool isTaken =
        Keys_TranslateAccelerator(&message) || message.message == WM_KEYF1 ||
        (loop.dialog && message.hwnd != loop.excluded && !OpensMenu(message) && IsDialogMessage(loop.dialog, &message));
    if (!isTaken) {
        TranslateMessage(&message);
        DispatchMessage(&message);
    }
    Frame_FlushChanges(false);
}

/// Until a message comes. It returns earlier when it has called the periodic callback or looked where the pointer is.
void WaitForMessage() {
    const auto isInTime = [](DWORD time) {
        return MsgWaitForMultipleObjects(0, nullptr, FALSE, time, QS_ALLEVENTS) != WAIT_TIMEOUT;
    };
    if (loop.periodic) {
        const DWORD now = GetTickCount();
        const DWORD left = std::min<DWORD>(static_cast<LONG>(loop.due - now) > 0 ? loop.due - now : 0, loop.period);
        if (left > 1 && isInTime(left)) return;
        loop.due = GetTickCount() + loop.period;
        loop.periodic(loop.periodicData);
    } else if (isInTime(loop.mouseLeave ? PointerInterval : INFINITE)) {
        return;
    }
    PollMouseLeave();
}

bool IsOneOf(HWND window, HWND parent) { return window == parent || IsChild(parent, window); }

bool HasClass(HWND window, const char* name) {
    char own[30];
    return GetClassName(window, own, sizeof own) && EqualNoCase(own, name);
}

enum class PopupAnswer { Goes, Swallowed, Ends };

/// What a message means for a popup. One that ends it stays in the queue and still reaches its target.
PopupAnswer AskPopup(const AppModal& modal, const MSG& message, bool* clickedInside) {
    const UINT kind = message.message;
    const bool isPress =
        kind == WM_LBUTTONDOWN || kind == WM_RBUTTONDOWN || kind == WM_NCLBUTTONDOWN || kind == WM_NCRBUTTONDOWN;
    if (isPress && !IsOneOf(message.hwnd, modal.window)) {
        if (modal.inside && PtInRect(modal.inside, message.pt)) {
            *clickedInside = true;
            return PopupAnswer::Swallowed;
        }
        return HasClass(message.hwnd, "ComboLBox") ? PopupAnswer::Goes : PopupAnswer::Ends;
    }
    const bool isMenuKey = kind == WM_SYSKEYDOWN && message.wParam != VK_BACK;
    return isMenuKey || kind == WM_CANCELMODE ? PopupAnswer::Ends : PopupAnswer::Goes;
}

void ProcessModal(const AppModal& modal, MSG& message) {
    WatchPointer(message);
    const bool isTaken =
        message.hwnd != loop.excluded && (modal.isSheet ? SendMessage(modal.window, IsSheetMessage, 0, &message) != 0
                                                        : IsDialogMessage(modal.window, &message) != FALSE);
    if (isTaken) return;
    TranslateMessage(&message);
    DispatchMessage(&message);
}

/// There may be a dialog below that has disabled the frame, too.
void ReturnFrame() {
    if (std::exchange(loop.hasDisabledFrame, false)) EnableWindow(program.frame, TRUE);
}

/// False once the window has ended; `result` is then what it answered.
bool StillRuns(const AppModal& modal, int* result) {
    if (!IsWindow(modal.window)) return false;
    const bool hasNoPage = modal.isSheet && !SendMessage(modal.window, CurrentPageWindow, 0, 0);
    if (hasNoPage || !IsWindowVisible(modal.window)) {
        *result = static_cast<int>(GetWindowLong(modal.window, DWL_MSGRESULT));
        return false;
    }
    if (modal.isPopup && !IsOneOf(GetFocus(), modal.window)) App_EndModal(modal.window, APPMODAL_CLOSED);
    return true;
}

}  // namespace

void Frame_FlushChanges(bool forced) {
    const DWORD wordA = changeWordA.exchange(0), wordB = changeWordB.exchange(0);
    if ((wordA || wordB || forced) && program.frameState) Frame_NotifyChange(program.frameState, wordA, wordB, forced);
}

int App_MessageLoop() {
    for (;;) {
        MSG message;
        const bool hasMessage = PeekMessage(&message, nullptr, 0, 0, PM_REMOVE) != FALSE;
        if (program.frameState) Frame_FollowFocus(program.frameState);
        if (!hasMessage) {
            if (!loop.idle || !loop.idle(nullptr, loop.idleData)) WaitForMessage();
            continue;
        }
        if (message.message == WM_QUIT) return static_cast<int>(message.wParam);
        if (loop.idle && loop.idle(&message, loop.idleData))
            Frame_FlushChanges(false);
        else
            Process(message);
    }
}

void App_SetDialogWindow(HWND window) {
    loop.dialog = window;
    if (!window) loop.excluded = nullptr;
}
void App_SetDialogExcludedWindow(HWND window) { loop.excluded = window; }
void App_SetMouseLeaveWindow(HWND window) { loop.mouseLeave = window; }
void App_ForgetMouseLeaveWindow(HWND window) {
    if (loop.mouseLeave == window) loop.mouseLeave = nullptr;
}

BOOL App_SetIdleCallback(APPIDLE callback, void* data) {
    if (callback && loop.idle) return FALSE;
    loop.idle = callback;
    loop.idleData = data;
    return TRUE;
}

BOOL App_SetPeriodicCallback(APPPERIODIC callback, DWORD period, void* data) {
    if (callback && loop.periodic) return FALSE;
    loop.periodic = callback;
    loop.periodicData = data;
    loop.period = period;
    loop.due = GetTickCount();
    return TRUE;
}

int App_RunModal(const AppModal& modal, bool* clickedInside) {
    bool ignored = false;
    if (!clickedInside) clickedInside = &ignored;
    if (loop.modal) return -1;
    *clickedInside = false;
    loop.modal = modal.window;
    loop.endCode = NoEndCode;
    program.flags = modal.isPopup ? program.flags | APP_POPUP : program.flags & ~APP_POPUP;
    loop.hasDisabledFrame = !modal.isPopup && !EnableWindow(program.frame, FALSE);
    if (!IsWindowVisible(modal.window)) ShowWindow(modal.window, SW_SHOWNORMAL);
    if (const HWND capture = GetCapture()) {
        SendMessage(capture, WM_CANCELMODE, 0, 0);
        ReleaseCapture();
    }

    int result = 1;
    do {
        MSG message;
        if (!PeekMessage(&message, nullptr, 0, 0, PM_NOREMOVE)) {
            WaitForMessage();
            continue;
        }
        if (message.message == WM_QUIT) break;
        const PopupAnswer answer = modal.isPopup ? AskPopup(modal, message, clickedInside) : PopupAnswer::Goes;
        if (answer == PopupAnswer::Ends) {
            App_EndModal(modal.window, APPMODAL_CLOSED);
        } else {
            PeekMessage(&message, nullptr, 0, 0, PM_REMOVE);
            if (answer == PopupAnswer::Goes) ProcessModal(modal, message);
        }
        Frame_FlushChanges(false);
    } while (StillRuns(modal, &result));

    if (loop.endCode != NoEndCode) result = loop.endCode;
    program.flags &= ~APP_POPUP;
    loop.modal = nullptr;
    ReturnFrame();
    if (IsWindow(modal.window)) DestroyWindow(modal.window);
    if (IsWindow(modal.focusAfterwards)) SetFocus(modal.focusAfterwards);
    return result;
}

void App_EndModal(HWND window, int code) {
    loop.endCode = code;
    if (HasClass(window, "#32770")) {
        EndDialog(window, code);
        return;
    }
    ReturnFrame();
    ShowWindow(window, SW_HIDE);
}

bool App_IsModalRunning() { return loop.modal != nullptr; }

void App_OnEnterIdle(int kind, HWND owner) {
    if (kind == MSGF_DIALOGBOX && GetWindowThreadProcessId(owner, nullptr) != program.mainThread) return;
    PollMouseLeave();
    Frame_FlushChanges(false);
    while (loop.periodic) {
        MSG message;
        if (PeekMessage(&message, nullptr, 0, 0, PM_NOREMOVE)) {
            if (message.message != WM_TIMER) return;
            PeekMessage(&message, nullptr, WM_TIMER, WM_TIMER, PM_REMOVE);
            DispatchMessage(&message);
        } else {
            WaitForMessage();
        }
    }
}
