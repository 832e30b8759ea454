#include "app/shell/chooser/package.h"

#include <algorithm>

#include "app/program.h"
#include "app/program_texts.h"
#include "kernel/fxchain/effect_interfaces.h"
#include "kernel/runtime/lang_windows.h"
#include "kernel/runtime/results.h"
#include "kernel/ui/error_box.h"
#include "kernel/ui/help_files.h"
#include "kernel/ui/msgbox.h"
#include "kernel/ui/ui_cursors.h"
#include "kernel/ui/window_tools.h"
#include "platform/base/text.h"
#include "platform/controls/combo_box.h"
#include "platform/window/dialog.h"

namespace {

constexpr UINT NameDialog = 461;
constexpr int NameCombo = 40193;
constexpr DWORD NameHelp[] = {IDOK, 2, IDCANCEL, 3, 0};
constexpr DWORD LoadOperation = 3;
constexpr HRESULT PackageNotLoaded = MakeHresult(0x8004E031);
constexpr DWORD NewPackageType = 4;

class BusyCursor {
public:
    BusyCursor() : old_(SetCursor(QvGetUICursor(IDC_WAIT))) {}
    ~BusyCursor() { SetCursor(old_); }
    BusyCursor(const BusyCursor&) = delete;
    BusyCursor& operator=(const BusyCursor&) = delete;

private:
    const HCURSOR old_;
};

struct NameQuestion {
    const ChooserNode& folder;
    std::string name;
};

/// `text` is what the field will hold once the notice is through.
void Answer(HWND dialog, const std::string& text) {
    reinterpret_cast<NameQuestion*>(GetWindowLong(dialog, DWL_USER))->name = text;
    EnableWindow(GetDlgItem(dialog, IDOK), ChooserNode_IsName(text));
}

void Ask(HWND dialog, NameQuestion& question) {
    SetWindowLong(dialog, DWL_USER, reinterpret_cast<LONG_PTR>(&question));
    const HWND combo = GetDlgItem(dialog, NameCombo);
    SendMessage(combo, CB_LIMITTEXT, sizeof tQVFXPACKAGEINFO::name - 1, 0);
    for (const auto& child : question.folder.children)
        if (child->IsPackage()) SendMessage(combo, CB_ADDSTRING, 0, child->name.c_str());
    SetWindowText(combo, question.name.c_str());
    Answer(dialog, question.name);
    QvWndCenter(dialog, nullptr, nullptr, QVCENTER_PARENT);
}

void ShowHelp(const HELPINFO& help) {
    QvHelp_ContextPopupHelp(QVHELP_WINHELP, static_cast<HWND>(help.hItemHandle), 0, help.iCtrlId, NameHelp, nullptr);
}

INT_PTR NameProc(HWND dialog, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_INITDIALOG) return Ask(dialog, *reinterpret_cast<NameQuestion*>(lParam)), TRUE;
    if (message == WM_HELP) return ShowHelp(*reinterpret_cast<const HELPINFO*>(lParam)), TRUE;
    if (message != WM_COMMAND) return FALSE;
    char text[sizeof tQVFXPACKAGEINFO::name]{};
    const HWND combo = GetDlgItem(dialog, NameCombo);
    switch (LOWORD(wParam)) {
        case IDOK:
        case IDCANCEL:
            EndDialog(dialog, LOWORD(wParam));
            return TRUE;
        case NameCombo:
            if (HIWORD(wParam) == CBN_SELCHANGE)
                SendMessage(combo, CB_GETLBTEXT, static_cast<WPARAM>(SendMessage(combo, CB_GETCURSEL, 0, 0)), text);
            else if (HIWORD(wParam) == CBN_EDITCHANGE)
                GetWindowText(combo, text, sizeof text);
            else
                return FALSE;
            Answer(dialog, text);
            return TRUE;
        default:
            return FALSE;
    }
}

const ChooserNode* FindPackage(const ChooserNode& folder, const std::string& name) {
    const auto found = std::ranges::find_if(
        folder.children, [&](const auto& child) { return child->IsPackage() && EqualNoCase(child->name, name); });
    return found == folder.children.end() ? nullptr : found->get();
}

/// Whether all effects of the chain can work without a graph.
bool HasTrackEffectsOnly(IQvAudioGraph& graph) {
    ComPtr<IQvEnumFilterWrappers> effects;
    if (FAILED(graph.EnumPlugIns(effects.Out()))) return false;
    for (ComPtr<IQvFilterWrapper> effect; effects->Next(1, effect.Out(), nullptr) == S_OK;) {
        ComPtr<IQvTrackPlugIn> track;
        if (FAILED(effect->QueryPlugIn(InterfaceId<IQvTrackPlugIn>, track.OutVoid()))) return false;
    }
    return true;
}

}  // namespace

PackageAnswer Package_Load(HWND owner, IQvAudioGraph& graph, const ChooserNode& package) {
    tQVFXPACKAGEINFO information{.id = package.guid};
    lstrcpyn(information.name, package.name.c_str(), sizeof information.name);
    const auto load = [&](BOOL isWhole) {
        const BusyCursor busy;
        return FXPackage_LoadPackage(&graph, &information, isWhole, isWhole);
    };
    QvErrorHandler_DetailsInit();
    if (load(TRUE) == S_OK) {
        // Effects that didn't take their settings.
        if (const HRESULT lost = QvErrorHandler_GetLastError(); lost != S_OK)
            QvErrorHandler_MsgBox(owner, MB_ICONEXCLAMATION, QVOPERATION(LoadOperation), lost, package.name.c_str(),
                                  TRUE);
        return PackageAnswer::Loaded;
    }
    const LONG answer =
        QvErrorHandler_MsgBox(owner, MB_DEFBUTTON2 | MB_ICONEXCLAMATION | QVMSGBOX_YESNODELETE,
                              QVOPERATION(LoadOperation), PackageNotLoaded, package.name.c_str(), FALSE);
    if (answer == QVIDDELETE) return PackageAnswer::Delete;
    if (answer != IDYES) return PackageAnswer::Cancelled;
    // Settings may have come from another computer without the files of packages. Then the graph has its old chain.
    const bool isLoaded = load(FALSE) == S_OK;
    int count = 0;
    graph.GetProperty(QVGRAPHPROPERTY_COUNT, &count);
    if (!isLoaded || !count) QvMsgBoxId(program.language, owner, MB_ICONEXCLAMATION, TEXT_NOTHINGLOADED);
    return isLoaded ? PackageAnswer::Loaded : PackageAnswer::Cancelled;
}

HRESULT Package_Save(HWND owner, IQvAudioGraph& graph, const ChooserNode& folder, const std::string& name,
                     tQVFXPACKAGEINFO* saved) {
    NameQuestion question{folder, name};
    const ChooserNode* replaced = nullptr;
    do {
        if (QvDialogBoxParam(program.language, MAKEINTRESOURCE(NameDialog), owner, NameProc,
                             reinterpret_cast<LPARAM>(&question)) != IDOK)
            return E_ABORT;
        replaced = FindPackage(folder, question.name);
    } while (replaced && QvMsgBoxId(program.language, owner, MB_OKCANCEL | MB_ICONEXCLAMATION, TEXT_ASKREPLACEPACKAGE,
                                    question.name.c_str()) != IDOK);
    *saved = {.id = replaced ? replaced->guid : GUID_NULL,
              .type = replaced ? 0 : NewPackageType,
              .flags = HasTrackEffectsOnly(graph)};
    lstrcpyn(saved->name, question.name.c_str(), sizeof saved->name);
    const HRESULT hr = [&] {
        const BusyCursor busy;
        return FXPackage_SavePackage(&graph, saved);
    }();
    if (hr != S_OK)
        QvErrorHandler_MsgBox(owner, MB_ICONEXCLAMATION, nullptr, FAILED(hr) ? hr : QV_E_WRITE, saved->name, FALSE);
    return hr;
}
