#pragma once

#include "kernel/runtime/lang.h"
#include "platform/screen/image_list.h"
#include "platform/window/dialog.h"
#include "platform/window/menu.h"

// Dialogs, menus and keys in the user's language, pictures always from the base module.

extern "C" {
HWND QvCreateDialogParam(HQVLANG lang, LPCSTR name, HWND parent, DLGPROC procedure, LPARAM parameter);
HWND QvCreateDialogIndirectParam(HQVLANG lang, const DLGTEMPLATE* dialog, HWND parent, DLGPROC procedure,
                                 LPARAM parameter);
INT_PTR QvDialogBoxParam(HQVLANG lang, LPCSTR name, HWND parent, DLGPROC procedure, LPARAM parameter);
INT_PTR QvDialogBoxIndirectParam(HQVLANG lang, const DLGTEMPLATE* dialog, HWND parent, DLGPROC procedure,
                                 LPARAM parameter);
HACCEL QvLoadAccelerators(HQVLANG lang, LPCSTR name);
HMENU QvLoadMenu(HQVLANG lang, LPCSTR name);
HMENU QvLoadCulledMenu(HQVLANG lang, LPCSTR name, const UINT* ids, LONG count, BOOL clean);

HBITMAP QvLoadBitmap(HQVLANG lang, LPCSTR name);
HICON QvLoadIcon(HQVLANG lang, LPCSTR name);
HCURSOR QvLoadCursor(HQVLANG lang, LPCSTR name);
HANDLE QvLoadImage(HQVLANG lang, LPCSTR name, UINT type, int width, int height, UINT flags);
HIMAGELIST QvImageList_LoadImage(HQVLANG lang, LPCSTR name, int width, int grow, COLORREF mask, UINT type, UINT flags);

void QvGrayMenu(HMENU menu, const UINT* ids, LONG count);
BOOL QvCullMenu(HMENU menu, const UINT* ids, LONG count, BOOL clean);
/// Removes separators that separate nothing and popups that hold nothing; TRUE when the menu came out empty.
BOOL QvCleanMenu(HMENU menu, HMENU parent, LONG position);
BOOL QvFindSubMenu(HMENU menu, UINT id, HMENU* found, LONG* position);
HMENU QvGetSubmenuByID(HMENU menu, UINT id, LONG* position);
}
