#pragma once

#include "platform/shell/help.h"

// Where the help of a module lies, and opening it. The names are those of help files; each stands for a book.

constexpr int QVHELP_WINHELP = 0;   ///< names end with ".hlp"
constexpr int QVHELP_HTMLHELP = 1;  ///< names end with ".chm"

extern "C" {
/// In the folder that all our products share; FALSE when there is none.
BOOL QvHelp_CreateSharedHelpFilePath(int kind, HINSTANCE module, LPSTR out, int size);
/// Beside the module; nonzero for one in the user's language.
int QvHelp_CreateHelpFilePath(int kind, HINSTANCE module, LPSTR out, int size);
/// The first of these two that there is.
int QvHelp_CreateHelpFilePathEX(int kind, HINSTANCE module, LPSTR out, int size);

/// The module's help from now on, for calls that name no file.
void QvHelp_SetHelpFilePath(int kind, LPCSTR path);
void QvHelp_GetHelpFilePath(int kind, LPSTR out, int max);

LRESULT QvHelp_ContextHelp(int kind, HWND window, DWORD_PTR data, UINT command, LPCSTR file);
/// Shows the text of a control. The table holds pairs of a control's id and the number of its text, ended by a 0.
LRESULT QvHelp_ContextPopupHelp(int kind, HWND window, DWORD helpId, int controlId, const DWORD* table, LPCSTR file);
/// Makes a request for help on a toolbar one for the button under the pointer.
BOOL QvHelp_HitTestToolbar(HWND toolbar, HELPINFO* help);
}
