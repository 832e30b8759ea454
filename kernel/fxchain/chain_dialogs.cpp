#include "kernel/fxchain/chain_dialogs.h"

#include "kernel/fxchain/plugin_list.h"
#include "kernel/runtime/kernel_state.h"
#include "kernel/runtime/lang_windows.h"
#include "kernel/runtime/strings.h"
#include "platform/base/text.h"
#include "platform/controls/combo_box.h"
#include "platform/controls/list_box.h"

namespace {

constexpr int OrganizerDialog = 165;
constexpr int ChooserDialog = 166;

constexpr int AvailableList = 1059;
constexpr int NameEdit = 1060;
constexpr int AddButton = 1061;
constexpr int ChainList = 1062;
constexpr int PresetCombo = 1063;
constexpr int RemoveButton = 1033;
constexpr int UpButton = 1083;
constexpr int DownButton = 1084;

constexpr UINT NoNameText = 4280;
constexpr std::size_t NameLength = 256;

struct FreePlugInList {
    void operator()(tQVPLUGIN_LIST_NODE* list) const { QvPlugIn_FreeList(list); }
};

/// What both dialogs keep: the chain, and what is installed.
struct ChooserRecord {
    explicit ChooserRecord(ChainGraph& chain) : graph(chain) {
        LONG count = 0;
        list.reset(
            QvPlugIn_CreateList(&count, QVPLUGINLIST_ALWAYS | QVPLUGINLIST_OWNEFFECTS | QVPLUGINLIST_INSTALLEDONLY, 0));
        for (const tQVPLUGIN_LIST_NODE* node = list.get(); node; node = node->next)
            if (node->type == QVPLUGIN_TYPE_FILTER) installed.push_back(node);
    }
    ChainGraph& graph;
    std::unique_ptr<tQVPLUGIN_LIST_NODE, FreePlugInList> list;
    std::vector<const tQVPLUGIN_LIST_NODE*> installed;
};

ChooserRecord& RecordOf(HWND dialog) { return *reinterpret_cast<ChooserRecord*>(GetWindowLong(dialog, DWL_USER)); }

int Selected(HWND dialog, int id, UINT message) {
    return static_cast<int>(SendDlgItemMessage(dialog, id, message, 0, 0));
}

void Enable(HWND dialog, int id, bool isEnabled) { EnableWindow(GetDlgItem(dialog, id), isEnabled); }

void ShowName(HWND dialog) {
    WCHAR name[NameLength];
    RecordOf(dialog).graph.GetName(name);
    SetDlgItemText(dialog, NameEdit, FromWide(name).c_str());
}

void SetName(ChainGraph& graph, const std::string& name) {
    graph.SetProperty(QVGRAPHPROPERTY_NAME, ToWide(name).c_str());
}

void TakeName(HWND dialog) {
    char name[NameLength * 3];
    GetDlgItemText(dialog, NameEdit, name, sizeof name);
    SetName(RecordOf(dialog).graph, name);
}

HRESULT AddEffect(ChainGraph& graph, const tQVPLUGIN_LIST_NODE& node) {
    return graph.AddPlugIn(node.clsid, ToWide(node.name).c_str(), nullptr);
}

// ---- One effect

/// Its place in the list; "No Name" stands before the first.
void ShowChosen(HWND dialog) {
    ChooserRecord& record = RecordOf(dialog);
    const auto effects = EffectsOf(record.graph);
    CLSID clsid = GUID_NULL;
    if (!effects.empty()) effects[0]->GetCLSID(&clsid);
    std::size_t chosen = 0;
    for (std::size_t i = 0; i < record.installed.size(); ++i)
        if (record.installed[i]->clsid == clsid) chosen = i + 1;
    SendDlgItemMessage(dialog, AvailableList, CB_SETCURSEL, chosen, 0);
    FillPresets(GetDlgItem(dialog, PresetCombo), effects.empty() ? nullptr : effects[0].Get());
    ShowName(dialog);
}

void InitChooser(HWND dialog) {
    ChooserRecord& record = RecordOf(dialog);
    const HWND combo = GetDlgItem(dialog, AvailableList);
    const auto add = [&](LPCSTR name) { SendMessage(combo, CB_ADDSTRING, 0, name); };
    add(KernelText(NoNameText));
    for (const tQVPLUGIN_LIST_NODE* node : record.installed) add(node->name);
    ShowChosen(dialog);
    if (record.graph.IsConnected())
        for (const int id : {AvailableList, NameEdit}) Enable(dialog, id, false);
}

void Choose(HWND dialog) {
    ChooserRecord& record = RecordOf(dialog);
    const int chosen = Selected(dialog, AvailableList, CB_GETCURSEL);
    for (const auto& effect : EffectsOf(record.graph)) record.graph.RemovePlugIn(effect.Get());
    if (chosen > 0)
        AddEffect(record.graph, *record.installed[static_cast<std::size_t>(chosen) - 1]);
    else
        SetName(record.graph, KernelText(NoNameText));
    ShowChosen(dialog);
}

void ChoosePreset(HWND dialog) {
    ChooserRecord& record = RecordOf(dialog);
    const auto effects = EffectsOf(record.graph);
    const int preset = Selected(dialog, PresetCombo, CB_GETCURSEL);
    if (effects.empty() || preset < 0) return;
    effects[0]->SelectPreset(preset);
    WCHAR name[NameLength] = u"";
    if (preset == 0 || effects[0]->GetPresetName(preset, name, NameLength) != S_OK) effects[0]->GetName(name);
    SetName(record.graph, FromWide(name));
    ShowName(dialog);
}

INT_PTR ChooserProc(HWND dialog, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_INITDIALOG) {
        SetWindowLong(dialog, DWL_USER, lParam);
        InitChooser(dialog);
        return TRUE;
    }
    if (message != WM_COMMAND) return FALSE;
    const int id = LOWORD(wParam);
    if (id == AvailableList && HIWORD(wParam) == CBN_SELCHANGE) Choose(dialog);
    if (id == PresetCombo && HIWORD(wParam) == CBN_SELCHANGE) ChoosePreset(dialog);
    if (id == IDOK) TakeName(dialog);
    if (id == IDOK || id == IDCANCEL) EndDialog(dialog, id);
    return TRUE;
}

// ---- Several effects

ComPtr<IQvFilterWrapper> SelectedEffect(HWND dialog) {
    const auto effects = EffectsOf(RecordOf(dialog).graph);
    const int selected = Selected(dialog, ChainList, LB_GETCURSEL);
    const bool isThere = selected >= 0 && static_cast<std::size_t>(selected) < effects.size();
    return isThere ? effects[static_cast<std::size_t>(selected)] : nullptr;
}

void EnableCommands(HWND dialog) {
    ChooserRecord& record = RecordOf(dialog);
    const bool isFree = !record.graph.IsConnected();
    const bool hasInstalled = isFree && !record.installed.empty();
    const int count = Selected(dialog, ChainList, LB_GETCOUNT), selected = Selected(dialog, ChainList, LB_GETCURSEL);
    for (const int id : {AvailableList, ChainList, NameEdit, AddButton, IDOK}) Enable(dialog, id, hasInstalled);
    if (!isFree) Enable(dialog, IDOK, true);
    Enable(dialog, UpButton, hasInstalled && selected > 0);
    Enable(dialog, DownButton, hasInstalled && selected >= 0 && selected < count - 1);
    Enable(dialog, RemoveButton, hasInstalled && count > 0);
    if (!hasInstalled) Enable(dialog, PresetCombo, false);
}

void ShowChain(HWND dialog, int selected) {
    const HWND list = GetDlgItem(dialog, ChainList);
    const auto effects = EffectsOf(RecordOf(dialog).graph);
    SendMessage(list, LB_RESETCONTENT, 0, 0);
    for (const auto& effect : effects) SendMessage(list, LB_ADDSTRING, 0, NameOf(*effect.Get()).c_str());
    selected = std::min(selected, static_cast<int>(effects.size()) - 1);
    SendMessage(list, LB_SETCURSEL, static_cast<WPARAM>(selected), 0);
    FillPresets(GetDlgItem(dialog, PresetCombo), SelectedEffect(dialog).Get());
    ShowName(dialog);
    EnableCommands(dialog);
}

void InitOrganizer(HWND dialog) {
    const HWND list = GetDlgItem(dialog, AvailableList);
    for (const tQVPLUGIN_LIST_NODE* node : RecordOf(dialog).installed) SendMessage(list, LB_ADDSTRING, 0, node->name);
    SendMessage(list, LB_SETCURSEL, 0, 0);
    ShowChain(dialog, 0);
}

void OnOrganizerCommand(HWND dialog, int id) {
    ChooserRecord& record = RecordOf(dialog);
    const int selected = Selected(dialog, ChainList, LB_GETCURSEL);
    const int available = Selected(dialog, AvailableList, LB_GETCURSEL);
    const ComPtr<IQvFilterWrapper> effect = SelectedEffect(dialog);
    if (id == AddButton && available >= 0 &&
        AddEffect(record.graph, *record.installed[static_cast<std::size_t>(available)]) == S_OK)
        ShowChain(dialog, Selected(dialog, ChainList, LB_GETCOUNT));
    if (!effect) return;
    if (id == RemoveButton && SUCCEEDED(record.graph.RemovePlugIn(effect.Get()))) ShowChain(dialog, 0);
    const int step = id == UpButton ? -1 : id == DownButton ? 1 : 0;
    if (step != 0 && record.graph.MovePlugIn(effect.Get(), step) == S_OK) ShowChain(dialog, selected + step);
}

INT_PTR OrganizerProc(HWND dialog, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_INITDIALOG) {
        SetWindowLong(dialog, DWL_USER, lParam);
        InitOrganizer(dialog);
        return TRUE;
    }
    if (message != WM_COMMAND) return FALSE;
    const int id = LOWORD(wParam), notice = HIWORD(wParam);
    if (id == ChainList && notice == LBN_SELCHANGE) {
        FillPresets(GetDlgItem(dialog, PresetCombo), SelectedEffect(dialog).Get());
        EnableCommands(dialog);
    } else if (id == PresetCombo && notice == CBN_SELCHANGE) {
        if (const auto effect = SelectedEffect(dialog))
            effect->SelectPreset(Selected(dialog, PresetCombo, CB_GETCURSEL));
    } else if (notice == 0) {
        OnOrganizerCommand(dialog, id);
    }
    if (id == IDOK) TakeName(dialog);
    if (id == IDOK || id == IDCANCEL) EndDialog(dialog, id);
    return TRUE;
}

void Run(HWND parent, ChainGraph& graph, int id, DLGPROC procedure) {
    ChooserRecord record(graph);
    QvDialogBoxParam(KernelLanguage(), MAKEINTRESOURCE(id), parent, procedure, reinterpret_cast<LPARAM>(&record));
}

}  // namespace

std::vector<ComPtr<IQvFilterWrapper>> EffectsOf(ChainGraph& graph) {
    std::vector<ComPtr<IQvFilterWrapper>> effects;
    ComPtr<IQvEnumFilterWrappers> list;
    graph.EnumPlugIns(list.Out());
    for (ComPtr<IQvFilterWrapper> effect; list->Next(1, effect.Out(), nullptr) == S_OK;) effects.push_back(effect);
    return effects;
}

std::string NameOf(IQvFilterWrapper& effect) {
    WCHAR name[NameLength] = u"";
    effect.GetName(name);
    return FromWide(name);
}

void FillPresets(HWND combo, IQvFilterWrapper* effect) {
    int count = 0, current = -1;
    SendMessage(combo, CB_RESETCONTENT, 0, 0);
    if (effect) effect->GetPresetCount(&count);
    for (int i = 0; i < count; ++i) {
        WCHAR name[NameLength] = u"";
        effect->GetPresetName(i, name, NameLength);
        SendMessage(combo, CB_ADDSTRING, 0, FromWide(name).c_str());
    }
    if (effect) effect->GetCurrentPreset(&current);
    if (count > 0) SendMessage(combo, CB_SETCURSEL, static_cast<WPARAM>(std::max(current, 0)), 0);
    EnableWindow(combo, count > 0);
}

void ShowPlugInChooser(HWND parent, ChainGraph& graph) { Run(parent, graph, ChooserDialog, ChooserProc); }

void ShowChainOrganizer(HWND parent, ChainGraph& graph) { Run(parent, graph, OrganizerDialog, OrganizerProc); }
