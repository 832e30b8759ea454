#pragma once

#include "app/program.h"

// The line at the foot of the frame: a text, the progress of long work, and the free space of the destination.

HWND StatusBar_Create(HWND frame, int id);
void StatusBar_Destroy(HWND window);
int StatusBar_DefaultHeight();

// Of the frame. Without one these do nothing.
void StatusBar_ShowProgress(BOOL show, LPCSTR text);
void StatusBar_SetProgress(LONG percentage, LONG item, LONG count);
/// Lies over the text until it is empty again. Progress goes before it.
void StatusBar_SetHint(LPCSTR hint);
void StatusBar_UpdateDiskFree();
/// The part on the right, which is number 0. So many percent of it are filled with the colour.
void StatusBar_FormatPart(int part, LONG fill, COLORREF colour, LPCSTR format, ...);
