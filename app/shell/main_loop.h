#pragma once

#include "app/program.h"
#include "platform/window/window.h"

// The one message loop of the main thread, and what runs along with it.

/// Until the program ends; the exit code.
int App_MessageLoop();

/// The window whose keys are taken for a dialog's; NULL for none.
void App_SetDialogWindow(HWND window);
void App_SetDialogExcludedWindow(HWND window);  ///< a part of it that gets its keys as they are
/// The window that is told with WM_MOUSELEAVE when the pointer goes elsewhere. It asks anew each time.
void App_SetMouseLeaveWindow(HWND window);
void App_ForgetMouseLeaveWindow(HWND window);  ///< unless it is another one meanwhile

// For work beside the messages, which belongs here and not into a loop of its own. None is being done at present. One
// callback of each kind fits; NULL ends it.

/// Called for each message (nonzero: it is done with) and without one when there is nothing to do (nonzero: again).
using APPIDLE = BOOL (*)(MSG* message, void* data);
BOOL App_SetIdleCallback(APPIDLE callback, void* data);
using APPPERIODIC = void (*)(void* data);
BOOL App_SetPeriodicCallback(APPPERIODIC callback, DWORD period, void* data);

constexpr int APPMODAL_CLOSED = 1;  ///< a popup that something outside has ended
struct AppModal {
    HWND window = nullptr;
    bool isPopup = false;  ///< ends with a press outside; the frame stays enabled
    bool isSheet = false;
    const RECT* inside = nullptr;  ///< presses here end a popup no more, and go no further
    HWND focusAfterwards = nullptr;
};
/// Runs a window on top of the loop. `clickedInside` tells of a press in the rectangle. -1 while another one runs.
int App_RunModal(const AppModal& modal, bool* clickedInside = nullptr);
void App_EndModal(HWND window, int code);
bool App_IsModalRunning();
/// Keeps all of this going in the loops of menus and boxes.
void App_OnEnterIdle(int kind, HWND owner);

/// Hands the change bits to the frame, also past its overlay.
void Frame_FlushChanges(bool forced);
