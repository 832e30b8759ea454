#include "app/shell/chooser_dialog.h"

#include <algorithm>

#include "app/conversion/installed_effects.h"
#include "app/program_texts.h"
#include "app/shell/chooser_chain.h"
#include "app/shell/chooser_package.h"
#include "app/shell/chooser_storage.h"
#include "app/shell/frame.h"
#include "app/shell/menus.h"
#include "app/shell/skin.h"
#include "app/shell/toolbars.h"
#include "kernel/controls/tab_control.h"
#include "kernel/runtime/results.h"
#include "kernel/ui/explorer/window.h"
#include "kernel/ui/help_files.h"
#include "kernel/ui/msgbox.h"
#include "kernel/ui/ui_cursors.h"
#include "kernel/ui/ui_resources.h"
#include "kernel/ui/window_tools.h"
#include "platform/base/text.h"
#include "platform/controls/button.h"
#include "platform/controls/tooltip.h"
#include "platform/window/dialog.h"

namespace {

constexpr UINT ChooserPaneId = 301;
constexpr int ExplorerId = 212;
constexpr int OkButton = 214;
constexpr int CancelButton = 213;
constexpr int AddButton = 210;
constexpr int RemoveButton = 402;
constexpr int SaveAsButton = 209;
constexpr int StripId = 205;
constexpr int ToolbarId = 217;
constexpr UINT ShiftLeft = 403;
constexpr UINT ShiftRight = 404;
constexpr ToolbarButton Arrows[] = {{72, ShiftLeft, 1319}, {73, ShiftRight, 1320}};

constexpr UINT ViewMenu = 462, BackgroundMenu = 463, ListMenu = 464, FolderMenu = 465;
constexpr UINT DeleteItem = 40132, RenameItem = 40133, ShowTree = 40134, RefreshItem = 40140, NewFolderItem = 40141;
constexpr UINT FirstExplorerTip = 1187;

constexpr DWORD HelpTexts[] = {SaveAsButton,
                               61000,
                               AddButton,
                               61050,
                               CancelButton,
                               3,
                               OkButton,
                               2,
                               StripId,
                               61100,
                               RemoveButton,
                               61150,
                               ShiftLeft,
                               61200,
                               ShiftRight,
                               61250,
                               2,
                               61300,
                               3,
                               61350,
                               4,
                               61400,
                               0};

// Of the store.
constexpr LONG SizeValue = 0;
constexpr LONG ViewValue = 1;
constexpr SIZE UsualSize{512, 256};
constexpr POINT SmallestSize{384, 148};
constexpr LONG UsualTreeWidth = 150;
constexpr DWORD ListPane = 4;

constexpr UINT MoveCursor = 16;

/// The maker's name says nothing where everything is the maker's.
std::string TabText(std::string name) {
    constexpr std::string_view Maker = "Quorvane";
    constexpr std::size_t Longest = 31, Kept = 28;
    if (name.starts_with(Maker) && name.size() > Maker.size())
        name.erase(0, std::min(name.find_first_not_of(' ', Maker.size()), name.size()));
    if (name.size() > Longest) name = name.substr(0, CutAtCharacter(name, Kept)) + "...";
    return name;
}

/// What the explorer hands over, as long as it is needed.
struct DestroyRecords {
    void operator()(tQVLIST* list) const { QvList_Destroy(list); }
};
using UniqueRecords = std::unique_ptr<tQVLIST, DestroyRecords>;

// ---- Where everything lies

struct ChooserPlaces {
    RECT explorer, box, strip, toolbar;
    RECT buttons[5];  ///< one below the other; those without room are empty
};

ChooserPlaces LayOut(SIZE client, SIZE character, SIZE widest, int stripHeight, SIZE toolbar) {
    ChooserPlaces places{};
    const int width = std::max<int>(character.cx * 50 / 4, widest.cx + 12);
    const int height = std::max<int>(character.cy * 14 / 8, widest.cy + 4);
    const int margin = std::max<int>(character.cx * 2 / 4, 8);
    const int column = std::max<int>(width + 2 * margin, toolbar.cx + 2 * margin);
    const int boxHeight = stripHeight + 12;
    places.box = {margin, client.cy - margin - boxHeight, client.cx - column, client.cy - margin};
    places.strip = {places.box.left + 5, places.box.top + 6, places.box.right - 6, places.box.bottom - 6};
    const int toolbarTop = places.box.top + (boxHeight - static_cast<int>(toolbar.cy)) / 2;
    const int toolbarLeft = client.cx - column + margin;
    places.toolbar = {toolbarLeft, toolbarTop, toolbarLeft + toolbar.cx, toolbarTop + toolbar.cy};
    places.explorer = {margin, margin, client.cx - column, std::max<int>(places.box.top - margin, margin)};
    int top = margin;
    for (std::size_t i = 0; i < std::size(places.buttons); ++i) {
        if (i == 2) top += character.cy * 3 / 8 + margin / 2;  // those of the window, then those of the chain
        if (top + height < places.box.top)
            places.buttons[i] = {client.cx - margin - width, top, client.cx - margin, top + height};
        top += height + character.cy * 4 / 8;
    }
    return places;
}

// ---- The window

struct PlugInChooser : Pane {
    PlugInChooser(const ChooserRequest& opened, ChosenChain&& chosen);

    LRESULT Create();
    void CreateExplorer();
    void Destroy();
    void Place();
    void Paint(HDC dc) const;
    void Command(UINT id, UINT notice, bool isFromControl);
    LRESULT Hear(const NMHDR& header);
    LRESULT HearExplorer(const _EXPNOTIFY& notice);

    // The chain
    void ShowChain(int select);
    void Apply(int select);
    void Add();
    void Remove();
    void Shift(int from, int to);
    void LoadPackage(const ChooserNode& package);
    void SavePackage();
    void Cancel();
    void Accept();
    void Escape();

    // What is chosen in the folders
    std::vector<ChooserNode*> Selection() const;
    std::vector<ChooserNode*> NodesOf(const tQVLIST* records) const;
    ChooserNode* CurrentFolder() const;
    void UpdateButtons();
    void ShowMenu(UINT menu, const _EXPNOTIFY& notice);
    void RunMenuCommand(UINT command);
    int GapAt(POINT screen) const;
    UINT DragOver(const _EXPNOTIFY& notice);
    void Drop(const _EXPNOTIFY& notice);
    void ClearMarks();

    HWND Item(int id) const { return GetDlgItem(window, id); }
    bool Has(const std::vector<ChooserNode*>& nodes, bool (ChooserNode::*is)() const) const {
        return std::ranges::any_of(nodes, [is](const ChooserNode* node) { return (node->*is)(); });
    }

    const ChooserRequest& request;
    IQvAudioGraph& graph;
    const ChosenChain initial;
    ChosenChain chain;
    int selected;
    ChooserTree tree;
    HWND explorer = nullptr;
    HWND strip = nullptr;
    HWND toolbar = nullptr;
    ChooserPlaces places{};
    bool isTouched = false;   ///< the chain was edited
    bool isDragging = false;  ///< items of the explorer
    bool isBoxMarked = false;
};

LRESULT ShowHelp(const PlugInChooser& chooser, LPARAM lParam) {
    auto* const help = reinterpret_cast<HELPINFO*>(lParam);
    if (!help || help->iContextType != HELPINFO_WINDOW) return FALSE;
    for (const HWND toolbar : {chooser.toolbar, GetDlgItem(chooser.explorer, 1)})
        if (help->hItemHandle == toolbar) QvHelp_HitTestToolbar(toolbar, help);
    QvHelp_ContextPopupHelp(QVHELP_WINHELP, chooser.window, 0, help->iCtrlId, HelpTexts, nullptr);
    return TRUE;
}

LRESULT OnMessage(Pane& pane, UINT message, WPARAM wParam, LPARAM lParam) {
    auto& chooser = static_cast<PlugInChooser&>(pane);
    switch (message) {
        case WM_CREATE:
            return chooser.Create();
        case WM_SIZE:
        case WM_SYSCOLORCHANGE:
        case WM_SETTINGCHANGE:
            chooser.Place();
            return 0;
        case WM_ERASEBKGND:
            chooser.Paint(reinterpret_cast<HDC>(wParam));
            return TRUE;
        case WM_GETMINMAXINFO:
            reinterpret_cast<MINMAXINFO*>(lParam)->ptMinTrackSize = SmallestSize;
            return 0;
        case WM_COMMAND:
            chooser.Command(LOWORD(wParam), HIWORD(wParam), lParam != 0);
            return 0;
        case WM_NOTIFY:
            return chooser.Hear(*reinterpret_cast<const NMHDR*>(lParam));
        case WM_CLOSE:
            chooser.Cancel();
            return 0;
        case WM_HELP:
            return ShowHelp(chooser, lParam);
        case WM_DESTROY:
            chooser.Destroy();
            return 0;
        default:
            return Pane_Default(pane, message, wParam, lParam);
    }
}

/// Files have no place here, and none in the list behind the dialog either.
LRESULT OnDrop(Pane&, OpenList*, POINT, int mode) { return mode == DROP_HOVER ? IDC_NO : TRUE; }

const PaneDescriptor Kind{.message = OnMessage, .drop = OnDrop};

PlugInChooser::PlugInChooser(const ChooserRequest& opened, ChosenChain&& chosen)
    : Pane(Kind, ChooserPaneId),
      request(opened),
      graph(*opened.graph),
      initial(chosen),
      chain(std::move(chosen)),
      selected(opened.selected ? *opened.selected : 0),
      tree(program.plugInSettings, Chooser_Installed()) {}

LRESULT PlugInChooser::Create() {
    CreateExplorer();
    constexpr std::pair<int, UINT> Buttons[] = {
        {OkButton, 1308}, {CancelButton, 1309}, {AddButton, 1310}, {RemoveButton, 1326}, {SaveAsButton, 1327}};
    for (const auto& [id, text] : Buttons) {
        const HWND button = CreateWindowEx(0, "Button", ProgramText(text), WS_CHILD | WS_VISIBLE | WS_TABSTOP, 0, 0, 0,
                                           0, window, ChildId(id), program.instance, nullptr);
        SendMessage(button, WM_SETFONT, reinterpret_cast<WPARAM>(QvGetUIFont(QVFONT_UI)), FALSE);
    }
    constexpr DWORD MoreTabs = 32;
    const tQVTABS room{.size = offsetof(tQVTABS, items),
                       .count = static_cast<DWORD>(chain.maximum == ChosenChain::Unlimited ? chain.Count() + MoreTabs
                                                                                           : chain.maximum)};
    strip = CreateWindowEx(0, QVTABCONTROL_CLASS, "", WS_CHILD | WS_TABSTOP | QVTCS_ALTERNATESHAPE | QVTCS_NORMALFONT,
                           0, 0, 0, 0, window, ChildId(StripId), program.instance, const_cast<tQVTABS*>(&room));
    toolbar = Toolbar_Create(window, ToolbarId, Arrows);
    ShowChain(selected);
    SetFocus(GetDlgItem(explorer, ListPane));
    return explorer ? 0 : -1;
}

void PlugInChooser::CreateExplorer() {
    BYTE saved[EXPLORER_STOREDBYTES + sizeof(DWORD)]{};
    _initexpwindow state{.flags = EXPSTATE_TREE, .treeWidth = UsualTreeWidth};
    const ChooserNode* folder = &tree.Effects();
    if (QvGetMetricBinary(program.plugInSettings, ViewValue, saved, sizeof saved) == sizeof saved &&
        ExplorerState_Read(saved, EXPLORER_STOREDBYTES, &state)) {
        DWORD id = 0;
        std::memcpy(&id, saved + EXPLORER_STOREDBYTES, sizeof id);
        const ChooserNode* const last = tree.Find(id);
        if (last && last->IsFolder() && last->parent) folder = last;
    }
    const auto storage = ComPtr<ChooserStorage>::Adopt(new ChooserStorage(tree, window));
    state.storage = storage.Get();
    state.focusPane = ListPane;
    lstrcpyn(state.path, tree.PathOf(*folder).c_str(), sizeof state.path);
    explorer = CreateWindowEx(0, QVEXPLORER_CLASS, "",
                              WS_CHILD | WS_VISIBLE | WS_GROUP | WS_TABSTOP | QVEXPS_DRAGSITEMS | QVEXPS_BROWSEATONCE,
                              0, 0, 0, 0, window, ChildId(ExplorerId), program.instance, &state);
}

void PlugInChooser::Destroy() {
    RECT frame;
    GetWindowRect(window, &frame);
    const LONG size[] = {frame.right - frame.left, frame.bottom - frame.top};
    QvSetMetricBinary(program.plugInSettings, SizeValue, size, sizeof size);
    if (const ChooserNode* const folder = CurrentFolder()) {
        _initexpwindow state{};
        SendMessage(explorer, QVEXPM_GETSTATE, 0, reinterpret_cast<LPARAM>(&state));
        std::vector<BYTE> view = ExplorerState_Pack(state);
        const auto* const id = reinterpret_cast<const BYTE*>(&folder->id);
        view.insert(view.end(), id, id + sizeof folder->id);
        QvSetMetricBinary(program.plugInSettings, ViewValue, view.data(), static_cast<LONG>(view.size()));
    }
    if (tree.IsChanged()) {
        tree.Save();
        PlugInList_Free();
    }
    if (request.selected) *request.selected = selected;
}

void PlugInChooser::Place() {
    SIZE widest{};
    for (const int id : {OkButton, CancelButton, AddButton, RemoveButton, SaveAsButton}) {
        char text[64]{};
        SIZE size{};
        GetWindowText(Item(id), text, sizeof text);
        QvGetTextExtent(QvGetUIFont(QVFONT_UI), text, lstrlen(text), &size);
        widest = {std::max(widest.cx, size.cx), std::max(widest.cy, size.cy)};
    }
    RECT client;
    GetClientRect(window, &client);
    const SIZE character = *QvGetUIFontSize(QVFONT_UI);
    places = LayOut({client.right, client.bottom}, character, widest, character.cy + 8, Toolbar_GetSize(toolbar));
    const auto move = [](HWND control, const RECT& place) {
        MoveWindow(control, place.left, place.top, place.right - place.left, place.bottom - place.top, TRUE);
    };
    move(explorer, places.explorer);
    move(strip, places.strip);
    move(toolbar, places.toolbar);
    std::size_t place = 0;
    for (const int id : {OkButton, CancelButton, AddButton, RemoveButton, SaveAsButton})
        move(Item(id), places.buttons[place++]);
    InvalidateRect(window, nullptr, TRUE);
}

void PlugInChooser::Paint(HDC dc) const {
    RECT client, box = places.box;
    GetClientRect(window, &client);
    FillRect(dc, &client, GetSysColorBrush(COLOR_BTNFACE));
    FillRect(dc, &box, GetSysColorBrush(isBoxMarked ? COLOR_HIGHLIGHT : COLOR_BTNSHADOW));
    InflateRect(&box, -1, -1);
    FillRect(dc, &box, GetSysColorBrush(COLOR_BTNFACE));
    if (chain.Count()) return;
    const HGDIOBJ old = SelectObject(dc, QvGetUIFont(QVFONT_UI));
    SetBkMode(dc, TRANSPARENT);
    SetTextColor(dc, GetSysColor(COLOR_GRAYTEXT));
    DrawText(dc, ProgramText(TEXT_NOPLUGINS), -1, &box, DT_CENTER | DT_VCENTER | DT_SINGLELINE);
    SelectObject(dc, old);
}

// ---- The chain

void PlugInChooser::ShowChain(int select) {
    selected = std::clamp(select, 0, std::max(chain.Count() - 1, 0));
    std::vector<BYTE> record(sizeof(tQVTABS) + chain.effects.size() * sizeof(tQVTABITEM));
    auto& tabs = *reinterpret_cast<tQVTABS*>(record.data());
    tabs = {static_cast<DWORD>(record.size()), static_cast<DWORD>(chain.Count()), QVTABS_REORDER, {}};
    for (std::size_t i = 0; i < chain.effects.size(); ++i) {
        lstrcpyn(tabs.items[i].text, TabText(chain.effects[i].name).c_str(), sizeof tabs.items[i].text);
        tabs.items[i].data = static_cast<int>(i);
    }
    SendMessage(strip, QVTCM_SETTABS, 0, reinterpret_cast<LPARAM>(&tabs));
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

void PlugInChooser::Add() {
    const std::vector<ChooserNode*> nodes = Selection();
    if (nodes.size() == 1 && nodes.front()->IsPackage()) return LoadPackage(*nodes.front());
    const int before = chain.Count();
    bool isAnyNew = false;
    for (const ChooserNode* node : nodes) {
        if (!node->IsPlugIn()) continue;
        if (chain.maximum == 1) chain.effects.clear();
        if (chain.Room() == 0) break;
        chain.effects.push_back({node->guid, node->name, {}, {}});
        isAnyNew = true;
    }
    if (isAnyNew) Apply(std::max(chain.Count() - 1, before));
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

void PlugInChooser::LoadPackage(const ChooserNode& package) {
    const PackageAnswer answer = Package_Load(window, graph, package);
    if (answer == PackageAnswer::Delete) {
        FXPackage_DeletePackage(package.guid);
        tree.Delete(*tree.FindGuid(package.guid));
        SendMessage(explorer, QVEXPM_REFRESH, 0, 0);
    }
    if (answer != PackageAnswer::Loaded) {
        chain.PutInto(graph);
        return;
    }
    isTouched = true;
    const int maximum = chain.maximum;
    chain = ChosenChain::Of(graph);
    chain.maximum = maximum;
    ShowChain(chain.Count() - 1);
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
    if (SendMessage(strip, QVTCM_ISREORDERING, 0, 0))
        SendMessage(strip, WM_CANCELMODE, 0, 0);
    else if (isDragging)
        SendMessage(explorer, WM_CANCELMODE, 0, 0);
    else
        Cancel();
}

void PlugInChooser::Command(UINT id, UINT notice, bool isFromControl) {
    switch (id) {
        case IDOK:
            // Return means what the focus is on; else the button that looks like it.
            if (IsChild(explorer, GetFocus()))
                SendMessage(explorer, WM_COMMAND, IDOK, 0);
            else
                IsWindowEnabled(Item(AddButton)) ? Add() : Accept();
            break;
        case IDCANCEL:
            if (!isFromControl) Escape();
            break;
        case OkButton:
            Accept();
            break;
        case CancelButton:
            Cancel();
            break;
        case AddButton:
            Add();
            break;
        case RemoveButton:
            Remove();
            break;
        case SaveAsButton:
            SavePackage();
            break;
        case ShiftLeft:
            Shift(selected, selected - 1);
            break;
        case ShiftRight:
            Shift(selected, selected + 1);
            break;
        case StripId:
            selected = static_cast<int>(notice);
            UpdateButtons();
            break;
        case CHOOSER_REFRESH:
            for (ChosenEffect& effect : chain.effects)
                if (const std::string name = PlugInList_GetName(effect.classId); !name.empty()) effect.name = name;
            ShowChain(selected);
            SendMessage(explorer, QVEXPM_REFRESH, 0, 0);
            break;
        default:
            break;
    }
}

// ---- The folders

std::vector<ChooserNode*> PlugInChooser::NodesOf(const tQVLIST* records) const {
    std::vector<ChooserNode*> nodes;
    for (LONG i = 0; records && i < records->count; ++i)
        if (ChooserNode* const node = ChooserNode_Of(tree, QvList_Item<_EXPSELITEM>(records, i)->data))
            nodes.push_back(node);
    return nodes;
}

std::vector<ChooserNode*> PlugInChooser::Selection() const {
    const UniqueRecords records(ExpList_Create());
    SendMessage(explorer, QVEXPM_GETSELECTION, 0, reinterpret_cast<LPARAM>(records.get()));
    return NodesOf(records.get());
}

ChooserNode* PlugInChooser::CurrentFolder() const {
    DWORD_PTR data = 0;
    SendMessage(explorer, QVEXPM_GETCURRENTITEM, reinterpret_cast<WPARAM>(&data), 0);
    return tree.Find(static_cast<DWORD>(data));
}

void PlugInChooser::UpdateButtons() {
    const std::vector<ChooserNode*> nodes = Selection();
    const auto count =
        static_cast<int>(std::ranges::count_if(nodes, [](const ChooserNode* node) { return !node->IsFolder(); }));
    const bool canAdd = count > 0 && (chain.maximum == 1 ? count == 1 : count <= chain.Room());
    EnableWindow(Item(AddButton), canAdd);
    for (const int id : {RemoveButton, SaveAsButton}) EnableWindow(Item(id), chain.Count() > 0);
    Toolbar_Enable(toolbar, ShiftLeft, selected > 0);
    Toolbar_Enable(toolbar, ShiftRight, selected + 1 < chain.Count());

    const HWND usual = Item(canAdd ? AddButton : OkButton), focus = GetFocus();
    for (const int id : {OkButton, AddButton})
        SendMessage(Item(id), BM_SETSTYLE, Item(id) == usual ? BS_DEFPUSHBUTTON : BS_PUSHBUTTON, TRUE);
    if (focus && GetParent(focus) == window && !IsWindowEnabled(focus)) SetFocus(usual);
}

LRESULT PlugInChooser::Hear(const NMHDR& header) {
    if (header.hwndFrom == strip && header.code == static_cast<UINT>(QVTCN_REORDERED)) {
        const auto& notice = reinterpret_cast<const QVTABNOTIFY&>(header);
        Shift(notice.index, notice.value);
        return 0;
    }
    return header.idFrom == ExplorerId ? HearExplorer(static_cast<const _EXPNOTIFY&>(header)) : 0;
}

LRESULT PlugInChooser::HearExplorer(const _EXPNOTIFY& notice) {
    switch (notice.code) {
        case QVEXPN_BEGINDRAG:
        case QVEXPN_BEGINRDRAG:
            isDragging = true;
            return MoveCursor;
        case QVEXPN_DRAGOUT:
        case QVEXPN_RDRAGOUT:
            return DragOver(notice);
        case QVEXPN_DROPOUT:
        case QVEXPN_RDROPOUT:
            isDragging = false;
            Drop(notice);
            return 0;
        case QVEXPN_DRAGCANCEL:
        case QVEXPN_RDRAGCANCEL:
            isDragging = false;
            ClearMarks();
            return 0;
        case QVEXPN_OPEN:
            Add();
            if (chain.maximum == 1 && chain.Count() == 1) Accept();
            return 0;
        case QVEXPN_SELCHANGE:
            UpdateButtons();
            return 0;
        case QVEXPN_LISTCONTEXTMENU:
            ShowMenu(Selection().empty() ? BackgroundMenu : ListMenu, notice);
            return 0;
        case QVEXPN_TREECONTEXTMENU:
            ShowMenu(FolderMenu, notice);
            return 0;
        case QVEXPN_VIEWMENU:
            ShowMenu(ViewMenu, notice);
            return 0;
        case QVEXPN_GETTOOLTIP: {
            auto& tip = *reinterpret_cast<NMTTDISPINFO*>(notice.data);
            if (notice.idFrom >= EXPCMD_UP && notice.idFrom <= EXPCMD_VIEWS)
                lstrcpyn(tip.szText, ProgramText(FirstExplorerTip + static_cast<UINT>(notice.idFrom) - EXPCMD_UP),
                         sizeof tip.szText);
            return 0;
        }
        case QVEXPN_TOOLBARSETUP: {
            auto& setup = const_cast<EXPTOOLBARSETUP&>(static_cast<const EXPTOOLBARSETUP&>(notice));
            const GlyphStrip& images = Skin_Current().explorerButtons;
            setup.normal = images.normal;
            setup.hot = images.hot;
            setup.disabled = images.disabled;
            return 0;
        }
        default:
            return 0;
    }
}

void PlugInChooser::ShowMenu(UINT menu, const _EXPNOTIFY& notice) {
    const HMENU popup = Menu_LoadPopup(menu, 0);
    if (!popup) return;
    _initexpwindow state{};
    SendMessage(explorer, QVEXPM_GETSTATE, 0, reinterpret_cast<LPARAM>(&state));
    const std::vector<ChooserNode*> nodes = menu == FolderMenu ? std::vector{CurrentFolder()} : Selection();
    const auto enable = [popup](UINT command, bool isPossible) {
        EnableMenuItem(popup, command, MF_BYCOMMAND | (isPossible ? MF_ENABLED : MF_GRAYED));
    };
    enable(DeleteItem, std::ranges::all_of(nodes, [](const ChooserNode* node) {
               return node && !node->IsFixed() && !node->IsPlugIn();
           }));
    enable(RenameItem, !nodes.empty() && nodes.front() && !nodes.front()->IsFixed());
    const ChooserNode* const folder = CurrentFolder();
    enable(NewFolderItem, folder && folder->kind & CHOOSER_TAKESITEMS);
    CheckMenuItem(popup, ShowTree, MF_BYCOMMAND | (state.flags & EXPSTATE_TREE ? MF_CHECKED : MF_UNCHECKED));
    const POINT place{notice.x, notice.y};
    RunMenuCommand(Menu_TrackPopup(window, popup, &place, TPM_RIGHTBUTTON));
}

void PlugInChooser::RunMenuCommand(UINT command) {
    switch (command) {
        case DeleteItem:
            SendMessage(explorer, QVEXPM_DELETE, 0, 0);
            break;
        case RenameItem:
            SendMessage(explorer, QVEXPM_RENAME, 0, 0);
            break;
        case ShowTree:
            SendMessage(explorer, WM_COMMAND, EXPCMD_TREE, 0);
            break;
        case RefreshItem:
            SendMessage(explorer, QVEXPM_REFRESH, 0, 0);
            break;
        case NewFolderItem:
            SendMessage(explorer, QVEXPM_NEWFOLDER, 0, 0);
            break;
        default:
            break;
    }
}

// ---- Dragging to the chain

void PlugInChooser::ClearMarks() {
    SendMessage(strip, QVTCM_HIDEGAP, 0, 0);
    if (std::exchange(isBoxMarked, false)) InvalidateRect(window, &places.box, TRUE);
}

int PlugInChooser::GapAt(POINT screen) const {
    const LPARAM point = MAKELPARAM(static_cast<WORD>(screen.x), static_cast<WORD>(screen.y));
    const auto gap = static_cast<int>(SendMessage(strip, QVTCM_GAPAT, 0, point));
    return gap < 0 ? chain.Count() : gap;
}

/// Effects go to a place between the tabs. A package takes the place of the whole chain.
UINT PlugInChooser::DragOver(const _EXPNOTIFY& notice) {
    const std::vector<ChooserNode*> nodes = NodesOf(reinterpret_cast<const tQVLIST*>(notice.data));
    POINT point{notice.x, notice.y};
    ScreenToClient(window, &point);
    const bool isOver = PtInRect(&places.box, point) != 0;
    const bool isPlugIn = Has(nodes, &ChooserNode::IsPlugIn), isPackage = Has(nodes, &ChooserNode::IsPackage);
    if (!isOver || !(isPackage || (isPlugIn && chain.Room() > 0))) {
        ClearMarks();
        return IDC_NO;
    }
    if (isPackage || !chain.Count()) {
        if (!std::exchange(isBoxMarked, true)) InvalidateRect(window, &places.box, TRUE);
    } else {
        SendMessage(strip, QVTCM_SHOWGAP, static_cast<WPARAM>(GapAt({notice.x, notice.y})), 0);
    }
    return MoveCursor;
}

void PlugInChooser::Drop(const _EXPNOTIFY& notice) {
    const UINT cursor = DragOver(notice);
    ClearMarks();
    if (cursor == IDC_NO) return;
    const std::vector<ChooserNode*> nodes = NodesOf(reinterpret_cast<const tQVLIST*>(notice.data));
    const ChooserNode* package = nullptr;
    for (const ChooserNode* node : nodes)
        if (node->IsPackage()) package = node;
    if (package) return LoadPackage(*package);
    const int place = GapAt({notice.x, notice.y});
    const int room = chain.Room();
    int added = 0;
    bool isFull = false;
    for (const ChooserNode* node : nodes) {
        if (!node->IsPlugIn()) continue;
        isFull = added == room;
        if (isFull) break;
        chain.effects.insert(chain.effects.begin() + place + added++, {node->guid, node->name, {}, {}});
    }
    Apply(place + added - 1);
    if (isFull) QvMsgBoxId(program.language, window, MB_ICONEXCLAMATION, TEXT_CHAINFULL);
}

}  // namespace

HRESULT PlugInChooser_RunForGraph(void* context, ChooserChain* memory) {
    const auto& request = *static_cast<const ChooserRequest*>(context);
    ChosenChain chain = ChosenChain::Take(*memory);
    if (!program.frame) return MakeHresult(0x8004E00F);
    LONG size[2]{};
    if (QvGetMetricBinary(program.plugInSettings, SizeValue, size, sizeof size) != sizeof size ||
        size[0] < SmallestSize.x || size[1] < SmallestSize.y) {
        size[0] = UsualSize.cx;
        size[1] = UsualSize.cy;
    }
    RECT frame;
    GetWindowRect(program.frame, &frame);
    const LONG left = (frame.left + frame.right - size[0]) / 2, top = (frame.top + frame.bottom - size[1]) / 2;
    RECT place{left, top, left + size[0], top + size[1]};
    QvForceRectOntoDesktop(&place, 10, 10);
    const INT_PTR result =
        Pane_RunModal(program.frameState, request.owner, std::make_unique<PlugInChooser>(request, std::move(chain)),
                      ProgramText(TEXT_CHOOSER), place);
    return result == IDOK ? S_OK : S_FALSE;
}
