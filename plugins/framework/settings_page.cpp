#include "plugins/framework/settings_page.h"

#include <algorithm>
#include <vector>

#include "kernel/runtime/lang_windows.h"
#include "kernel/runtime/path.h"
#include "kernel/ui/help_files.h"
#include "kernel/ui/ui_cursors.h"
#include "platform/base/module.h"
#include "platform/base/text.h"
#include "platform/com/com.h"
#include "platform/controls/button.h"
#include "platform/controls/combo_box.h"
#include "platform/controls/edit.h"
#include "platform/filters/filter.h"

namespace {

constexpr SIZE UsualSize{300, 150};

void SetControlParent(HWND window, bool isParent) {
    const LONG_PTR style = GetWindowLong(window, GWL_EXSTYLE) & ~LONG_PTR{WS_EX_CONTROLPARENT};
    SetWindowLong(window, GWL_EXSTYLE, isParent ? style | WS_EX_CONTROLPARENT : style);
}

/// Buttons that only do something leave the settings alone.
bool IsEdit(WORD notice, HWND control) {
    if (notice == BN_CLICKED) return (GetWindowLong(control, GWL_STYLE) & 0x0F) > BS_DEFPUSHBUTTON;
    return notice == EN_CHANGE || notice == CBN_SELCHANGE || notice == CBN_EDITCHANGE;
}

}  // namespace

SettingsPageBase::~SettingsPageBase() {
    if (window_) DestroyWindow(window_);
}

void* SettingsPageBase::FindInterface(REFIID iid) {
    return iid == IID_IPropertyPage ? static_cast<IPropertyPage*>(this) : ComObject::FindInterface(iid);
}

HRESULT SettingsPageBase::SetPageSite(IPropertyPageSite* site) {
    if (static_cast<bool>(site_) == (site != nullptr)) return E_UNEXPECTED;
    site_ = ComPtr(site);
    return S_OK;
}

HRESULT SettingsPageBase::SetObjects(ULONG count, IUnknown** objects) {
    if (count > 1) return E_UNEXPECTED;
    if (count == 1 && (!objects || !objects[0])) return E_POINTER;
    settings_ = {};
    class_.Reset();
    if (count == 0) return S_OK;
    class_ = ComPtr(objects[0]).As<IQvRenderFileClass>();
    return class_ ? Refresh() : E_NOINTERFACE;
}

HRESULT SettingsPageBase::SetPageValues(DWORD_PTR value1, DWORD_PTR value2, DWORD_PTR value3, DWORD_PTR value4,
                                        DWORD_PTR value5) {
    values_ = {value1, value2, value3, value4, value5};
    return S_OK;
}

HRESULT SettingsPageBase::Refresh() {
    if (!class_) return E_UNEXPECTED;
    settings_ = {};
    ComPtr<IUnknown> site;
    class_->GetSite(site.Out());
    auto host = site.As<IQvRenderSettings>();
    if (!host) return E_NOINTERFACE;
    QVRENDER_SETTINGS* record = nullptr;
    HRESULT hr = class_->GetSettings(&record);
    if (FAILED(hr)) return hr;
    settings_ = HostSettings(std::move(host), record);
    if (hr = OnReload(); FAILED(hr)) return hr;
    if (window_) FillAnew();
    return S_OK;
}

/// Controls tell of their new values as if the user had typed them.
void SettingsPageBase::FillAnew() {
    isFilling_ = true;
    Fill();
    isFilling_ = isChanged_ = false;
}

HRESULT SettingsPageBase::Activate(HWND parent, const RECT* rectangle, BOOL) {
    if (!rectangle) return E_POINTER;
    if (!class_ || window_) return E_UNEXPECTED;
    window_ = QvCreateDialogParam(PlugInLanguage(), MAKEINTRESOURCE(dialog_), parent, DialogProcedure,
                                  reinterpret_cast<LPARAM>(this));
    if (!window_) return E_OUTOFMEMORY;
    SetControlParent(window_, true);
    HRESULT hr = OnActivate();
    if (SUCCEEDED(hr)) hr = Refresh();
    if (FAILED(hr)) {
        DestroyWindow(window_);
        return hr;
    }
    Move(rectangle);
    return Show(SW_SHOWNORMAL);
}

HRESULT SettingsPageBase::Deactivate() {
    if (!window_) return E_UNEXPECTED;
    SetControlParent(window_, false);
    const HRESULT hr = settings_ ? Read() : S_OK;
    DestroyWindow(window_);
    return hr;
}

HRESULT SettingsPageBase::Show(UINT command) {
    if (!window_) return E_UNEXPECTED;
    if (command != SW_HIDE && command != SW_SHOWNORMAL && command != SW_SHOW) return E_INVALIDARG;
    ShowWindow(window_, static_cast<int>(command));
    InvalidateRect(window_, nullptr, TRUE);
    return S_OK;
}

HRESULT SettingsPageBase::Move(const RECT* rectangle) {
    if (!rectangle) return E_POINTER;
    if (!window_) return E_UNEXPECTED;
    MoveWindow(window_, rectangle->left, rectangle->top, rectangle->right - rectangle->left,
               rectangle->bottom - rectangle->top, TRUE);
    return S_OK;
}

HRESULT SettingsPageBase::GetPageInfo(PROPPAGEINFO* information) {
    if (!information) return E_POINTER;
    *information = {.cb = sizeof *information, .size = UsualSize};
    const auto ignore = [](HWND, UINT, WPARAM, LPARAM) -> INT_PTR { return FALSE; };
    if (!QvGetDialogSize(PlugInLanguage(), dialog_, ignore, 0, &information->size)) information->size = UsualSize;
    information->pszTitle = CopiedText(WidePlugInText(title_));
    information->pszHelpFile = CopiedText(ToWide(FolderPart(ModulePath(PlugInModule())) + helpFile_));
    if (information->pszTitle && information->pszHelpFile) return S_OK;
    CoTaskMemFree(information->pszTitle);
    CoTaskMemFree(information->pszHelpFile);
    information->pszTitle = information->pszHelpFile = nullptr;
    return E_OUTOFMEMORY;
}

HRESULT SettingsPageBase::Apply() {
    if (!class_ || !settings_) return E_UNEXPECTED;
    if (!isChanged_) return S_OK;
    HRESULT hr = window_ ? Read() : S_OK;
    if (SUCCEEDED(hr)) hr = OnApply();
    if (SUCCEEDED(hr)) hr = class_->SetSettings(settings_.get());
    if (SUCCEEDED(hr)) isChanged_ = false;
    return hr;
}

void SettingsPageBase::TakeCommand(WORD id, WORD notice, HWND control) {
    if (!settings_ || isFilling_) return;
    if (IsEdit(notice, control)) isChanged_ = true;
    OnCommand(id, notice);
}

/// About one control; a request without any closes what is shown.
BOOL SettingsPageBase::ShowHelp(const HELPINFO* request) const {
    char book[MAX_PATH_UTF8]{};
    QvHelp_CreateHelpFilePathEX(QVHELP_WINHELP, PlugInModule(), book, sizeof book);
    if (!request) return WinHelp(window_, book, HELP_QUIT, 0);
    if (help_.empty() || request->iContextType != HELPINFO_WINDOW) return FALSE;
    std::vector<DWORD> table;
    for (const auto& [control, text] : help_) table.insert(table.end(), {static_cast<DWORD>(control), text});
    table.push_back(0);
    QvHelp_ContextPopupHelp(QVHELP_WINHELP, static_cast<HWND>(request->hItemHandle), 0, request->iCtrlId, table.data(),
                            book);
    return TRUE;
}

INT_PTR SettingsPageBase::DialogProcedure(HWND dialog, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_INITDIALOG) {
        SetWindowLong(dialog, DWL_USER, lParam);
        return FALSE;  // the focus stays with the host
    }
    auto* const self = reinterpret_cast<SettingsPageBase*>(GetWindowLong(dialog, DWL_USER));
    if (!self) return FALSE;
    switch (message) {
        case WM_COMMAND:
            self->TakeCommand(LOWORD(wParam), HIWORD(wParam), reinterpret_cast<HWND>(lParam));
            return TRUE;
        case WM_HELP:
            return self->ShowHelp(reinterpret_cast<const HELPINFO*>(lParam));
        case WM_DESTROY:
            self->OnDeactivate();
            self->window_ = nullptr;
            return TRUE;
        default:
            return self->OnMessage(message, wParam, lParam);
    }
}

// ---- Controls

std::string SettingsPageBase::TextOf(int control) const {
    char text[1024];
    GetDlgItemText(window_, control, text, sizeof text);
    return text;
}

void SettingsPageBase::LimitText(int edit, WPARAM characters) const {
    SendDlgItemMessage(window_, edit, EM_LIMITTEXT, characters, 0);
}

DWORD SettingsPageBase::NumberOf(int edit, DWORD lowest, DWORD highest) const {
    return std::clamp<DWORD>(GetDlgItemInt(window_, edit, nullptr, FALSE), lowest, highest);
}

void SettingsPageBase::KeepInRange(int edit, DWORD lowest, DWORD highest, DWORD usual) const {
    BOOL isNumber = FALSE;
    const DWORD number = GetDlgItemInt(window_, edit, &isNumber, FALSE);
    const DWORD kept = isNumber ? std::clamp(number, lowest, highest) : usual;
    if (!isNumber || kept != number) SetDlgItemInt(window_, edit, kept, FALSE);
}

void SettingsPageBase::EmptyBox(int box) const { SendDlgItemMessage(window_, box, CB_RESETCONTENT, 0, 0); }

void SettingsPageBase::AddItem(int box, const std::string& text, DWORD data) const {
    const LRESULT item = SendDlgItemMessage(window_, box, CB_ADDSTRING, 0, text.c_str());
    SendDlgItemMessage(window_, box, CB_SETITEMDATA, static_cast<WPARAM>(item), static_cast<LPARAM>(data));
}

DWORD SettingsPageBase::ChosenData(int box) const {
    const LRESULT item = SendDlgItemMessage(window_, box, CB_GETCURSEL, 0, 0);
    return static_cast<DWORD>(SendDlgItemMessage(window_, box, CB_GETITEMDATA, static_cast<WPARAM>(item), 0));
}

/// The first item when none has it.
void SettingsPageBase::ChooseData(int box, DWORD data) const {
    WPARAM item = static_cast<WPARAM>(SendDlgItemMessage(window_, box, CB_GETCOUNT, 0, 0));
    while (item > 0 && static_cast<DWORD>(SendDlgItemMessage(window_, box, CB_GETITEMDATA, item, 0)) != data) --item;
    SendDlgItemMessage(window_, box, CB_SETCURSEL, item, 0);
}

void SettingsPageBase::Enable(int control, bool isEnabled) const {
    EnableWindow(GetDlgItem(window_, control), isEnabled);
}
