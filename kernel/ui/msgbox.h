#pragma once

#include "kernel/runtime/lang.h"

// Message boxes with the program's caption and owner, and formatted window texts. A text from outside is
// always an argument of "%s".

/// An owner of NULL means the last active popup of the default owner; this one means none.
inline const HWND QVMSGBOX_NOOWNER = reinterpret_cast<HWND>(INT_PTR{-1});

constexpr UINT QVMSGBOX_YESALLNOCANCEL = 10;
constexpr UINT QVMSGBOX_YESNODELETE = 11;
constexpr UINT QVMSGBOX_YESNONOALLCANCEL = 12;
constexpr UINT QVMSGBOX_CHECKBOX = 0x1000;
constexpr UINT QVMSGBOX_DETAILS = 0xC000;

constexpr LONG QVIDYESTOALL = 100;
constexpr LONG QVIDDELETE = 101;
constexpr LONG QVIDNOTOALL = 102;

using QVMSGBOXHOOK = LONG (*)(void* data, HWND owner, LPCSTR text, LPCSTR caption, UINT style);
using QVMSGBOXLOG = void (*)(LPCSTR text);

extern "C" {
BOOL QvMsgBoxSetAppData(HINSTANCE instance, HWND owner, LPCSTR caption);
BOOL QvMsgBoxSetHook(QVMSGBOXHOOK hook, void* data);
BOOL QvMsgBoxSetNoUIHook(QVMSGBOXLOG log);
LONG QvMessageBox(HWND owner, LPCSTR text, LPCSTR caption, UINT type);
LONG QvMsgBox(HWND owner, UINT type, LPCSTR format, ...);
/// A question that may settle itself: it closes with the answer 0 as soon as it isn't needed any more.
LONG QvMsgBoxWhile(bool (*isNeeded)(), HWND owner, UINT type, LPCSTR format, ...);
LONG QvMsgBoxId(HQVLANG lang, HWND owner, UINT type, UINT id, ...);
LONG QvMsgBox_Custom(HWND owner, UINT style, LPCSTR details, LPCSTR format, ...);
LONG QvMsgBox_CustomEx(HWND owner, UINT style, LPCSTR details, LPCSTR checkText, BOOL* checked, LPCSTR format, ...);
LONG QvSetWindowText(HWND window, LPCSTR format, ...);
LONG QvSetWindowTextId(HQVLANG lang, HWND window, UINT id, ...);
LONG QvSetDlgItemText(HWND dialog, int item, LPCSTR format, ...);
LONG QvSetDlgItemTextId(HQVLANG lang, HWND dialog, int item, UINT id, ...);
LONG QvMEditPrintF(HWND edit, LPCSTR format, ...);
}
