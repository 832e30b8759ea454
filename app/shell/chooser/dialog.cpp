#include "app/shell/chooser/dialog.h"

#include <algorithm>
#include <cstring>

#include "app/conversion/script/installed_effects.h"
#include "app/program_texts.h"
#include "app/shell/chooser/window.h"
#include "app/shell/frame/frame.h"
#include "app/shell/toolbars/toolbars.h"
#include "kernel/controls/tab_control.h"
#include "kernel/ui/help_files.h"
#include "kernel/ui/ui_resources.h"
#include "kernel/ui/window_tools.h"
#include "platform/base/text.h"

namespace {

constexpr UINT ChooserPaneId = 301;
constexpr ToolbarButton Arrows[] = {{72, CHOOSER_SHIFTLEFT, 1319}, {73, CHOOSER_SHIFTRIGHT, 1320}};

constexpr int AddressBox = 2, FolderTree = 3, ItemList = 4;  // of the explorer
constexpr DWORD HelpTexts[][2] = {
    {CHOOSER_SAVEAS, 61000}, {CHOOSER_ADD, 61050},    {CHOOSER_CANCEL, 3},        {CHOOSER_OK, 2},
    {CHOOSER_STRIP, 61100},  {CHOOSER_REMOVE, 61150}, {CHOOSER_SHIFTLEFT, 61200}, {CHOOSER_SHIFTRIGHT, 61250},
    {AddressBox, 61300},     {FolderTree, 61350},     {ItemList, 61400},          {}};

// Of the store.
constexpr LONG SizeValue = 0;
constexpr LONG ViewValue = 1;
constexpr SIZE UsualSize{512, 256};
constexpr POINT SmallestSize{384, 148};
constexpr LONG UsualTreeWidth = 150;

// ---- Where everything lies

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

LRESULT ShowHelp(const PlugInChooser& chooser, LPARAM lParam) {
    auto* const help = reinterpret_cast<HELPINFO*>(lParam);
    // Message boxes ask here, too, and their buttons have the numbers of other things.
    if (!help || !IsChild(chooser.window, static_cast<HWND>(help->hItemHandle))) return FALSE;
    for (const HWND toolbar : {chooser.toolbar, GetDlgItem(chooser.explorer, 1)})
        if (help->hItemHandle == toolbar) QvHelp_HitTestToolbar(toolbar, help);
    QvHelp_ContextPopupHelp(QVHELP_WINHELP, chooser.window, 0, help->iCtrlId, *HelpTexts, nullptr);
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

const PaneDescriptor Kind{.message = OnMessage};

}  // namespace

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
    constexpr std::pair<int, UINT> Buttons[] = {{CHOOSER_OK, 1308},
                                                {CHOOSER_CANCEL, 1309},
                                                {CHOOSER_ADD, 1310},
                                                {CHOOSER_REMOVE, 1326},
                                                {CHOOSER_SAVEAS, 1327}};
    for (const auto& [id, text] : Buttons) {
        const HWND button = CreateWindowEx(0, "Button", ProgramText(text), WS_CHILD | WS_VISIBLE | WS_TABSTOP, 0, 0, 0,
                                           0, window, ChildId(id), program.instance, nullptr);
        SendMessage(button, WM_SETFONT, reinterpret_cast<WPARAM>(QvGetUIFont(QVFONT_UI)), FALSE);
    }
    constexpr DWORD MoreTabs = 32;
    const tQVTABS room{.size = offsetof(tQVTABS, items),
                       .count = static_cast<DWORD>(chain.maximum == ChosenChain::Unlimited ? chain.Count() + MoreTabs
                                                                                           : chain.maximum)};
    strip = CreateWindowEx(0, QVTABCONTROL_CLASS, "",
                           WS_CHILD | WS_TABSTOP | QVTCS_ALTERNATESHAPE | QVTCS_NORMALFONT | QVTCS_FOCUSRECT, 0, 0, 0,
                           0, window, ChildId(CHOOSER_STRIP), program.instance, const_cast<tQVTABS*>(&room));
    toolbar = Toolbar_Create(window, CHOOSER_TOOLBAR, Arrows);
    ShowChain(selected);
    SetFocus(GetDlgItem(explorer, ItemList));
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
    state.focusPane = ItemList;
    lstrcpyn(state.path, tree.PathOf(*folder).c_str(), sizeof state.path);
    explorer = CreateWindowEx(0, QVEXPLORER_CLASS, "",
                              WS_CHILD | WS_VISIBLE | WS_GROUP | WS_TABSTOP | QVEXPS_DRAGSITEMS | QVEXPS_BROWSEATONCE,
                              0, 0, 0, 0, window, ChildId(CHOOSER_EXPLORER), program.instance, &state);
}

void PlugInChooser::Destroy() {
    RECT frame;
    GetWindowRect(window, &frame);
    const LONG size[] = {frame.right - frame.left, frame.bottom - frame.top};
    QvSetMetricBinary(program.plugInSettings, SizeValue, size, sizeof size);
    if (const ChooserNode* const folder = CurrentFolder()) {
        _initexpwindow state{};
        SendMessage(explorer, QVEXPM_GETSTATE, 0, &state);
        std::vector<BYTE> view = ExplorerState_Pack(state);
        const auto* const id = reinterpret_cast<const BYTE*>(&folder->id);
        view.insert(view.end(), id, id + sizeof folder->id);
        QvSetMetricBinary(program.plugInSettings, ViewValue, view.data(), static_cast<LONG>(view.size()));
    }
    if (tree.IsChanged()) {
        tree.Save();
        PlugInList_Free();
        NoteChange(0, SCRIPTCHANGE_NAMES);
    }
    if (request.selected) *request.selected = selected;
}

void PlugInChooser::Place() {
    SIZE widest{};
    for (const int id : CHOOSER_BUTTONS) {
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
    PlaceWindow(explorer, places.explorer);
    PlaceWindow(strip, places.strip);
    PlaceWindow(toolbar, places.toolbar);
    std::size_t place = 0;
    for (const int id : CHOOSER_BUTTONS) {
        const RECT& button = places.buttons[place++];
        PlaceWindow(Item(id), button);
        ShowWindow(Item(id), IsRectEmpty(&button) ? SW_HIDE : SW_SHOWNA);  // else Tab would lead to where nothing is
    }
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

/// Return means what the focus is on; else the button that looks like it. A folder is open as soon as it is selected.
void PlugInChooser::PressReturn() {
    const HWND focus = GetFocus();
    const bool isInTree = focus == GetDlgItem(explorer, FolderTree);
    if (!isInTree && IsChild(explorer, focus))
        SendMessage(explorer, WM_COMMAND, IDOK, 0);
    else if (IsWindowEnabled(Item(CHOOSER_ADD)))
        Choose();
    else if (!isInTree)
        Accept();
}

void PlugInChooser::Command(UINT id, UINT notice, bool isFromControl) {
    switch (id) {
        case IDOK:
            PressReturn();
            break;
        case IDCANCEL:
            if (!isFromControl) Escape();
            break;
        case CHOOSER_OK:
            Accept();
            break;
        case CHOOSER_CANCEL:
            Cancel();
            break;
        case CHOOSER_ADD:
            Add();
            break;
        case CHOOSER_REMOVE:
            Remove();
            break;
        case CHOOSER_SAVEAS:
            SavePackage();
            break;
        case CHOOSER_SHIFTLEFT:
            Shift(selected, selected - 1);
            break;
        case CHOOSER_SHIFTRIGHT:
            Shift(selected, selected + 1);
            break;
        case CHOOSER_STRIP:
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
