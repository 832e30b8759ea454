#include "platform/base/clock.h"
#include "platform/window/backend.h"
#include "platform/window/input.h"
#include "platform/window/painting.h"
#include "platform/window/queue.h"
#include "platform/window/top_level.h"

// Message loops: which message comes next, and how it reaches its window.

namespace {

constexpr DWORD QS_SENDMESSAGE = 0x40;

bool TakePaint(const MessageFilter& filter, MSG* message) {
    const Window* window = FindWindowToPaint(filter.window);
    if (!window || !filter.Takes(window->handle, WM_PAINT)) return false;
    *message = {window->handle, WM_PAINT, 0, 0, GetTickCount(), LastPointerPlace()};
    return true;
}

/// Sent messages run inside; then come posted ones, input, painting and timers.
bool TakeMessage(const MessageFilter& filter, bool remove, MSG* message) {
    const RecordsStay stay;
    ServeCarriedCalls();
    if (TakePosted(filter, remove, message) || TakeInput(filter, remove, message)) return true;
    // What else the desktop told may have made the program post something.
    if (TakePosted(filter, remove, message) || TakePaint(filter, message)) return true;
    PresentDrawn();  // a round of painting is complete
    return TakeDueTimer(filter, remove, message);
}

bool IsMessageWaiting() {
    MSG message;
    return TakeMessage({}, false, &message);
}

/// F1 that nobody took asks for help on the window that had the keyboard.
LRESULT SendHelp(Window& window) {
    HELPINFO help{sizeof(HELPINFO), HELPINFO_WINDOW, static_cast<int>(window.id), window.handle, 0, {}};
    GetCursorPos(&help.MousePos);
    return Send(window, WM_HELP, 0, &help);
}

}  // namespace

BOOL GetMessage(MSG* message, HWND window, UINT first, UINT last) {
    if (!IsWindowThread()) {  // other threads have no windows, so nothing will ever come
        *message = {.message = WM_QUIT};
        return FALSE;
    }
    if (window && !IsWindow(window)) {
        SetLastError(ERROR_INVALID_WINDOW_HANDLE);
        return -1;
    }
    const MessageFilter filter{window, first, last};
    while (!TakeMessage(filter, true, message)) SleepUntilMessage({}, Deadline(INFINITE));
    NoteMessage(*message);
    return message->message != WM_QUIT;
}

BOOL PeekMessage(MSG* message, HWND window, UINT first, UINT last, UINT flags) {
    if (!IsWindowThread()) return FALSE;
    const bool remove = (flags & PM_REMOVE) != 0;
    if (!TakeMessage({window, first, last}, remove, message)) return FALSE;
    if (remove) NoteMessage(*message);
    return TRUE;
}

LRESULT DispatchMessage(const MSG* message) {
    return WithWindow(message->hwnd, [&](Window& window) -> LRESULT {
        switch (message->message) {
            case WM_TIMER:
            case WM_SYSTIMER:
                if (DispatchTimer(window, *message)) return 0;
                break;
            case WM_KEYF1:
                return SendHelp(window);
            case WM_PAINT: {
                const PaintingGoesOn painting;
                return Send(window, WM_PAINT);
            }
            default:
                break;
        }
        return Send(window, message->message, message->wParam, message->lParam);
    });
}

BOOL WaitMessage() {
    MsgWaitForMultipleObjects(0, nullptr, FALSE, INFINITE, QS_ALLEVENTS);
    return TRUE;
}

DWORD MsgWaitForMultipleObjects(DWORD count, const HANDLE* handles, BOOL all, DWORD milliseconds, DWORD mask) {
    if (!IsWindowThread()) {
        if (count) return WaitForMultipleObjects(count, handles, all, milliseconds);
        Sleep(milliseconds);
        return WAIT_TIMEOUT;
    }
    const Deadline deadline(milliseconds);
    const std::uint64_t servedBefore = CountOfServedCalls();
    for (;;) {
        const HandleWatches watches = Watch(handles, count);
        if (count) {
            const DWORD ready = WaitForMultipleObjects(count, handles, all, 0);
            if (ready != WAIT_TIMEOUT) return ready;
        }
        if (IsMessageWaiting()) return WAIT_OBJECT_0 + count;
        if ((mask & QS_SENDMESSAGE) && CountOfServedCalls() != servedBefore) return WAIT_OBJECT_0 + count;
        if (deadline.HasPassed()) return WAIT_TIMEOUT;
        SleepUntilMessage(watches, deadline);
    }
}

DWORD WaitServingMessages(HANDLE handle, DWORD milliseconds) {
    if (!IsWindowThread()) return WaitForSingleObject(handle, milliseconds);
    const Deadline deadline(milliseconds);
    for (;;) {
        ServeCarriedCalls();
        const HandleWatches watches = Watch(&handle, 1);
        const DWORD ready = WaitForSingleObject(handle, 0);
        if (ready != WAIT_TIMEOUT || deadline.HasPassed()) return ready;
        SleepUntilCall(watches, deadline);
    }
}

bool GetModalMessage(MSG* message, HWND idleOwner, WPARAM idleKind, HWND idleWindow) {
    if (idleOwner && !PeekMessage(message, nullptr, 0, 0, PM_NOREMOVE))
        SendMessage(idleOwner, WM_ENTERIDLE, idleKind, idleWindow);
    if (GetMessage(message, nullptr, 0, 0) > 0) return true;
    PostQuitMessage(static_cast<int>(message->wParam));
    return false;
}
