#include "app/shell/effects/presets.h"

#include <algorithm>
#include <vector>

#include "app/program.h"
#include "app/program_texts.h"
#include "app/shell/effects/guard.h"
#include "app/shell/toolbars/toolbars.h"
#include "kernel/runtime/lang_windows.h"
#include "kernel/runtime/results.h"
#include "kernel/ui/error_box.h"
#include "kernel/ui/msgbox.h"
#include "kernel/ui/ui_resources.h"
#include "platform/base/text.h"
#include "platform/com/persist.h"
#include "platform/controls/combo_box.h"

namespace {

constexpr int NameLength = 260;
constexpr int TypedLength = 65;

constexpr ToolbarButton Buttons[] = {{2, FxPresetRow::SaveCommand, 1361},
                                     {17, FxPresetRow::DeleteCommand, 1362},
                                     {},
                                     {9, FxPresetRow::HelpCommand, 1340}};

/// Empty when the effect can't tell them.
std::vector<BYTE> SettingsOf(IPersistStream& effect) {
    std::vector<BYTE> settings;
    return SUCCEEDED(SaveToBytes(effect, FALSE, &settings)) ? settings : std::vector<BYTE>();
}

std::vector<BYTE> SettingsOf(IQvFilterWrapper& effect) {
    std::vector<BYTE> settings;
    AskEffect([&] {
        ComPtr<IPersistStream> persistence;
        const HRESULT hr = effect.QueryPlugIn(IID_IPersistStream, persistence.OutVoid());
        if (SUCCEEDED(hr)) settings = SettingsOf(*persistence.Get());
        return hr;
    });
    return settings;
}

std::vector<std::string> NamesOf(IQvFilterWrapper& effect) {
    std::vector<std::string> names;
    AskEffect([&] {
        int count = 0;
        WCHAR name[NameLength]{};
        HRESULT hr = effect.GetPresetCount(&count);
        for (int i = 0; hr == S_OK && i < count; ++i)
            if (hr = effect.GetPresetName(i, name, NameLength); hr == S_OK) names.push_back(FromWide(name));
        return hr;
    });
    return names;
}

/// The first one from `index` on whose settings the effect has, of those that `isMeant` takes; -1 for none. Only trying
/// them tells, so the effect gets its own settings back: without these nothing is tried.
template <typename Predicate>
int FindShown(IQvFilterWrapper& effect, const std::vector<std::string>& names, int index, Predicate isMeant) {
    ComPtr<IPersistStream> persistence;
    std::vector<BYTE> own;
    AskEffect([&] {
        const HRESULT hr = effect.QueryPlugIn(IID_IPersistStream, persistence.OutVoid());
        if (SUCCEEDED(hr)) own = SettingsOf(*persistence.Get());
        return hr;
    });
    if (own.empty()) return -1;
    int found = -1;
    AskEffect([&] {
        for (; found < 0 && index < static_cast<int>(names.size()); ++index)
            if (isMeant(names[static_cast<std::size_t>(index)]) && effect.SelectPreset(index) == S_OK &&
                SettingsOf(*persistence.Get()) == own)
                found = index;
        return S_OK;
    });
    AskEffect([&] { return LoadFromBytes(*persistence.Get(), own); });  // also when trying them failed hard
    return found;
}

}  // namespace

bool FxPreset_IsShown(IQvFilterWrapper& effect, const std::string& name) {
    return FindShown(effect, NamesOf(effect), 0, [&name](const std::string& each) { return each == name; }) >= 0;
}

std::string FxPreset_Find(IQvFilterWrapper& effect) {
    const std::vector<std::string> names = NamesOf(effect);
    const int found = FindShown(effect, names, 1, [](const std::string&) { return true; });
    return found < 0 ? "" : names[static_cast<std::size_t>(found)];
}

void FxPresetRow::Create(HWND parent) {
    combo_ = CreateWindowEx(WS_EX_NOPARENTNOTIFY, "ComboBox", "",
                            WS_CHILD | WS_VISIBLE | WS_CLIPSIBLINGS | WS_VSCROLL | WS_TABSTOP | CBS_DROPDOWN, 0, 0, 0,
                            0, parent, ChildId(ComboId), program.instance, nullptr);
    SendMessage(combo_, WM_SETFONT, reinterpret_cast<WPARAM>(QvGetUIFont(QVFONT_UI)), FALSE);
    SendMessage(combo_, CB_LIMITTEXT, TypedLength, 0);
    toolbar_ = Toolbar_Create(parent, ToolbarId, Buttons);
    SetWindowLong(toolbar_, GWL_STYLE, GetWindowLong(toolbar_, GWL_STYLE) | WS_TABSTOP);  // no menu has its commands
}

void FxPresetRow::Fill(IQvFilterWrapper* effect, const std::string& name) {
    effect_ = effect;
    SendMessage(combo_, CB_RESETCONTENT, 0, 0);
    EnableWindow(combo_, effect != nullptr);
    for (const UINT command : {SaveCommand, DeleteCommand}) Toolbar_Enable(toolbar_, command, effect != nullptr);
    if (!effect) return;
    std::vector<std::string> names = NamesOf(*effect);
    if (names.empty()) {
        SetWindowText(combo_, ProgramText(TEXT_UNTITLED));
        return;
    }
    // The first one stands for settings without a name, and stays in front.
    std::sort(names.begin() + 1, names.end(),
              [](const std::string& a, const std::string& b) { return lstrcmp(a.c_str(), b.c_str()) < 0; });
    for (const std::string& each : names) SendMessage(combo_, CB_ADDSTRING, 0, each.c_str());
    const auto selected = std::ranges::find(names, name);
    SendMessage(combo_, CB_SETCURSEL, selected == names.end() ? 0 : selected - names.begin(), 0);
    if (selected == names.end() && !name.empty()) unknown_ = SettingsOf(*effect);
}

/// By its name: other windows may have deleted presets since the list was filled, even this one. Who looks through the
/// list gets the settings that have no name back with "(Untitled)".
void FxPresetRow::Apply() {
    if (!effect_) return;
    const std::vector<std::string> names = NamesOf(*effect_);
    const auto selected = std::ranges::find(names, Name());
    const std::string before = FxPreset_Find(*effect_);
    if (selected == names.end()) {
        Fill(effect_, before);
        return;
    }
    AskEffect([&] {
        ComPtr<IPersistStream> persistence;
        HRESULT hr = effect_->QueryPlugIn(IID_IPersistStream, persistence.OutVoid());
        if (SUCCEEDED(hr) && before.empty()) unnamed_ = SettingsOf(*persistence.Get());
        hr = effect_->SelectPreset(static_cast<int>(selected - names.begin()));
        if (persistence && !unnamed_.empty() && *selected == ProgramText(TEXT_UNTITLED))
            hr = LoadFromBytes(*persistence.Get(), unnamed_);
        return hr;
    });
}

void FxPresetRow::Save() {
    if (!effect_) return;
    const std::string name = Name();
    const HRESULT hr = AskEffect([&] { return effect_->SavePreset(ToWide(name).c_str()); });
    if (hr == E_ACCESSDENIED)
        QvMsgBoxId(program.language, GetParent(combo_), MB_ICONEXCLAMATION, TEXT_CANTSAVEPRESET, name.c_str());
    else if (hr != S_OK && hr != GuardedFault && !name.empty())
        QvErrorHandler_MsgBox(GetParent(combo_), MB_ICONEXCLAMATION, nullptr, FAILED(hr) ? hr : QV_E_WRITE,
                              name.c_str(), FALSE);
    if (hr == S_OK) Fill(effect_, name);
}

void FxPresetRow::Delete() {
    if (!effect_) return;
    const std::string name = Name();
    const HRESULT hr = AskEffect([&] { return effect_->DeletePreset(ToWide(name).c_str()); });
    if (hr == E_ACCESSDENIED)
        QvMsgBoxId(program.language, GetParent(combo_), MB_ICONEXCLAMATION, TEXT_CANTDELETEPRESET, name.c_str());
    if (hr == S_OK) Fill(effect_, FxPreset_Find(*effect_));
}

std::string FxPresetRow::Name() const {
    char name[NameLength]{};
    GetWindowText(combo_, name, sizeof name);
    return name;
}

bool FxPresetRow::HasUnknown() const { return !unknown_.empty() && SettingsOf(*effect_) == unknown_; }
