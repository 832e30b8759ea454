#pragma once

#include "platform/window/dialog.h"

// Choosing files to open, and a name to save under.

constexpr DWORD OFN_OVERWRITEPROMPT = 0x00000002;
constexpr DWORD OFN_HIDEREADONLY = 0x00000004;  ///< there is no box for it anyway
constexpr DWORD OFN_NOCHANGEDIR = 0x00000008;
constexpr DWORD OFN_SHOWHELP = 0x00000010;        ///< a button that tells the side panel
constexpr DWORD OFN_ENABLEHOOK = 0x00000020;      ///< `lpfnHook` is the procedure of the side panel
constexpr DWORD OFN_ENABLETEMPLATE = 0x00000040;  ///< `lpTemplateName` in `hInstance` is the side panel
constexpr DWORD OFN_ALLOWMULTISELECT = 0x00000200;
constexpr DWORD OFN_PATHMUSTEXIST = 0x00000800;
constexpr DWORD OFN_FILEMUSTEXIST = 0x00001000;
constexpr DWORD OFN_EXPLORER = 0x00080000;
constexpr DWORD OFN_ENABLESIZING = 0x00800000;

struct OPENFILENAME {
    DWORD lStructSize;
    HWND hwndOwner;
    HINSTANCE hInstance;
    LPCSTR lpstrFilter;  ///< pairs of a name and its patterns ("*.wav;*.aif"), each ended by NUL, and an empty text
    DWORD nFilterIndex;  ///< from 1, in and out; one beyond the list takes the first
    /// In: the name to begin with. Out: one file as its full path; several as the folder and the names, each ended by
    /// NUL, and an empty text.
    LPSTR lpstrFile;
    DWORD nMaxFile;
    LPCSTR lpstrInitialDir;
    LPCSTR lpstrTitle;
    DWORD Flags;
    WORD nFileOffset;    ///< out: of the first file's name in `lpstrFile`
    LPCSTR lpstrDefExt;  ///< without its dot, added to names that lack it
    LPARAM lCustData;
    DLGPROC lpfnHook;
    LPCSTR lpTemplateName;
};

// The side panel is a child dialog. WM_INITDIALOG brings the OPENFILENAME; later events come as WM_NOTIFY with an
// OFNOTIFY. It asks the dialog, which is its parent, by messages.

constexpr UINT CDN_INITDONE = static_cast<UINT>(-601);
constexpr UINT CDN_SELCHANGE = static_cast<UINT>(-602);
constexpr UINT CDN_FOLDERCHANGE = static_cast<UINT>(-603);
constexpr UINT CDN_HELP = static_cast<UINT>(-605);
constexpr UINT CDN_FILEOK = static_cast<UINT>(-606);

struct OFNOTIFY {
    NMHDR hdr;
    OPENFILENAME* lpOFN;
    LPSTR pszFile;
};

/// wParam is the room, lParam the buffer; they answer the length with its terminator, or a negative value.
constexpr UINT CDM_GETSPEC = WM_USER + 100;  ///< the name; several stand in double quotes
constexpr UINT CDM_GETFILEPATH = WM_USER + 101;
constexpr UINT CDM_GETFOLDERPATH = WM_USER + 102;
/// The name field, for GetDlgItem on the dialog. A Return posted to it moves to the folder that it names.
constexpr int FILEDIALOG_NAMEFIELD = 0x480;

/// FALSE when the user cancelled, and for errors, which CommDlgExtendedError tells.
BOOL GetOpenFileName(OPENFILENAME* request);
BOOL GetSaveFileName(OPENFILENAME* request);
/// 0 after a cancel.
DWORD CommDlgExtendedError();
constexpr DWORD FNERR_INVALIDFILENAME = 0x3002;
constexpr DWORD FNERR_BUFFERTOOSMALL = 0x3003;
