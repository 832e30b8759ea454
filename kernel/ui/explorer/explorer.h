#pragma once

#include <optional>

#include "kernel/ui/explorer/address_pane.h"
#include "kernel/ui/explorer/browse.h"
#include "kernel/ui/explorer/drag.h"
#include "kernel/ui/explorer/layout.h"
#include "kernel/ui/explorer/list_pane.h"
#include "kernel/ui/explorer/region_pane.h"
#include "kernel/ui/explorer/toolbar_pane.h"
#include "kernel/ui/explorer/tree_pane.h"
#include "kernel/ui/explorer/window.h"
#include "kernel/ui/wheel.h"
#include "platform/window/dialog.h"

// The record of an explorer window: what its panes share, and the way to its storage and its host.
//
// Both may do anything before their call returns, also change the items or end the window. So panes hold on to folders,
// not to items, and look again after each call. While the storage is at work itself, nothing may change under its feet:
// what would is left out, or comes later.

enum ExplorerPane : int { PaneNone, PaneToolbar, PaneAddress, PaneTree, PaneList, PaneCaption, PaneRegions };

enum class ExplorerView { List, Details, LargeIcons };

class Explorer {
public:
    explicit Explorer(HWND window);
    ~Explorer();
    Explorer(const Explorer&) = delete;
    Explorer& operator=(const Explorer&) = delete;

    LRESULT Handle(UINT message, WPARAM wParam, LPARAM lParam);

    // ---- The storage

    /// Its answer; 0 is success.
    int Ask(_EXPMSG& message);
    /// What it writes into `value`; 0 when it doesn't serve the code.
    LONG_PTR AskValue(DWORD code);
    /// Empty when the storage has none, also because it is too long.
    std::string AddressOf(const ItemPlace& item);
    /// A name for the item, or a path, as the user has typed it.
    std::string ReadTyped(const ItemPlace& item, const std::string& text);
    /// The address that an item would have under another tree path.
    std::string AddressOf(const ItemPlace& item, const std::string& treePath);
    std::string AskText(DWORD code, const ItemPlace& item, const std::string& text);
    /// The storage or the first browse is at work: the items stay as they are.
    bool IsFrozen() const { return asking_ > 0 || browse.IsRunning(); }
    void RefreshLater();

    // ---- The host

    LRESULT Notify(UINT code, _EXPNOTIFY notice = {}, HWND from = nullptr);
    /// For notices that the host writes into.
    LRESULT Tell(_EXPNOTIFY& notice, HWND from = nullptr);
    /// Notifies with a list of _EXPSELITEM. True when the host has taken it over.
    bool Offer(UINT code, UniqueList& items, _EXPNOTIFY notice = {}, HWND from = nullptr);
    void HearFocus(ExplorerPane pane, bool isGained);
    void UpdateToolbarLater();

    // ---- Records of items

    void AddRecord(tQVLIST* records, const ItemPlace& item, DWORD state = 0);

    // ---- Work that several panes do

    void LayOut();
    void LookAgain();
    void CancelDrag();  ///< of items or of a bar
    void SetPatterns(const std::vector<std::string>& wanted);
    void GoToTyped(const std::string& text);
    /// Also goes there, if that is wanted.
    std::shared_ptr<Folder> FindTyped(const std::string& text, bool selects);
    void Rename(const ItemPlace& item, const std::string& typed);
    /// FALSE: nothing was deleted.
    bool Delete(const std::vector<ItemPlace>& items);
    bool AddFavorites(const std::vector<ItemPlace>& items);
    void OpenFolder(const ItemPlace& item);
    void GoUp();

    bool HasStyle(DWORD style) const { return (GetWindowLong(window, GWL_STYLE) & style) != 0; }
    bool AllowsRegions() const { return HasStyle(QVEXPS_REGIONS | QVEXPS_TREEBUTTON); }
    HWND PaneWindow(int pane) const { return GetDlgItem(window, pane); }
    bool HasFocusIn(ExplorerPane pane) const;

    const HWND window;
    HWND host = nullptr;
    ComPtr<IExpStorage> storage;
    HIMAGELIST smallImages = nullptr, largeImages = nullptr;  ///< the storage's

    ExplorerView view = ExplorerView::List;
    int columnView = -1;  ///< which of the views the columns show; -1 before there are any
    EXPVIEW views[EXPLORER_VIEWS]{};
    int columnOrders[EXPLORER_VIEWS][EXPLORER_COLUMNS]{};
    bool isFiltering = false;
    bool previewsItself = false;
    bool showsCaption = false;
    bool hasTopBand = false;  ///< and addresses in it
    bool alwaysMoves = false;
    bool judgesDrags = false;
    bool isNavigating = false;  ///< the window goes to a folder by itself, which then comes to the top
    UINT previewDelay = 0;
    UniqueList patterns;
    tQVLIST* filterData = nullptr;
    EXPFILTER filter = nullptr;
    ExplorerMeasures measures;

    ExplorerTree tree;
    ExplorerList list;
    ExplorerToolbar toolbar;
    ExplorerAddress address;
    ExplorerRegions regions;
    ExplorerDrag drag;
    ExplorerBrowse browse;

private:
    enum class Bar { None, Tree, Regions };

    bool Create(const CREATESTRUCT& creation);
    void Destroy();
    void FreeStorage();
    bool Attach(_initexpwindow& state);
    void ShowPanes(const _initexpwindow& state);
    void OpenFirst(const _initexpwindow& state);
    void EndOpening();
    void GetState(_initexpwindow& state);
    void SetState(_initexpwindow state);

    void CreateCaption();
    int CaptionHeight() const;

    LRESULT HandlePrivate(UINT message, WPARAM wParam, LPARAM lParam);
    bool HandleMouse(UINT message, POINT client);
    bool SetBarCursor();
    Bar BarAt(POINT client) const;
    int& WantedOf(Bar bar) { return bar == Bar::Tree ? measures.treeBar.wanted : measures.regionBar.wanted; }
    LRESULT HearPane(const NMHDR& header, LPARAM lParam);
    LRESULT DrawItem(UINT message, LPARAM lParam);
    LRESULT TurnWheel(WPARAM wParam, LPARAM lParam);
    void StartScrolling(POINT point);
    void Command(UINT command);
    void PressReturn();
    void PressEscape();
    void TurnViews();
    void SetView(ExplorerView wanted);
    void ShowTree(bool isShown);
    void ShowRegions(bool isShown);

    bool HitTest(POINT screen, EXPHIT& hit);
    void Refresh(LPCSTR path);
    void RefreshPath(LPCSTR path);
    void SelectPaths(tQVLIST* paths);
    bool GetCurrentItem(DWORD_PTR* data, tQVLIST* records);
    void StartRename();
    void DeleteSelection();
    void AddSelectionToFavorites();
    void MakeNewFolder(bool isInSelection);
    void SetColumnOrders(const int* orders);

    int id_ = 0;
    int asking_ = 0;
    bool isGone_ = false;
    bool isRefreshDue_ = false, isToolbarDue_ = false, hasFocus_ = false;
    ExplorerPane lastPane_ = PaneNone;
    std::string pendingPath_;  ///< until the first browse is through
    int focusPane_ = 0;
    Bar draggedBar_ = Bar::None;
    int grabOffset_ = 0;
    int wantedBefore_ = 0;  ///< of the dragged bar
    QVAUTOSCROLL scrolling_{};
};

constexpr UINT EXPLORER_LOOKAGAIN = WM_APP + 3;  ///< focus and selection have settled

/// Without redrawing while it lives.
class RedrawOff {
public:
    explicit RedrawOff(HWND window) : window_(window) { SendMessage(window, WM_SETREDRAW, FALSE, 0); }
    ~RedrawOff() {
        SendMessage(window_, WM_SETREDRAW, TRUE, 0);
        InvalidateRect(window_, nullptr, TRUE);
    }
    RedrawOff(const RedrawOff&) = delete;
    RedrawOff& operator=(const RedrawOff&) = delete;

private:
    HWND window_;
};
