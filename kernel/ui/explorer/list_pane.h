#pragma once

#include <string>

#include "kernel/ui/explorer/folder.h"
#include "platform/controls/list_view.h"

class Explorer;

/// Where the menu key opens the menu of a list: at its focused row, if that is selected.
POINT MenuCorner(HWND list);

/// What is in the selected folder. Each row keeps the position of its item.
class ExplorerList {
public:
    explicit ExplorerList(Explorer& explorer) : explorer_(explorer) {}

    void Create();
    void SetImages() const;
    void SetViewStyle() const;

    HWND Window() const { return window_; }
    const std::shared_ptr<Folder>& Shown() const { return shown_; }
    /// Null empties the list.
    void Show(std::shared_ptr<Folder> folder);

    /// How far the user had scrolled, while the list is filled anew.
    struct View {
        bool hadFocus = false;
        int last = 0;
    };
    View RememberView() const;
    void ReturnToView(const View& view) const;

    /// After items have changed their kind.
    void CountSelection();
    int SelectedCount() const { return folders_ + others_; }
    ItemPlace PlaceOf(int row) const;
    std::vector<ItemPlace> Selected() const;
    ItemPlace SelectedOne() const;
    int RowAt(POINT screen) const;
    int RowOf(LONG position) const;
    /// With the focused one first, if that is wanted. How many there are.
    int AddRecords(tQVLIST* records, bool focusedFirst, bool all);
    void SelectAll() const;
    void FocusFirst() const;
    void SelectPaths(tQVLIST* paths) const;

    void AddNewItem(LONG position);
    void StartRename() const;
    void CancelEdit() const;
    void ShowName(const ItemPlace& item) const;
    void Delete();
    void Open();

    void ReadColumns();
    void ApplyColumnOrder() const;

    const std::string& CurrentAddress() const { return currentAddress_; }
    /// When the window previews by itself what is selected.
    void SchedulePreview();
    void PreviewSoon();
    /// TRUE when one was still to come; else what the host says.
    LRESULT StopPreview();
    void PreviewNow();
    void OnTimer();

    LRESULT Hear(const NMHDR& header, LPARAM lParam);

private:
    void Fill();
    void InsertRow(int row, LONG position);
    void SetColumns(int view, const std::string& captions);
    void Sort();
    void SortByColumn(int column);
    void HearItem(const NMLISTVIEW& notice);
    void TellOfSelection();
    void MakeCurrent(const ItemPlace& item);
    LRESULT HearKey(WORD key);
    LRESULT HearClick(const NMLISTVIEW& notice, LPARAM lParam);
    void OpenRow(int row);
    void OpenMenu(POINT screen);
    bool GoToTarget();
    void StartDrag(const NMLISTVIEW& notice, bool isRight);
    HIMAGELIST OutlineSelection(POINT* corner) const;
    LRESULT DrawCustom(LPARAM lParam);

    Explorer& explorer_;
    HWND window_ = nullptr;
    std::shared_ptr<Folder> shown_;
    int folders_ = 0, others_ = 0;  ///< selected ones
    std::string currentAddress_;    ///< of the one selected item, unless that is a folder
    bool isPreviewDue_ = false;
    bool forwardsDrawing_ = false;
};
