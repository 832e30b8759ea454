#pragma once

#include "platform/window/window.h"

// Dialogs from templates, and message boxes.

using DLGPROC = INT_PTR (*)(HWND dialog, UINT message, WPARAM wParam, LPARAM lParam);

constexpr DWORD DS_ABSALIGN = 0x0001;
constexpr DWORD DS_SYSMODAL = 0x0002;
constexpr DWORD DS_3DLOOK = 0x0004;
constexpr DWORD DS_SETFONT = 0x0040;
constexpr DWORD DS_MODALFRAME = 0x0080;
constexpr DWORD DS_SETFOREGROUND = 0x0200;
constexpr DWORD DS_CONTROL = 0x0400;
constexpr DWORD DS_CENTER = 0x0800;
constexpr DWORD DS_CONTEXTHELP = 0x2000;

constexpr int IDOK = 1;
constexpr int IDCANCEL = 2;
constexpr int IDABORT = 3;
constexpr int IDRETRY = 4;
constexpr int IDIGNORE = 5;
constexpr int IDYES = 6;
constexpr int IDNO = 7;
constexpr int IDCLOSE = 8;
constexpr int IDHELP = 9;

/// A template in memory, standard or extended.
struct DLGTEMPLATE;

HWND CreateDialogParam(HINSTANCE module, LPCSTR name, HWND parent, DLGPROC procedure, LPARAM parameter);
HWND CreateDialogIndirectParam(HINSTANCE module, const DLGTEMPLATE* dialog, HWND parent, DLGPROC procedure,
                               LPARAM parameter);
/// -1 both for a dialog that ended with -1 and for one that couldn't be made; only the latter sets the last error.
INT_PTR DialogBoxParam(HINSTANCE module, LPCSTR name, HWND parent, DLGPROC procedure, LPARAM parameter);
INT_PTR DialogBoxIndirectParam(HINSTANCE module, const DLGTEMPLATE* dialog, HWND parent, DLGPROC procedure,
                               LPARAM parameter);
BOOL EndDialog(HWND dialog, INT_PTR result);
LRESULT DefDlgProc(HWND dialog, UINT message, WPARAM wParam, LPARAM lParam);
BOOL IsDialogMessage(HWND dialog, MSG* message);  ///< works on plain windows too

HWND GetDlgItem(HWND dialog, int id);
int GetDlgCtrlID(HWND window);
BOOL MapDialogRect(HWND dialog, RECT* rectangle);
LRESULT SendDlgItemMessage(HWND dialog, int id, UINT message, WPARAM wParam, LPARAM lParam);
template <typename T>
LRESULT SendDlgItemMessage(HWND dialog, int id, UINT message, WPARAM wParam, T* object) {
    return SendDlgItemMessage(dialog, id, message, wParam, reinterpret_cast<LPARAM>(object));
}
UINT GetDlgItemText(HWND dialog, int id, LPSTR out, int size);
BOOL SetDlgItemText(HWND dialog, int id, LPCSTR text);
UINT GetDlgItemInt(HWND dialog, int id, BOOL* translated, BOOL isSigned);
BOOL SetDlgItemInt(HWND dialog, int id, UINT value, BOOL isSigned);
BOOL CheckDlgButton(HWND dialog, int id, UINT state);
UINT IsDlgButtonChecked(HWND dialog, int id);
BOOL CheckRadioButton(HWND dialog, int first, int last, int checked);
HWND GetNextDlgTabItem(HWND dialog, HWND control, BOOL previous);
HWND GetNextDlgGroupItem(HWND dialog, HWND control, BOOL previous);

/// The button that Return presses while the focus is on none: dialogs answer with its id, and take another one.
constexpr UINT DM_GETDEFID = WM_USER;
constexpr UINT DM_SETDEFID = WM_USER + 1;
constexpr WORD DC_HASDEFID = 0x534B;

constexpr UINT MB_OK = 0x0000;
constexpr UINT MB_OKCANCEL = 0x0001;
constexpr UINT MB_ABORTRETRYIGNORE = 0x0002;
constexpr UINT MB_YESNOCANCEL = 0x0003;
constexpr UINT MB_YESNO = 0x0004;
constexpr UINT MB_RETRYCANCEL = 0x0005;
constexpr UINT MB_TYPEMASK = 0x000F;
constexpr UINT MB_ICONHAND = 0x0010;
constexpr UINT MB_ICONSTOP = MB_ICONHAND;
constexpr UINT MB_ICONERROR = MB_ICONHAND;
constexpr UINT MB_ICONQUESTION = 0x0020;
constexpr UINT MB_ICONEXCLAMATION = 0x0030;
constexpr UINT MB_ICONWARNING = MB_ICONEXCLAMATION;
constexpr UINT MB_ICONASTERISK = 0x0040;
constexpr UINT MB_ICONINFORMATION = MB_ICONASTERISK;
constexpr UINT MB_ICONMASK = 0x00F0;
constexpr UINT MB_DEFBUTTON1 = 0x0000;
constexpr UINT MB_DEFBUTTON2 = 0x0100;
constexpr UINT MB_DEFBUTTON3 = 0x0200;
constexpr UINT MB_DEFBUTTON4 = 0x0300;
constexpr UINT MB_DEFMASK = 0x0F00;
constexpr UINT MB_SYSTEMMODAL = 0x1000;
constexpr UINT MB_TASKMODAL = 0x2000;
constexpr UINT MB_SETFOREGROUND = 0x00010000;
constexpr UINT MB_TOPMOST = 0x00040000;
/// Without a user it logs its text and takes the default answer. A question that may settle itself says whether it
/// `isNeeded`, and closes with the answer 0 when it isn't any more.
int MessageBox(HWND owner, LPCSTR text, LPCSTR caption, UINT type, bool (*isNeeded)() = nullptr);
BOOL MessageBeep(UINT type);
