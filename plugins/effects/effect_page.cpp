#include "plugins/effects/effect_page.h"

#include "kernel/fxchain/effect_interfaces.h"
#include "kernel/ui/help_files.h"
#include "platform/base/text.h"
#include "platform/com/com.h"
#include "platform/controls/edit.h"
#include "platform/filters/graph.h"
#include "platform/window/menu.h"
#include "plugins/effects/about_box.h"
#include "plugins/effects/effect_settings.h"
#include "plugins/effects/logo_control.h"
#include "plugins/effects/pack.h"
#include "plugins/effects/pack_texts.h"

namespace {

constexpr int LogoControl = 2;
constexpr WORD ChangeNotice = 32700;

constexpr int FirstPreset = 40500, LastPreset = 40999;
constexpr int HelpCommand = 41000, AboutCommand = 41001;

constexpr std::u16string_view MakerPrefix = u"Quorvane ";
constexpr std::size_t HelpPathCharacters = 520;

std::string ShortName(const CLSID& effect) {
    const FILTERSETUP* setup = SetupOfEffect(effect);
    std::u16string_view name = setup ? setup->strName : u"";
    const bool hasPrefix = EqualNoCase(FromWide(name.substr(0, MakerPrefix.size())), FromWide(MakerPrefix));
    return FromWide(hasPrefix ? name.substr(MakerPrefix.size()) : name);
}

/// The module's help of a kind, which calls that name no file use from now on.
std::string UseHelp(int kind) {
    char path[MAX_PATH_UTF8] = "";
    QvHelp_CreateHelpFilePathEX(kind, PlugInModule(), path, sizeof path);
    QvHelp_SetHelpFilePath(kind, path);
    return path;
}

}  // namespace

EffectPage::EffectPage(int dialog, UINT title, const CLSID& effect, const DWORD* help)
    : DialogPage(PlugInModule(), dialog, title), effectId_(effect), help_(help) {}

HRESULT EffectPage::GetPageInfo(PROPPAGEINFO* information) {
    const HRESULT hr = DialogPage::GetPageInfo(information);
    if (FAILED(hr)) return hr;
    UseHelp(QVHELP_WINHELP);
    const std::string help = UseHelp(QVHELP_HTMLHELP);
    information->pszHelpFile = static_cast<LPWSTR>(CoTaskMemAlloc(HelpPathCharacters * sizeof(WCHAR)));
    if (!information->pszHelpFile) return E_OUTOFMEMORY;
    lstrcpynW(information->pszHelpFile, ToWide(help).c_str(), HelpPathCharacters);
    return S_OK;
}

// ---- The effect

HRESULT EffectPage::OnConnect(IUnknown& effect) {
    effect_ = ComPtr(&effect);
    if (!Window()) return S_OK;
    Listen(Window(), ChangeNotice);
    ShowSettings(Window());
    return S_OK;
}

HRESULT EffectPage::OnDisconnect() {
    if (!IsConnected()) return E_UNEXPECTED;
    if (Window()) Listen(Window(), 0);
    effect_.Reset();
    return S_OK;
}

HRESULT EffectPage::OnActivate() {
    SetWindowLong(Window(), GWL_EXSTYLE, GetWindowLong(Window(), GWL_EXSTYLE) | WS_EX_CONTROLPARENT);
    return S_OK;
}

/// What was typed last counts, also when the page closes below it.
HRESULT EffectPage::OnDeactivate() {
    const HWND focus = GetFocus();
    if (focus && IsChild(Window(), focus)) OnCommand(Window(), GetDlgCtrlID(focus), EN_KILLFOCUS);
    SetWindowLong(Window(), GWL_EXSTYLE, GetWindowLong(Window(), GWL_EXSTYLE) & ~LONG_PTR{WS_EX_CONTROLPARENT});
    return S_OK;
}

// ---- The window

INT_PTR EffectPage::OnMessage(HWND page, UINT message, WPARAM wParam, LPARAM lParam) {
    switch (message) {
        case WM_INITDIALOG:
            SetUp(page);
            return TRUE;
        case WM_COMMAND:
            return OnCommand(page, LOWORD(wParam), HIWORD(wParam));
        case WM_HSCROLL:
        case WM_VSCROLL:
            return OnScroll(page, reinterpret_cast<HWND>(lParam), message, wParam);
        case WM_CONTEXTMENU:
            ShowMenu(page, {static_cast<short>(LOWORD(lParam)), static_cast<short>(HIWORD(lParam))});
            return TRUE;
        case WM_HELP:
            ShowControlHelp(*reinterpret_cast<const HELPINFO*>(lParam));
            return TRUE;
        case WM_DESTROY:
            if (IsConnected()) Listen(page, 0);
            return FALSE;
        default:
            return FALSE;
    }
}

void EffectPage::SetUp(HWND page) {
    const HWND logo = GetDlgItem(page, LogoControl);
    SendMessage(logo, QVLOGOM_CLEARBUTTONS, 0, 0);
    SendMessage(logo, QVLOGOM_ADDBUTTON, AboutCommand, "About");
    SendMessage(logo, QVLOGOM_ADDBUTTON, HelpCommand, "?");
    SetWindowText(logo, ShortName(effectId_).c_str());
    for (const auto& control : controls_) control->SetUp(page);
    if (!IsConnected()) return;
    Listen(page, ChangeNotice);
    ShowSettings(page);
}

void EffectPage::ShowSettings(HWND page) {
    if (!IsConnected()) return;
    Adapt(page);
    for (const auto& control : controls_) control->Show(page);
}

bool EffectPage::OnCommand(HWND page, int id, WORD notice) {
    if (id == HelpCommand) {
        QvHelp_ContextHelp(QVHELP_HTMLHELP, page, 0, HH_DISPLAY_TOPIC, nullptr);
        return true;
    }
    if (id == AboutCommand) {
        ShowPackAbout(page);
        return true;
    }
    if (!IsConnected()) return false;
    if (id >= FirstPreset && id <= LastPreset) {
        SelectPreset(page, id - FirstPreset + 1);
        return true;
    }
    bool isChanged = id == ChangeNotice;
    for (const auto& control : controls_) isChanged = isChanged || control->OnCommand(page, id, notice);
    if (isChanged) ShowSettings(page);
    return isChanged;
}

bool EffectPage::OnScroll(HWND page, HWND slider, UINT message, WPARAM wParam) {
    if (!IsConnected()) return false;
    for (const auto& control : controls_) {
        if (!control->OnScroll(page, slider, message, wParam)) continue;
        ShowSettings(page);
        return true;
    }
    return false;
}

// ---- Menu and help

void EffectPage::ShowMenu(HWND page, POINT point) {
    if (point.x < 0 || point.y < 0) {  // by the keyboard
        RECT area;
        GetWindowRect(page, &area);
        point = {(area.left + area.right) / 2, area.top + (area.bottom - area.top) / 4};
    }
    const HMENU menu = CreatePopupMenu();
    AppendMenu(menu, MF_POPUP, reinterpret_cast<UINT_PTR>(MakePresetMenu()), PackText(TEXT_PRESETS));
    AppendMenu(menu, MF_SEPARATOR, 0, nullptr);
    AppendMenu(menu, MF_STRING, HelpCommand, PackText(TEXT_HELP));
    AppendMenu(menu, MF_STRING, AboutCommand, PackText(TEXT_ABOUT));
    TrackPopupMenu(menu, TPM_RIGHTBUTTON, point.x, point.y, 0, page, nullptr);
    DestroyMenu(menu);
}

/// Without the first, which is only what a new effect begins with.
HMENU EffectPage::MakePresetMenu() const {
    const HMENU menu = CreatePopupMenu();
    const auto presets = effect_.As<IQvPlugInPresets>();
    int count = 0;
    if (presets) presets->GetCount(&count);
    for (int i = 1; i < count; ++i) {
        WCHAR name[MAX_PATH] = u"";
        presets->GetName(i, name, MAX_PATH);
        AppendMenu(menu, MF_STRING, static_cast<UINT_PTR>(FirstPreset + i - 1), FromWide(name).c_str());
    }
    return menu;
}

void EffectPage::SelectPreset(HWND page, int index) {
    if (const auto presets = effect_.As<IQvPlugInPresets>()) presets->Select(index);
    ShowSettings(page);
}

void EffectPage::ShowControlHelp(const HELPINFO& help) const {
    QvHelp_ContextPopupHelp(QVHELP_WINHELP, static_cast<HWND>(help.hItemHandle), 0, help.iCtrlId, help_, nullptr);
}
