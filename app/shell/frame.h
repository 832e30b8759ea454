#pragma once

#include "app/program.h"

// The program's one main window, and the messages by which other threads reach it.

constexpr UINT FRM_STARTUPDONE = 1536;
constexpr UINT FRM_ACTIVATED = 1537;
constexpr UINT FRM_BGOPDONE = 1544;
constexpr UINT FRM_BGOPSTEP = 1545;
constexpr UINT FRM_BGOPCOUNTED = 1546;
constexpr UINT FRM_BGQUEUEIDLE = 1547;
constexpr UINT FRM_ENGINENOTIFY = 2036;

// Questions to the pane that has the focus: nonzero when the command applies.
constexpr UINT PANE_CANREMOVE = 1589;
constexpr UINT PANE_CANRESET = 1590;
constexpr UINT PANE_CANRESETALL = 1591;
constexpr UINT PANE_CANPREVIEW = 1592;

HWND Frame_Create(HINSTANCE instance, const WINDOWPLACEMENT* placement);
void Frame_Destroy(HINSTANCE instance);
void Frame_NotifyChange(FrameState* frame, DWORD wordA, DWORD wordB, BOOL forced);
void Frame_UpdateTitle();
/// False when the user wants to go on with the current script.
bool Frame_PromptSaveScript();
void Frame_ShowBusyOverlay(FrameState* frame);
void Frame_HideBusyOverlay(FrameState* frame);
/// Files dropped on any window of the program.
LRESULT Frame_OnDropFiles(FrameState* frame, HANDLE drop);

HMENU Menu_LoadPopup(UINT menu, int position);
/// The chosen command, or 0. Without a point it opens where the last message was. The popup is gone afterwards.
UINT Menu_TrackPopup(HWND owner, HMENU popup, const POINT* point, UINT flags);

/// The window whose keys the main loop takes for a dialog's; NULL for none.
void App_SetDialogWindow(HWND window);
