#pragma once

#include "platform/controls/notifications.h"
#include "platform/window/dialog.h"

// Property sheets: pages from dialog templates behind tabs, or one after the other in a wizard. The sheet is a dialog
// with the buttons OK (1), Cancel (2) and Apply; what its pages are told comes as WM_NOTIFY, and they answer with
// DWL_MSGRESULT.

constexpr DWORD PSP_DEFAULT = 0x0000;
constexpr DWORD PSP_DLGINDIRECT = 0x0001;  ///< `pResource` holds in place of `pszTemplate`
constexpr DWORD PSP_USETITLE = 0x0008;     ///< `pszTitle` in place of the template's own
constexpr DWORD PSP_HASHELP = 0x0020;      ///< accepted without effect: F1 asks for help
struct PROPSHEETPAGE {
    DWORD dwSize;
    DWORD dwFlags;
    HINSTANCE hInstance;
    union {
        LPCSTR pszTemplate;
        const DLGTEMPLATE* pResource;
    };
    LPCSTR pszTitle;  ///< or a string of the module
    DLGPROC pfnDlgProc;
    LPARAM lParam;  ///< for the page; WM_INITDIALOG gets the address of a copy of this record
};

constexpr DWORD PSH_DEFAULT = 0x0000;
constexpr DWORD PSH_PROPSHEETPAGE = 0x0008;
constexpr DWORD PSH_WIZARD = 0x0020;
constexpr DWORD PSH_NOAPPLYNOW = 0x0080;
constexpr DWORD PSH_MODELESS = 0x0400;
struct PROPSHEETHEADER {
    DWORD dwSize;
    DWORD dwFlags;
    HWND hwndParent;
    HINSTANCE hInstance;
    LPCSTR pszCaption;  ///< or a string of the module
    UINT nPages;
    UINT nStartPage;
    const PROPSHEETPAGE* ppsp;
};

/// Runs the sheet: 1 after OK or Finish, 0 after Cancel, -1 when none could be made. With PSH_MODELESS it returns the
/// window at once; who has made it destroys it when PSM_GETCURRENTPAGEHWND answers null. Pages that can't be made are
/// left out.
INT_PTR PropertySheet(const PROPSHEETHEADER* sheet);

// ---- Messages of the sheet

constexpr UINT PSM_SETCURSEL = WM_USER + 101;           ///< wParam: the page's place
constexpr UINT PSM_CHANGED = WM_USER + 104;             ///< wParam: the page. Apply becomes usable
constexpr UINT PSM_SETWIZBUTTONS = WM_USER + 112;       ///< lParam: PSWIZB_ values
constexpr UINT PSM_ISDIALOGMESSAGE = WM_USER + 117;     ///< lParam: a MSG for a modeless sheet
constexpr UINT PSM_GETCURRENTPAGEHWND = WM_USER + 118;  ///< null once OK or Cancel was pressed

/// Those that aren't given are grey.
constexpr LPARAM PSWIZB_BACK = 0x1;
constexpr LPARAM PSWIZB_NEXT = 0x2;
constexpr LPARAM PSWIZB_FINISH = 0x4;  ///< takes the place of Next

inline void PropSheet_Changed(HWND sheet, HWND page) {
    SendMessage(sheet, PSM_CHANGED, reinterpret_cast<WPARAM>(page), 0);
}
inline void PropSheet_SetWizButtons(HWND sheet, LPARAM buttons) { PostMessage(sheet, PSM_SETWIZBUTTONS, 0, buttons); }
inline HWND PropSheet_GetCurrentPageHwnd(HWND sheet) {
    return reinterpret_cast<HWND>(SendMessage(sheet, PSM_GETCURRENTPAGEHWND, 0, 0));
}
inline BOOL PropSheet_IsDialogMessage(HWND sheet, MSG* message) {
    return SendMessage(sheet, PSM_ISDIALOGMESSAGE, 0, message) != 0;
}

// ---- What the pages are told, from the sheet's window

constexpr UINT PSN_SETACTIVE = static_cast<UINT>(-200);   ///< 0 accepts, -1 goes on to the next page, else a page's id
constexpr UINT PSN_KILLACTIVE = static_cast<UINT>(-201);  ///< nonzero: the page stays
constexpr UINT PSN_APPLY = static_cast<UINT>(-202);       ///< PSNRET_NOERROR, or the sheet stays open
constexpr UINT PSN_RESET = static_cast<UINT>(-203);
constexpr UINT PSN_WIZBACK = static_cast<UINT>(-206);    ///< 0 goes, -1 stays, else the template id of the page to show
constexpr UINT PSN_WIZNEXT = static_cast<UINT>(-207);    ///< likewise
constexpr UINT PSN_WIZFINISH = static_cast<UINT>(-208);  ///< nonzero: the wizard stays open
constexpr LONG_PTR PSNRET_NOERROR = 0;
constexpr LONG_PTR PSNRET_INVALID = 1;               ///< the page that refuses comes to the front
constexpr LONG_PTR PSNRET_INVALID_NOCHANGEPAGE = 2;  ///< the page in front stays there
struct PSHNOTIFY {
    NMHDR hdr;
    LPARAM lParam;  ///< of PSN_APPLY and PSN_RESET: whether the sheet closes
};
