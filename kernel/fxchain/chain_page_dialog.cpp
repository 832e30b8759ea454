#include "kernel/fxchain/chain_dialogs.h"
#include "kernel/runtime/kernel_state.h"
#include "kernel/runtime/lang_windows.h"
#include "kernel/runtime/strings.h"
#include "platform/base/text.h"
#include "platform/controls/combo_box.h"
#include "platform/controls/tab_control.h"

// The dialog with the settings of all effects of a chain: a tab for each effect, and where one has several pages, a
// second row of tabs. And these pages alone, inside another window.

namespace {

constexpr int PagesDialog = 167;
constexpr int EmbeddedPages = 168;
constexpr int PresetsDialog = 169;

constexpr int EffectPresets = 60;
constexpr int BypassAll = 71;
constexpr int EffectTabs = 1072;
constexpr int BypassEffect = 1074;
constexpr int ChainLabel = 1076;
constexpr int ShowPresets = 1077;
constexpr int PageTabs = 1078;
constexpr int PageArea = 1080;
constexpr int PresetLabel = 1081;
constexpr int ChainPresets = 1082;

constexpr UINT CloseText = 4282;
constexpr std::size_t NameLength = 256;

/// What a dialog shows.
struct ShownPage {
    IQvFilterWrapper* effect = nullptr;
    int page = -1;
};

struct PagesRecord : ShownPage {
    PagesRecord(ChainGraph& chain, bool isWaitedFor) : kept(&chain), graph(chain), isModal(isWaitedFor) {}
    const ComPtr<IQvAudioGraph> kept;
    ChainGraph& graph;
    const bool isModal;
    std::vector<ComPtr<IQvFilterWrapper>> effects;
};

PagesRecord& RecordOf(HWND dialog) { return *reinterpret_cast<PagesRecord*>(GetWindowLong(dialog, DWL_USER)); }

RECT PlaceOf(HWND dialog, int id) {
    RECT place;
    GetWindowRect(GetDlgItem(dialog, id), &place);
    MapWindowPoints(nullptr, dialog, reinterpret_cast<POINT*>(&place), 2);
    return place;
}

void Move(HWND dialog, int id, int right, int wider, int higher) {
    const RECT place = PlaceOf(dialog, id);
    MoveWindow(GetDlgItem(dialog, id), place.left + right, place.top, place.right - place.left + wider,
               place.bottom - place.top + higher, TRUE);
}

std::vector<FxPageInfo*> PagesOf(IQvFilterWrapper& effect) {
    FxPageInfo* pages = nullptr;
    int count = 0;
    effect.GetPropertyPages(&pages, &count);
    std::vector<FxPageInfo*> list;
    for (int i = 0; i < count; ++i) list.push_back(pages + i);
    return list;
}

void InsertTab(HWND tabs, const std::string& text) {
    std::string label = text;
    TCITEM item{.mask = TCIF_TEXT, .dwState = 0, .dwStateMask = 0, .pszText = label.data()};
    TabCtrl_InsertItem(tabs, TabCtrl_GetItemCount(tabs), &item);
}

// ---- Layout

/// Grows by what the largest page needs more than the template has.
void FitPages(HWND dialog) {
    SIZE largest{};
    std::size_t most = 0;
    for (const auto& effect : RecordOf(dialog).effects) {
        const auto pages = PagesOf(*effect.Get());
        most = std::max(most, pages.size());
        for (const FxPageInfo* page : pages) {
            largest.cx = std::max(largest.cx, page->information.size.cx);
            largest.cy = std::max(largest.cy, page->information.size.cy);
        }
    }
    if (most > 1) {
        RECT around{0, 0, largest.cx, largest.cy};
        TabCtrl_AdjustRect(GetDlgItem(dialog, PageTabs), TRUE, &around);
        largest = {around.right - around.left, around.bottom - around.top};
    }
    const RECT area = PlaceOf(dialog, PageArea);
    const int wider = std::max<int>(largest.cx - (area.right - area.left), 0);
    const int higher = largest.cy - (area.bottom - area.top);
    Move(dialog, PageArea, 0, wider, higher);
    Move(dialog, PageTabs, 0, wider, higher);
    Move(dialog, EffectTabs, 0, wider, higher);
    Move(dialog, BypassEffect, wider, 0, 0);
    for (const int id : {IDOK, IDCANCEL, ChainLabel, ChainPresets, ShowPresets, BypassAll})
        Move(dialog, id, wider, 0, 0);

    RECT frame;
    GetWindowRect(dialog, &frame);
    // The column of buttons needs its height, whatever the pages are like.
    const int lowest = PlaceOf(dialog, BypassAll).bottom,
              needed = std::max<int>(PlaceOf(dialog, EffectTabs).bottom, lowest);
    RECT client;
    GetClientRect(dialog, &client);
    const int margin = PlaceOf(dialog, EffectTabs).top;
    const int grown = needed + margin - client.bottom;
    MoveWindow(dialog, frame.left - wider / 2, frame.top - grown / 2, frame.right - frame.left + wider,
               frame.bottom - frame.top + grown, TRUE);
}

// ---- Pages

void HidePage(HWND dialog, ShownPage& shown) {
    if (!shown.effect) return;
    const auto pages = PagesOf(*shown.effect);
    const auto index = static_cast<std::size_t>(std::exchange(shown.page, -1));
    if (index >= pages.size()) return;
    pages[index]->isShown = FALSE;
    static_cast<FilterWrapper*>(shown.effect)->ActivatePage(dialog, {}, index);
}

void ShowPage(HWND dialog, ShownPage& shown, int wanted, RECT area) {
    HidePage(dialog, shown);
    const auto pages = PagesOf(*shown.effect);
    const auto index = static_cast<std::size_t>(wanted);
    if (index >= pages.size()) return;
    if (pages.size() > 1) TabCtrl_AdjustRect(GetDlgItem(dialog, PageTabs), FALSE, &area);
    pages[index]->isShown = TRUE;
    shown.page = wanted;
    static_cast<FilterWrapper*>(shown.effect)->ActivatePage(dialog, {area.left, area.top}, index);
    // A new window comes below its siblings.
    for (const int id : {PageArea, PageTabs, EffectTabs})
        if (const HWND behind = GetDlgItem(dialog, id))
            SetWindowPos(behind, HWND_BOTTOM, 0, 0, 0, 0, SWP_NOMOVE | SWP_NOSIZE | SWP_NOACTIVATE);
}

void FillPageTabs(HWND tabs, const std::vector<FxPageInfo*>& pages) {
    for (const FxPageInfo* page : pages)
        InsertTab(tabs, page->information.pszTitle ? FromWide(page->information.pszTitle) : "");
    TabCtrl_SetCurSel(tabs, 0);
}

/// Settings are changed by ear: the picture stays while somebody listens.
bool KeepsScreen(UINT message, WPARAM wParam) { return message == WM_SYSCOMMAND && wParam == SC_SCREENSAVE; }

void ShowBypass(HWND dialog) {
    PagesRecord& record = RecordOf(dialog);
    BOOL isAll = FALSE;
    record.graph.GetProperty(QVGRAPHPROPERTY_BYPASSALL, &isAll);
    CheckDlgButton(dialog, BypassAll, isAll != FALSE);
    CheckDlgButton(dialog, BypassEffect, record.effect && record.effect->IsBypassed() == S_OK);
}

void ShowEffect(HWND dialog, int index) {
    PagesRecord& record = RecordOf(dialog);
    HidePage(dialog, record);
    record.effect = index >= 0 ? record.effects[static_cast<std::size_t>(index)].Get() : nullptr;
    for (const int id : {PresetLabel, EffectPresets, BypassEffect})
        ShowWindow(GetDlgItem(dialog, id), record.effect ? SW_SHOW : SW_HIDE);
    const HWND tabs = GetDlgItem(dialog, PageTabs);
    TabCtrl_DeleteAllItems(tabs);
    ShowWindow(tabs, SW_HIDE);
    ShowBypass(dialog);
    if (!record.effect) return;
    const auto pages = PagesOf(*record.effect);
    if (pages.size() > 1) {
        FillPageTabs(tabs, pages);
        ShowWindow(tabs, SW_SHOW);
    }
    FillPresets(GetDlgItem(dialog, EffectPresets), record.effect);
    ShowWindow(GetDlgItem(dialog, PageArea), SW_HIDE);
    ShowPage(dialog, record, 0, PlaceOf(dialog, PageArea));
}

/// The page reads its values anew.
void SelectPreset(HWND dialog) {
    PagesRecord& record = RecordOf(dialog);
    if (!record.effect) return;
    record.effect->SelectPreset(static_cast<int>(SendDlgItemMessage(dialog, EffectPresets, CB_GETCURSEL, 0, 0)));
    const auto pages = PagesOf(*record.effect);
    const auto index = static_cast<std::size_t>(record.page);
    if (index >= pages.size()) return;
    FxPageInfo* page = pages[index];
    if (page->page && FAILED(page->page->SetObjects(1, &page->plugIn))) {
        page->page->SetObjects(0, nullptr);
        page->page->SetObjects(1, &page->plugIn);
    }
}

// ---- The presets of the chain itself

void FillChainPresets(HWND combo, ChainGraph& graph) {
    int count = 0, current = 0;
    graph.GetPresetCount(&count);
    graph.GetCurrentPreset(&current);
    for (int i = 0; i < count; ++i) {
        WCHAR name[NameLength] = u"";
        graph.GetPresetName(i, name, NameLength);
        SendMessage(combo, CB_ADDSTRING, 0, FromWide(name).c_str());
    }
    SendMessage(combo, CB_SETCURSEL, static_cast<WPARAM>(current), 0);
    EnableWindow(combo, count > 0);
}

INT_PTR PresetsProc(HWND dialog, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_INITDIALOG) {
        const HWND combo = GetDlgItem(dialog, PresetLabel);
        SendMessage(combo, CB_ADDSTRING, 0, "");
        FillChainPresets(combo, *reinterpret_cast<ChainGraph*>(lParam));
        SendMessage(combo, CB_SETCURSEL, 0, 0);
        return TRUE;
    }
    if (message == WM_COMMAND && (LOWORD(wParam) == IDOK || LOWORD(wParam) == IDCANCEL))
        EndDialog(dialog, LOWORD(wParam));
    return FALSE;
}

// ---- The dialog

void Init(HWND dialog) {
    PagesRecord& record = RecordOf(dialog);
    record.effects = EffectsOf(record.graph);
    if (!record.isModal) {
        SetDlgItemText(dialog, IDOK, KernelText(CloseText));
        ShowWindow(GetDlgItem(dialog, IDCANCEL), SW_HIDE);
    }
    WCHAR name[NameLength];
    record.graph.GetName(name);
    SetWindowText(dialog, FromWide(name).c_str());
    FillChainPresets(GetDlgItem(dialog, ChainPresets), record.graph);
    for (const auto& effect : record.effects) InsertTab(GetDlgItem(dialog, EffectTabs), NameOf(*effect.Get()));
    FitPages(dialog);
    TabCtrl_SetCurSel(GetDlgItem(dialog, EffectTabs), 0);
    ShowEffect(dialog, record.effects.empty() ? -1 : 0);
}

void OnCommand(HWND dialog, int id, int notice) {
    PagesRecord& record = RecordOf(dialog);
    switch (id) {
        case EffectPresets:
            if (notice == CBN_SELCHANGE) SelectPreset(dialog);
            return;
        case ChainPresets:
            if (notice != CBN_SELCHANGE) return;
            record.graph.SelectPreset(static_cast<int>(SendDlgItemMessage(dialog, ChainPresets, CB_GETCURSEL, 0, 0)));
            return ShowBypass(dialog);
        case BypassEffect:
            if (record.effect) record.effect->SetBypass(IsDlgButtonChecked(dialog, BypassEffect) != 0);
            return ShowBypass(dialog);
        case BypassAll:
            record.graph.SetBypassAll(IsDlgButtonChecked(dialog, BypassAll) != 0);
            return ShowBypass(dialog);
        case ShowPresets:
            QvDialogBoxParam(KernelLanguage(), MAKEINTRESOURCE(PresetsDialog), dialog, PresetsProc,
                             reinterpret_cast<LPARAM>(&record.graph));
            return;
        case IDOK:
        case IDCANCEL:
            if (record.isModal)
                EndDialog(dialog, id);
            else
                DestroyWindow(dialog);
            return;
        default:
            return;
    }
}

INT_PTR PagesProc(HWND dialog, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_INITDIALOG) {
        SetWindowLong(dialog, DWL_USER, lParam);
        Init(dialog);
        return TRUE;
    }
    if (!GetWindowLong(dialog, DWL_USER)) return FALSE;
    if (message == WM_COMMAND) {
        OnCommand(dialog, LOWORD(wParam), HIWORD(wParam));
        return TRUE;
    }
    if (message == WM_NOTIFY) {
        const auto& notice = *reinterpret_cast<const NMHDR*>(lParam);
        if (notice.code != TCN_SELCHANGE) return FALSE;
        const int selected = TabCtrl_GetCurSel(notice.hwndFrom);
        if (notice.idFrom == EffectTabs) ShowEffect(dialog, selected);
        if (notice.idFrom == PageTabs) ShowPage(dialog, RecordOf(dialog), selected, PlaceOf(dialog, PageArea));
        return TRUE;
    }
    if (KeepsScreen(message, wParam)) return TRUE;
    if (message == WM_DESTROY) {
        HidePage(dialog, RecordOf(dialog));
        const std::unique_ptr<PagesRecord> record(&RecordOf(dialog));
        SetWindowLong(dialog, DWL_USER, 0);
        if (!record->isModal) record->graph.OnDialogClosed();
    }
    return FALSE;
}

// ---- The pages of one effect inside another window

struct EmbeddedRecord : ShownPage {
    explicit EmbeddedRecord(IQvFilterWrapper& of) : kept(&of) { effect = &of; }
    const ComPtr<IQvFilterWrapper> kept;
};

/// As large as the largest page, with the buttons below.
void InitEmbedded(HWND dialog, EmbeddedRecord& record) {
    const auto pages = PagesOf(*record.effect);
    const HWND tabs = GetDlgItem(dialog, PageTabs);
    const RECT before = PlaceOf(dialog, PageTabs);
    RECT around{};
    for (const FxPageInfo* page : pages) {
        around.right = std::max<LONG>(around.right, page->information.size.cx);
        around.bottom = std::max<LONG>(around.bottom, page->information.size.cy);
    }
    if (pages.size() > 1) {
        FillPageTabs(tabs, pages);
        TabCtrl_AdjustRect(tabs, TRUE, &around);
    }
    ShowWindow(tabs, pages.size() > 1 ? SW_SHOW : SW_HIDE);
    const int wider = around.right - around.left - (before.right - before.left);
    const int higher = around.bottom - around.top - (before.bottom - before.top);
    Move(dialog, PageTabs, 0, wider, higher);
    RECT frame;
    GetWindowRect(dialog, &frame);
    SetWindowPos(dialog, nullptr, 0, 0, frame.right - frame.left + wider, frame.bottom - frame.top + higher,
                 SWP_NOMOVE | SWP_NOZORDER | SWP_NOACTIVATE);
    for (const int id : {IDOK, IDCANCEL}) {
        const RECT place = PlaceOf(dialog, id);
        SetWindowPos(GetDlgItem(dialog, id), nullptr, place.left + wider, place.top + higher, 0, 0,
                     SWP_NOSIZE | SWP_NOZORDER | SWP_NOACTIVATE);
    }
    ShowPage(dialog, record, 0, PlaceOf(dialog, PageTabs));
}

INT_PTR EmbeddedProc(HWND dialog, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_INITDIALOG) {
        SetWindowLong(dialog, DWL_USER, lParam);
        InitEmbedded(dialog, *reinterpret_cast<EmbeddedRecord*>(lParam));
        return FALSE;
    }
    auto* const record = reinterpret_cast<EmbeddedRecord*>(GetWindowLong(dialog, DWL_USER));
    if (!record) return FALSE;
    if (KeepsScreen(message, wParam)) return TRUE;
    if (message == WM_NOTIFY && reinterpret_cast<const NMHDR*>(lParam)->code == TCN_SELCHANGE)
        ShowPage(dialog, *record, TabCtrl_GetCurSel(GetDlgItem(dialog, PageTabs)), PlaceOf(dialog, PageTabs));
    if (message == WM_COMMAND && (LOWORD(wParam) == IDOK || LOWORD(wParam) == IDCANCEL)) DestroyWindow(dialog);
    if (message == WM_DESTROY) {
        HidePage(dialog, *record);
        SetWindowLong(dialog, DWL_USER, 0);
        delete record;
    }
    return FALSE;
}

}  // namespace

HWND CreateEmbeddedPages(HWND parent, IQvFilterWrapper& effect) {
    const HWND dialog = QvCreateDialogParam(KernelLanguage(), MAKEINTRESOURCE(EmbeddedPages), parent, EmbeddedProc,
                                            reinterpret_cast<LPARAM>(new EmbeddedRecord(effect)));
    if (dialog) ShowWindow(dialog, SW_SHOW);
    return dialog;
}

void RunChainDialog(HWND parent, ChainGraph& graph) {
    QvDialogBoxParam(KernelLanguage(), MAKEINTRESOURCE(PagesDialog), parent, PagesProc,
                     reinterpret_cast<LPARAM>(new PagesRecord(graph, true)));
}

HWND CreateChainDialog(HWND parent, ChainGraph& graph) {
    const HWND dialog = QvCreateDialogParam(KernelLanguage(), MAKEINTRESOURCE(PagesDialog), parent, PagesProc,
                                            reinterpret_cast<LPARAM>(new PagesRecord(graph, false)));
    if (dialog) ShowWindow(dialog, SW_SHOW);
    return dialog;
}
