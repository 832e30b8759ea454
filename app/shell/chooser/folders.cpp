#include <algorithm>

#include "app/program_texts.h"
#include "app/shell/chooser/window.h"
#include "app/shell/commands/menus.h"
#include "app/shell/frame/frame.h"
#include "app/shell/toolbars/toolbars.h"
#include "kernel/controls/tab_control.h"
#include "kernel/ui/msgbox.h"
#include "platform/base/text.h"
#include "platform/controls/button.h"
#include "platform/controls/tooltip.h"

// What the explorer window tells of the folders, and what is dragged from them to the chain.

namespace {

constexpr UINT ViewMenu = 462, BackgroundMenu = 463, ListMenu = 464, FolderMenu = 465;
constexpr UINT DeleteItem = 40132, RenameItem = 40133, ShowTree = 40134, RefreshItem = 40140, NewFolderItem = 40141;
constexpr UINT FirstExplorerTip = 1187;

constexpr UINT MoveCursor = 16;

bool Has(const std::vector<ChooserNode*>& nodes, bool (ChooserNode::*is)() const) {
    return std::ranges::any_of(nodes, [is](const ChooserNode* node) { return (node->*is)(); });
}

/// What the explorer hands over, as long as it is needed.
struct DestroyRecords {
    void operator()(tQVLIST* list) const { QvList_Destroy(list); }
};
using UniqueRecords = std::unique_ptr<tQVLIST, DestroyRecords>;

}  // namespace

std::vector<ChooserNode*> PlugInChooser::NodesOf(const tQVLIST* records) const {
    std::vector<ChooserNode*> nodes;
    for (LONG i = 0; records && i < records->count; ++i)
        if (ChooserNode* const node = ChooserNode_Of(tree, QvList_Item<_EXPSELITEM>(records, i)->data))
            nodes.push_back(node);
    return nodes;
}

std::vector<ChooserNode*> PlugInChooser::Selection() const {
    const UniqueRecords records(ExpList_Create());
    SendMessage(explorer, QVEXPM_GETSELECTION, 0, records.get());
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
    const HWND focus = GetFocus();  // a button that ends now loses it
    EnableWindow(Item(CHOOSER_ADD), canAdd);
    for (const int id : {CHOOSER_REMOVE, CHOOSER_SAVEAS}) EnableWindow(Item(id), chain.Count() > 0);
    Toolbar_Enable(toolbar, CHOOSER_SHIFTLEFT, selected > 0);
    Toolbar_Enable(toolbar, CHOOSER_SHIFTRIGHT, selected + 1 < chain.Count());
    // No menu has its commands. Without one that can be used Tab would lead to where nothing is.
    const LONG_PTR style = GetWindowLong(toolbar, GWL_STYLE);
    if ((chain.Count() > 1) != ((style & WS_TABSTOP) != 0)) SetWindowLong(toolbar, GWL_STYLE, style ^ WS_TABSTOP);

    const HWND usual = Item(canAdd ? CHOOSER_ADD : CHOOSER_OK);
    for (const int id : CHOOSER_BUTTONS)
        SendMessage(Item(id), BM_SETSTYLE, Item(id) == usual ? BS_DEFPUSHBUTTON : BS_PUSHBUTTON, TRUE);
    // As long as a button has the keyboard the dialog gives that one the look: Return means it.
    SendMessage(window, DM_SETDEFID, 0, 0);
    if (focus && GetParent(focus) == window && !IsWindowEnabled(focus)) SetFocus(usual);
}

LRESULT PlugInChooser::Hear(const NMHDR& header) {
    if (header.hwndFrom == strip && header.code == static_cast<UINT>(QVTCN_REORDERED)) {
        const auto& notice = reinterpret_cast<const QVTABNOTIFY&>(header);
        Shift(notice.index, notice.value);
        return 0;
    }
    // The first questions come before the window is known, and those for tips name the button.
    const bool isOfExplorer = header.idFrom == CHOOSER_EXPLORER || header.hwndFrom == explorer;
    return isOfExplorer ? HearExplorer(static_cast<const _EXPNOTIFY&>(header)) : 0;
}

LRESULT PlugInChooser::HearExplorer(const _EXPNOTIFY& notice) {
    switch (notice.code) {
        case QVEXPN_BEGINDRAG:
        case QVEXPN_BEGINRDRAG:
            return MoveCursor;
        case QVEXPN_DRAGOUT:
        case QVEXPN_RDRAGOUT:
            return DragOver(notice);
        case QVEXPN_DROPOUT:
        case QVEXPN_RDROPOUT:
            Drop(notice);
            return 0;
        case QVEXPN_DRAGCANCEL:
        case QVEXPN_RDRAGCANCEL:
            ClearMarks();
            return 0;
        case QVEXPN_OPEN:
            Choose();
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
            const GlyphStrip& images = frame->skin.explorerButtons;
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
    SendMessage(explorer, QVEXPM_GETSTATE, 0, &state);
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
    if (package) {
        LoadPackage(*package);
        return;
    }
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
