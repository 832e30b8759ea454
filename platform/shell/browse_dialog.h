#pragma once

#include "platform/shell/folder_view.h"

// Internal to the shell side: what the dialogs around a folder view have in common.

class BrowseDialog {
public:
    BrowseDialog(const BrowseDialog&) = delete;
    BrowseDialog& operator=(const BrowseDialog&) = delete;

protected:
    static constexpr int Margin = 12, Gap = FolderView::Gap, LabelWidth = FolderView::LabelWidth;
    static constexpr int LineHeight = 16, FieldHeight = FolderView::FieldHeight;
    static constexpr int ButtonWidth = FolderView::ButtonWidth, ButtonHeight = FolderView::ButtonHeight;

    BrowseDialog() = default;
    ~BrowseDialog() = default;

    /// What the dialog ended with; 0 after a cancel.
    INT_PTR Run(const DialogDescription& dialog, HWND owner);

    virtual SIZE SmallestSize() const = 0;
    virtual void Begin() = 0;
    virtual void LayOut() const = 0;
    virtual void Accept() = 0;
    /// Entries of the list were selected or aren't any longer; once for all of them.
    virtual void ShowSelection() = 0;
    /// The user opens what is selected, and that is no folder.
    virtual void OpenSelection() {}
    virtual void OnCommand(int id, UINT code) = 0;
    /// A key in the list, behind what all these dialogs do with it.
    virtual void OnListKey(WORD) {}
    virtual INT_PTR Handle(UINT message, WPARAM wParam, LPARAM lParam);

    /// Shows the folder, or the current one where there is none.
    void GoToFirst(const std::string& folder);
    HWND Item(int id) const { return GetDlgItem(window_, id); }

    HWND window_ = nullptr;
    FolderView view_;

private:
    static INT_PTR Procedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam);
    void HearList(const NMHDR& header);
    bool TurnList(WPARAM wParam, LPARAM lParam);

    bool isSelectionDue_ = false;
    bool isTurning_ = false;
};
