#pragma once

#include "app/conversion/open_list.h"
#include "app/conversion/pool_items.h"

// The pane "Files to Convert": its window, its commands, and what others tell it.

BOOL MediaPool_RegisterClasses(HINSTANCE instance);
BOOL MediaPool_UnregisterClasses(HINSTANCE instance);
/// Fills the parent's client area; the parent sizes it. NULL when it can't be made.
HWND MediaPool_Create(HWND parent);
/// Keeps the columns and the order for the next time.
void MediaPool_Destroy();
HWND MediaPool_Window();  ///< takes the pane's commands and answers its questions; NULL while there is none
void MediaPool_Refresh(DWORD wordA, DWORD wordB);
void MediaPool_RedrawItem(const ConversionItem& item);
void MediaPool_RedrawRows();
/// Takes over the records of codes 7, 10 and 11.
LRESULT MediaPool_OnEngineNotify(WPARAM wParam, LPARAM lParam);

// Modes of a drop.
constexpr int DROP_HOVER = 0;  ///< answers the cursor's id
constexpr int DROP_LEAVE = 1;
constexpr int DROP_RIGHTBUTTON = 2;
constexpr int DROP_LEFTBUTTON = 3;
constexpr int DROP_INTERNAL = 4;
LRESULT MediaPool_DropHandler(OpenList* files, POINT screen, int mode);
