#pragma once

#include "kernel/runtime/lang.h"
#include "platform/window/dialog.h"

// Cursors by number, and what several controls do with bitmaps.

constexpr UINT QVKERNEL_FIRSTAPPCURSOR = 100;

extern "C" {
/// The kernel's (0 to 55), the program's (100 to 149) and the system's cursors. Never destroy one.
HCURSOR QvGetUICursor(UINT id);
BOOL QvBitmapColorTranslate(HDC dc, const BITMAP* bitmap, COLORREF colour);
HBITMAP QvLoadUIBitmapEx(HQVLANG lang, LPCSTR name, COLORREF c0, COLORREF c7, COLORREF c8, COLORREF c15, COLORREF c11,
                         COLORREF c10);
HBITMAP QvCreateBitmapMask(HDC dc, HBITMAP bitmap, COLORREF transparent);
HRESULT QvMarker_Create(HDC dc, const RECT* rectangle, int type, COLORREF fill, COLORREF light, COLORREF dark);
BOOL QvGetDialogSize(HQVLANG lang, UINT id, DLGPROC procedure, LPARAM parameter, SIZE* size);
}

BOOL QvUICursor_FreeCache();
