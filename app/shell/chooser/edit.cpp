#include <algorithm>

#include "app/conversion/script/installed_effects.h"
#include "app/program_texts.h"
#include "app/shell/chooser/package.h"
#include "app/shell/chooser/window.h"
#include "kernel/controls/tab_control.h"
#include "kernel/ui/msgbox.h"
#include "platform/base/text.h"

// What users do with the chain. The graph has every change at once.

namespace {

/// The maker's name says nothing where everything is the maker's.
std::string TabText(std::string name) {
    constexpr std::string_view Maker = "Quorvane";
    constexpr std::size_t Longest = 31, Kept = 28;
    if (name.starts_with(Maker) && name.size() > Maker.size())
        name.erase(0, std::min(name.find_first_not_of(' ', Maker.size()), name.size()));
    if (name.size() > Longest) name = name.substr(0, CutAtCharacter(name, Kept)) + "...";
    return name;
}

}  // namespace

void PlugInChooser::ShowChain(int select) {
    selected = std::clamp(select, 0, std::max(chain.Count() - 1, 0));
    std::vector<BYTE> record(sizeof(tQVTABS) + chain.effects.size() * sizeof(tQVTABITEM));
    auto& tabs = *reinterpret_cast<tQVTABS*>(record.data());
    tabs = {static_cast<DWORD>(record.size()), static_cast<DWORD>(chain.Count()), QVTABS_REORDER, {}};
    for (std::size_t i = 0; i < chain.effects.size(); ++i) {
        lstrcpyn(tabs.items[i].text, TabText(chain.effects[i].name).c_str(), sizeof tabs.items[i].text);
        tabs.items[i].data = static_cast<int>(i);
    }
    SendMessage(strip, QVTCM_SETTABS, 0, &tabs);
    SendMessage(strip, QVTCM_SETCURRENT, static_cast<WPARAM>(selected), 0);
    ShowWindow(strip, chain.Count() ? SW_SHOWNA : SW_HIDE);
    InvalidateRect(window, &places.box, TRUE);
    UpdateButtons();
}

/// Every change is heard at once. What the graph doesn't take isn't in the chain.
void PlugInChooser::Apply(int select) {
    isTouched = true;
    if (FAILED(chain.PutInto(graph))) {
        const int maximum = chain.maximum;
        chain = ChosenChain::Of(graph);
        chain.maximum = maximum;
    }
    ShowChain(select);
}

bool PlugInChooser::Add() {
    const std::vector<ChooserNode*> nodes = Selection();
    if (nodes.size() == 1 && nodes.front()->IsPackage()) return LoadPackage(*nodes.front());
    const int before = chain.Count();
    bool isAnyNew = false;
    std::string refused;
    for (const ChooserNode* node : nodes) {
        if (!node->IsPlugIn()) continue;
        if (chain.maximum == 1) chain.effects.clear();
        if (chain.Room() == 0) {
            refused = node->name;
            break;
        }
        chain.effects.push_back({node->guid, node->name, {}, {}});
        isAnyNew = true;
    }
    if (isAnyNew) Apply(std::max(chain.Count() - 1, before));
    if (!refused.empty())
        QvMsgBoxId(program.language, window, MB_ICONEXCLAMATION, TEXT_NOROOMFORPLUGIN, refused.c_str());
    return isAnyNew;
}

/// Where there is room for one effect, the first choice is the last.
void PlugInChooser::Choose() {
    if (Add() && chain.maximum == 1 && chain.Count() == 1) Accept();
}

void PlugInChooser::Remove() {
    if (!chain.Count()) return;
    chain.effects.erase(chain.effects.begin() + selected);
    Apply(selected - 1);
}

void PlugInChooser::Shift(int from, int to) {
    if (from == to || std::min(from, to) < 0 || std::max(from, to) >= chain.Count()) return;
    const auto first = chain.effects.begin();
    if (from < to)
        std::rotate(first + from, first + from + 1, first + to + 1);
    else
        std::rotate(first + to, first + from, first + from + 1);
    Apply(to);
}

bool PlugInChooser::LoadPackage(const ChooserNode& package) {
    const PackageAnswer answer = Package_Load(window, graph, package);
    if (answer == PackageAnswer::Delete && SUCCEEDED(FXPackage_DeletePackage(package.guid))) {
        tree.Delete(*tree.FindGuid(package.guid));
        SendMessage(explorer, QVEXPM_REFRESH, 0, 0);
    }
    if (answer != PackageAnswer::Loaded) {
        chain.PutInto(graph);
        return false;
    }
    isTouched = true;
    const int maximum = chain.maximum;
    chain = ChosenChain::Of(graph);
    chain.maximum = maximum;
    ShowChain(chain.Count() - 1);
    return true;
}

void PlugInChooser::SavePackage() {
    ChooserNode* folder = CurrentFolder();
    const ChooserNode* each = folder;
    while (each && each != &tree.Packages()) each = each->parent;
    if (!each) folder = &tree.Packages();
    std::string name = ProgramText(TEXT_NEWPACKAGE);
    for (const ChooserNode* node : Selection())
        if (node->IsPackage()) {
            name = node->name;
            break;
        }
    tQVFXPACKAGEINFO saved{};
    if (Package_Save(window, graph, *folder, name, &saved) != S_OK) return;
    if (tree.FindGuid(saved.id)) return;  // replaced
    tree.AddPackage(*folder, saved.id, saved.name);
    SendMessage(explorer, QVEXPM_REFRESH, 0, 0);
}

void PlugInChooser::Cancel() {
    if (isTouched) initial.PutInto(graph);
    EndDialog(window, IDCANCEL);
}

void PlugInChooser::Accept() {
    if (!isTouched && !chain.Count()) Add();
    EndDialog(window, chain.effects == initial.effects ? IDCANCEL : IDOK);
}

/// Ends what is going on, and only then the dialog.
void PlugInChooser::Escape() {
    if (const HWND capture = GetCapture())
        SendMessage(capture, WM_CANCELMODE, 0, 0);  // what is dragged
    else
        Cancel();
}
