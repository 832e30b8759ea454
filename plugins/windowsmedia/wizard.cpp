#include "plugins/windowsmedia/wizard.h"

#include <new>
#include <string>

#include "kernel/controls/trackbar.h"
#include "kernel/runtime/lang_windows.h"
#include "kernel/ui/msgbox.h"
#include "kernel/ui/window_tools.h"
#include "platform/base/text.h"
#include "platform/controls/button.h"
#include "platform/controls/combo_box.h"
#include "plugins/framework/server.h"
#include "plugins/windowsmedia/codec_lists.h"
#include "plugins/windowsmedia/page_ids.h"

namespace {

constexpr UINT TitleText = 288;
constexpr UINT NameWantedText = 61295;
constexpr UINT CenterFlags = 0x8001;
constexpr DWORD Rates[] = {8000, 11025, 22050, 44100};

/// A page of the wizard. Answers go to the sheet.
struct Page {
    HWND window;
    CEncodeWizard& wizard;

    HWND Item(int id) const { return GetDlgItem(window, id); }
    BOOL Answer(LONG_PTR answer) const {
        SetWindowLong(window, DWL_MSGRESULT, answer);
        return TRUE;
    }
    BOOL GoTo(UINT dialog) const { return Answer(static_cast<LONG_PTR>(dialog)); }
    void ShowButtons(LPARAM buttons) const { PropSheet_SetWizButtons(GetParent(window), buttons); }
};

std::string TextOf(HWND window) {
    std::string text(static_cast<std::size_t>(GetWindowTextLength(window)) + 1, '\0');
    text.resize(static_cast<std::size_t>(GetWindowText(window, text.data(), static_cast<int>(text.size()))));
    return text;
}

void ChooseRate(const Page& page) {
    const HWND box = page.Item(ResampleBox);
    for (const DWORD rate : Rates) SendMessage(box, CB_ADDSTRING, 0, std::to_string(rate).c_str());
    WPARAM chosen = std::size(Rates) - 1;
    for (WPARAM i = 0; i < std::size(Rates); ++i)
        if (Rates[i] == page.wizard.resampleRate) chosen = i;
    SendMessage(box, CB_SETCURSEL, chosen, 0);
    CheckDlgButton(page.window, ResampleCheck, page.wizard.resampleRate != 0);
}

void EnableRate(const Page& page) {
    for (const int id : {ResampleLabel, ResampleBox})
        EnableWindow(page.Item(id), IsDlgButtonChecked(page.window, ResampleCheck));
}

void ShowFormats(const Page& page) {
    const HWND codecs = page.Item(FormatBox), formats = page.Item(AttributesBox);
    const LRESULT chosen = SendMessage(codecs, CB_GETCURSEL, 0, 0);
    const LRESULT tag = SendMessage(codecs, CB_GETITEMDATA, static_cast<WPARAM>(chosen), 0);
    WmCodec_FillAudioFormatCombo(formats, static_cast<WORD>(tag));
    SendMessage(formats, CB_SETCURSEL, 0, 0);
}

void Initialize(const Page& page, UINT dialog) {
    if (page.wizard.Font())
        for (HWND child = GetWindow(page.window, GW_CHILD); child; child = GetWindow(child, GW_HWNDNEXT))
            SendMessage(child, WM_SETFONT, reinterpret_cast<WPARAM>(page.wizard.Font()), TRUE);
    const QVASF3_TEMPLATE_INFO* const information = page.wizard.Information();
    switch (dialog) {
        case WizardNameDialog:
            SetDlgItemText(page.window, WizardNameEdit, information ? information->name : "");
            if (information && information->description)
                SetDlgItemText(page.window, WizardDescriptionEdit, information->description);
            QvWndCenter(GetParent(page.window), nullptr, nullptr, CenterFlags);
            break;
        case WizardRatesDialog:
            CheckRadioButton(page.window, ManyRatesButton, OneRateButton,
                             page.wizard.hasManyRates ? ManyRatesButton : OneRateButton);
            break;
        case WizardBandsDialog: {
            constexpr std::pair<int, const char*> UsualRates[] = {{ModemEdit, "22 K"},
                                                                  {FastModemEdit, "32 K"},
                                                                  {IsdnEdit, "64 K"},
                                                                  {BroadbandEdit, "128 K"},
                                                                  {LanEdit, "500 K"}};
            for (const auto& [edit, rate] : UsualRates) SetDlgItemText(page.window, edit, rate);
            for (const int check : {ModemCheck, FastModemCheck}) CheckDlgButton(page.window, check, TRUE);
            break;
        }
        case WizardNetworkDialog:
            CheckRadioButton(page.window, FirstNetworkButton, FirstNetworkButton + 4, FirstNetworkButton + 1);
            break;
        case WizardSoundDialog:
            WmCodec_FillCodecCombo(page.Item(FormatBox), WMCodecKind::Sound);
            SendMessage(page.Item(FormatBox), CB_SETCURSEL, 0, 0);
            ShowFormats(page);
            break;
        case WizardResampleDialog:
            ChooseRate(page);
            EnableRate(page);
            break;
        case WizardVideoDialog:
            WmCodec_FillCodecCombo(page.Item(FormatBox), WMCodecKind::Video);
            SendMessage(page.Item(FormatBox), CB_SETCURSEL, 0, 0);
            CheckDlgButton(page.window, StoreVideoCheck, page.wizard.storesVideo != 0);
            break;
        case WizardPicturesDialog:
            SetDlgItemInt(page.window, WidthEdit, 320, FALSE);
            SetDlgItemInt(page.window, HeightEdit, 240, FALSE);
            SendMessage(page.Item(QualityBar), QVTBM_SETRANGE, 0, MAKELPARAM(0, 100));
            break;
        default:
            break;
    }
}

void ShowButtons(const Page& page, UINT dialog) {
    const auto ends = [&](bool isLast) { page.ShowButtons(PSWIZB_BACK | (isLast ? PSWIZB_FINISH : PSWIZB_NEXT)); };
    switch (dialog) {
        case WizardNameDialog:
            return page.ShowButtons(PSWIZB_NEXT);
        case WizardResampleDialog:
            return ends(!page.wizard.HasVideo());
        case WizardVideoDialog:
            return ends(!IsDlgButtonChecked(page.window, StoreVideoCheck));
        default:
            return ends(dialog == WizardPicturesDialog);
    }
}

/// What the page was asked for goes into the wizard.
void Store(const Page& page, UINT dialog) {
    if (dialog == WizardRatesDialog) page.wizard.hasManyRates = IsDlgButtonChecked(page.window, ManyRatesButton);
    if (dialog == WizardVideoDialog) page.wizard.storesVideo = IsDlgButtonChecked(page.window, StoreVideoCheck);
    if (dialog != WizardResampleDialog) return;
    const LRESULT chosen = SendMessage(page.Item(ResampleBox), CB_GETCURSEL, 0, 0);
    const bool isUsed = IsDlgButtonChecked(page.window, ResampleCheck) && chosen >= 0;
    page.wizard.resampleRate = isUsed ? Rates[chosen] : 0;
}

BOOL LeaveName(const Page& page) {
    const std::string name = TextOf(page.Item(WizardNameEdit));
    if (name.find_first_not_of(' ') == std::string::npos) {
        QvMsgBoxId(PlugInLanguage(), page.window, MB_ICONINFORMATION, NameWantedText);
        return page.Answer(-1);
    }
    if (QVASF3_TEMPLATE_INFO* const information = page.wizard.Information()) {
        lstrcpyn(information->name, name.c_str(), static_cast<int>(sizeof information->name));
        if (information->description)
            lstrcpyn(information->description, TextOf(page.Item(WizardDescriptionEdit)).c_str(),
                     static_cast<int>(information->descriptionSize));
    }
    return page.Answer(0);
}

/// Either the bands or the one bandwidth is asked for.
BOOL Leave(const Page& page, UINT dialog, bool isForward) {
    const bool hasMany = page.wizard.hasManyRates != 0;
    if (isForward && dialog == WizardNameDialog) return LeaveName(page);
    if (isForward && dialog == WizardRatesDialog) return page.GoTo(hasMany ? WizardBandsDialog : WizardNetworkDialog);
    if (isForward && dialog == WizardBandsDialog) return page.GoTo(WizardSoundDialog);
    if (!isForward && dialog == WizardNetworkDialog) return page.GoTo(WizardRatesDialog);
    if (!isForward && dialog == WizardSoundDialog) return page.GoTo(hasMany ? WizardBandsDialog : WizardNetworkDialog);
    return page.Answer(0);
}

BOOL TakeNotice(const Page& page, UINT dialog, const NMHDR& notice) {
    switch (notice.code) {
        case PSN_SETACTIVE:
            ShowButtons(page, dialog);
            return page.Answer(0);
        case PSN_WIZBACK:
        case PSN_WIZNEXT:
            Store(page, dialog);
            return Leave(page, dialog, notice.code == PSN_WIZNEXT);
        case PSN_WIZFINISH:
            Store(page, dialog);
            return page.Answer(0);
        default:
            return FALSE;
    }
}

template <UINT Dialog>
INT_PTR PageProcedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_INITDIALOG) {
        const LPARAM wizard = reinterpret_cast<const PROPSHEETPAGE*>(lParam)->lParam;
        SetWindowLong(window, DWL_USER, wizard);
        Initialize({window, *reinterpret_cast<CEncodeWizard*>(wizard)}, Dialog);
        return TRUE;
    }
    auto* const wizard = reinterpret_cast<CEncodeWizard*>(GetWindowLong(window, DWL_USER));
    if (!wizard) return FALSE;
    const Page page{window, *wizard};
    if (message == WM_NOTIFY) return TakeNotice(page, Dialog, *reinterpret_cast<const NMHDR*>(lParam));
    if (message != WM_COMMAND) return FALSE;
    if (LOWORD(wParam) == ResampleCheck) EnableRate(page);
    if (LOWORD(wParam) == StoreVideoCheck) ShowButtons(page, Dialog);
    if (Dialog == WizardSoundDialog && LOWORD(wParam) == FormatBox && HIWORD(wParam) == CBN_SELCHANGE)
        ShowFormats(page);
    return FALSE;
}

INT_PTR ChooserProcedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_INITDIALOG) {
        SetWindowLong(window, DWL_USER, lParam);
        return TRUE;
    }
    auto* const wizard = reinterpret_cast<CEncodeWizard*>(GetWindowLong(window, DWL_USER));
    if (!wizard) return FALSE;
    if (message == WM_DESTROY) {
        SetWindowLong(window, DWL_USER, 0);
        wizard->Destroy(1);
        return TRUE;
    }
    if (message != WM_COMMAND || (LOWORD(wParam) != CustomButton && LOWORD(wParam) != EditButton)) return FALSE;
    QVASF3_PARAMS params{};
    QVASF3_TEMPLATE_INFO information{};
    wizard->DoEncodeWizard(&params, &information);
    return TRUE;
}

}  // namespace

CEncodeWizard::CEncodeWizard(HWND parent, BOOL hasVideo) : parent_(parent), hasVideo_(static_cast<DWORD>(hasVideo)) {}
// Not in the class: callers have its table of functions in this library alone.
CEncodeWizard::CEncodeWizard(const CEncodeWizard& other) = default;
CEncodeWizard& CEncodeWizard::operator=(const CEncodeWizard& other) = default;

void CEncodeWizard::Destroy(DWORD freesMemory) {
    if (freesMemory) delete this;
}

HRESULT CEncodeWizard::MatchTemplate(void*, LONG* index) {
    if (!index) return E_FAIL;
    *index = -1;
    return S_OK;
}

BOOL CEncodeWizard::Initialize() { return TRUE; }

HRESULT CEncodeWizard::DoEncodeWizard(QVASF3_PARAMS* params, QVASF3_TEMPLATE_INFO* information) {
    if (params)
        params_ = *params;
    else
        Initialize();
    information_ = information;
    const std::string title = PlugInText(TitleText);
    PROPSHEETPAGE pages[8];
    PROPSHEETPAGE* next = pages;
    const auto add = [&](UINT dialog, DLGPROC procedure) {
        FillInPropertyPage(next++, dialog, title.c_str(), procedure);
    };
    add(WizardNameDialog, PageProcedure<WizardNameDialog>);
    add(WizardRatesDialog, PageProcedure<WizardRatesDialog>);
    add(WizardBandsDialog, PageProcedure<WizardBandsDialog>);
    add(WizardNetworkDialog, PageProcedure<WizardNetworkDialog>);
    add(WizardSoundDialog, PageProcedure<WizardSoundDialog>);
    add(WizardResampleDialog, PageProcedure<WizardResampleDialog>);
    add(WizardVideoDialog, PageProcedure<WizardVideoDialog>);
    add(WizardPicturesDialog, PageProcedure<WizardPicturesDialog>);
    const PROPSHEETHEADER sheet{.dwSize = sizeof sheet,
                                .dwFlags = PSH_PROPSHEETPAGE | PSH_WIZARD,
                                .hwndParent = parent_,
                                .hInstance = PlugInModule(),
                                .pszCaption = title.c_str(),
                                .nPages = static_cast<UINT>(next - pages),
                                .nStartPage = 0,
                                .ppsp = pages};
    const bool isDone = PropertySheet(&sheet) > 0;
    information_ = nullptr;
    if (isDone && params) *params = params_;
    return isDone ? S_OK : E_FAIL;
}

void CEncodeWizard::GetParams(QVASF3_PARAMS* params) const { *params = params_; }
HRESULT CEncodeWizard::SetInfo(void*) { return S_OK; }
void CEncodeWizard::SetFont(HFONT font) { font_ = font; }

void CEncodeWizard::FillInPropertyPage(PROPSHEETPAGE* page, UINT dialog, LPCSTR title, DLGPROC procedure) {
    *page = {};
    page->dwSize = sizeof *page;
    page->dwFlags = PSP_USETITLE | PSP_HASHELP;
    page->hInstance = PlugInModule();
    page->pszTemplate = MAKEINTRESOURCE(dialog);
    page->pszTitle = title;
    page->pfnDlgProc = procedure;
    page->lParam = reinterpret_cast<LPARAM>(this);
}

HRESULT QvWMF_CreateTemplateDlg(HWND parent, const RECT* rectangle, void*, HWND* window) {
    *window = nullptr;
    auto* const wizard = new (std::nothrow) CEncodeWizard(parent, TRUE);
    if (!wizard) return S_OK;
    *window = QvCreateDialogParam(PlugInLanguage(), MAKEINTRESOURCE(ChooserDialog), parent, ChooserProcedure,
                                  reinterpret_cast<LPARAM>(wizard));
    if (!*window) {
        wizard->Destroy(1);
        return S_OK;
    }
    MoveWindow(*window, rectangle->left, rectangle->top, rectangle->right - rectangle->left,
               rectangle->bottom - rectangle->top, TRUE);
    ShowWindow(*window, SW_SHOW);
    return S_OK;
}
