#include "plugins/effects/about_box.h"

#include "kernel/controls/static_control.h"
#include "kernel/runtime/lang_windows.h"
#include "kernel/ui/ui_resources.h"
#include "kernel/ui/web_links.h"
#include "kernel/ui/window_tools.h"
#include "platform/base/text.h"
#include "plugins/effects/logo_control.h"
#include "plugins/effects/pack.h"
#include "plugins/effects/pack_texts.h"

namespace {

constexpr int AboutDialog = 710;
constexpr int WebLink = 8, Name = 711, Version = 712, Notice = 713, LegalNotice = 718;

std::string WithPackName(UINT format) {
    char text[256];
    FormatBounded(text, sizeof text, PackText(format), PackName);
    return text;
}

void Fill(HWND dialog) {
    QvWndCenter(dialog, GetParent(dialog), nullptr, QVCENTER_ONETHIRD);
    SetWindowText(dialog, WithPackName(TEXT_ABOUTCAPTION).c_str());
    SendDlgItemMessage(dialog, Name, WM_SETFONT, reinterpret_cast<WPARAM>(QvGetUIFont(QVFONT_UIBOLD)), FALSE);
    SetDlgItemText(dialog, Name, WithPackName(TEXT_PACKNAME).c_str());
    SetDlgItemText(dialog, Version, "Version 1.0f (Build 214)");
    SetDlgItemText(dialog, Notice, "Copyright Quorvane. All rights reserved.");
    SetDlgItemText(dialog, LegalNotice, PackText(TEXT_LEGALNOTICE));
    ShowWindow(GetDlgItem(dialog, WebLink), SW_HIDE);
}

INT_PTR Procedure(HWND dialog, UINT message, WPARAM wParam, LPARAM lParam) {
    switch (message) {
        case WM_INITDIALOG:
            Fill(dialog);
            return TRUE;
        case QVLOGON_CLICK:
            Internet_BrowseWebPage(dialog, WEBPAGE_HOME);
            return TRUE;
        case WM_NOTIFY: {
            const auto& notice = *reinterpret_cast<const NMHDR*>(lParam);
            if (notice.idFrom != WebLink || static_cast<int>(notice.code) != QVSTN_CLICK) return FALSE;
            Internet_BrowseWebPage(dialog, WEBPAGE_HOME);
            return TRUE;
        }
        case WM_COMMAND:
            if (LOWORD(wParam) != IDOK && LOWORD(wParam) != IDCANCEL) return FALSE;
            EndDialog(dialog, LOWORD(wParam) == IDOK);
            return TRUE;
        default:
            return FALSE;
    }
}

}  // namespace

BOOL ShowPackAbout(HWND owner) {
    return QvDialogBoxParam(PlugInLanguage(), MAKEINTRESOURCE(AboutDialog), owner, Procedure, 0) == TRUE;
}
