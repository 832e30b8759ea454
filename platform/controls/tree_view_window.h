#pragma once

#include <optional>

#include "platform/controls/control.h"
#include "platform/controls/label_edit.h"
#include "platform/controls/scrolling.h"
#include "platform/controls/tree_items.h"
#include "platform/controls/typed_search.h"
#include "platform/window/core.h"

// Internal to the tree view.

/// The record of one tree view. Whatever it tells its parent may change the items or end the window before the call
/// returns, so nothing is kept over a notification but handles that are looked up again.
class TreeView : public Control {
public:
    using Control::Control;
    LRESULT Handle(UINT message, WPARAM wParam, LPARAM lParam);

private:
    /// A button that is down over an item.
    struct Press {
        UINT button = 0;  ///< WM_LBUTTONDOWN or WM_RBUTTONDOWN
        POINT point{};
        HTREEITEM item = nullptr;
        bool asksForEdit = false;
    };

    // Items.
    HTREEITEM Insert(const TVINSERTSTRUCT& description);
    void Set(TreeItem& item, const TVITEM& values);
    bool Get(TVITEM& request);
    UINT StateOf(const TreeItem& item) const;
    void Remove(HTREEITEM handle);
    HTREEITEM Next(HTREEITEM handle, UINT relation);

    // Selection and opening.
    bool Select(HTREEITEM handle, UINT cause);
    void Mark(HTREEITEM& mark, HTREEITEM handle);
    bool Expand(HTREEITEM handle, UINT action);
    void ExpandParents(HTREEITEM handle);
    void ExpandAll(HTREEITEM handle);
    /// By the user, who wants to see what is inside.
    void Open(HTREEITEM handle, UINT action);

    // Place.
    const std::vector<TreeItem*>& Rows();
    void ForgetLayout();
    SIZE IconSize() const;
    int RowHeight() const;
    int RowsInView() const;
    int IndentOf(const TreeItem& item) const;  ///< where its button begins, or its icon when it has no room for one
    bool HasButtonRoom(const TreeItem& item) const;
    RECT RowOf(const TreeItem& item) const;
    RECT LabelOf(const TreeItem& item) const;
    TreeItem* HitTest(POINT point, UINT* flags = nullptr);
    void RedrawItem(HTREEITEM handle);
    void ScrollTo(int row);
    void ScrollSidewaysTo(int x);
    void Reveal(HTREEITEM handle);

    // Mouse and keyboard.
    void PressButton(UINT button, POINT point);
    void MovePointer(POINT point);
    /// True when the parent has taken care of it.
    bool ReleaseButton(UINT button);
    void PressKey(int key, LPARAM keyData);
    void GoTo(int row);
    void TypeCharacter(char32_t character);

    // In-place edit.
    HWND EditLabel(HTREEITEM handle);
    void EndEdit(const char* text);

    // Painting.
    void Paint();
    void PaintRow(HDC dc, const TreeItem& item) const;
    void DrawItem(HDC dc, const TreeItem& item, POINT shift) const;
    HIMAGELIST CreateDragImage(HTREEITEM handle);

    // What the parent hears.
    TVITEM Describe(HTREEITEM handle) const;
    LRESULT NotifyOfItem(UINT code, UINT action, HTREEITEM before, HTREEITEM now, POINT point = {}) const;

    TreeItems items_;
    HIMAGELIST images_ = nullptr;
    HTREEITEM selected_ = nullptr;
    HTREEITEM dropTarget_ = nullptr;
    HTREEITEM menuItem_ = nullptr;  ///< the right button is down on it, or its menu is open

    std::vector<TreeItem*> rows_;
    bool isLayoutOld_ = true;
    int firstRow_ = 0;  ///< at the upper edge
    int scrolledX_ = 0;
    WheelNotches wheel_;

    std::optional<Press> press_;
    TypedSearch search_;
    LabelEdit edit_;
    HTREEITEM editedItem_ = nullptr;
};
