#include "plugins/quicktime/install_notice.h"

#include <atomic>

#include "kernel/controls/static_control.h"
#include "kernel/runtime/lang_windows.h"
#include "kernel/ui/web_links.h"
#include "kernel/ui/window_tools.h"
#include "platform/controls/button.h"
#include "plugins/framework/server.h"
#include "plugins/quicktime/page_ids.h"

namespace {

constexpr LONG EnabledPreference = 10007;
constexpr LONG ShownPreference = 10008;
constexpr UINT OneThirdDown = 0x8001;

std::atomic<bool> wasShown = false;

}  // namespace

BOOL CQTInstallNotice::IsEnabled() { return site_ ? site_->GetMetricBool(EnabledPreference, TRUE) : TRUE; }

BOOL CQTInstallNotice::IsFirstTime() { return !wasShown && !(site_ && site_->GetMetricBool(ShownPreference, FALSE)); }

BOOL CQTInstallNotice::NotShownThisProcess() { return !wasShown; }

BOOL CQTInstallNotice::Show(HWND parent, BOOL offerCheckBox) {
    wasShown = true;
    offersCheckBox_ = offerCheckBox;
    if (site_) site_->SetMetric(ShownPreference, 1);
    QvDialogBoxParam(PlugInLanguage(), MAKEINTRESOURCE(NoticeDialog), parent, DialogProcedure,
                     reinterpret_cast<LPARAM>(this));
    return S_OK;
}

INT_PTR CQTInstallNotice::DialogProcedure(HWND dialog, UINT message, WPARAM wParam, LPARAM lParam) {
    switch (message) {
        case WM_INITDIALOG: {
            SetWindowLong(dialog, DWL_USER, lParam);
            SendDlgItemMessage(dialog, NoticePicture, QVSTM_LOADBITMAP, reinterpret_cast<WPARAM>(PlugInModule()),
                               MAKEINTRESOURCE(MoviePicture));
            QvWndCenter(dialog, nullptr, nullptr, OneThirdDown);
            if (!reinterpret_cast<CQTInstallNotice*>(lParam)->offersCheckBox_)
                ShowWindow(GetDlgItem(dialog, NoticeCheck), SW_HIDE);
            return TRUE;
        }
        case WM_NOTIFY: {
            const auto& notice = *reinterpret_cast<const NMHDR*>(lParam);
            if (notice.idFrom != NoticeLink || static_cast<int>(notice.code) != QVSTN_CLICK) return FALSE;
            char address[100];
            GetDlgItemText(dialog, NoticeLink, address, sizeof address);
            Internet_BrowseWebPage(dialog, reinterpret_cast<UINT_PTR>(address));
            return TRUE;
        }
        case WM_COMMAND: {
            if (LOWORD(wParam) != IDOK && LOWORD(wParam) != IDCANCEL) return FALSE;
            const auto& self = *reinterpret_cast<CQTInstallNotice*>(GetWindowLong(dialog, DWL_USER));
            if (LOWORD(wParam) == IDOK && self.site_)
                self.site_->SetMetric(EnabledPreference, !IsDlgButtonChecked(dialog, NoticeCheck));
            EndDialog(dialog, LOWORD(wParam));
            return TRUE;
        }
        default:
            return FALSE;
    }
}
