#pragma once

#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "platform/controls/tree_view.h"

// Internal to the tree view: its items, and which of them show as rows.

struct TreeItem {
    HTREEITEM handle = nullptr;
    TreeItem* parent = nullptr;
    TreeItem* previous = nullptr;
    TreeItem* next = nullptr;
    TreeItem* first = nullptr;  ///< child
    TreeItem* last = nullptr;

    std::string text;
    int image = 0;
    int selectedImage = 0;
    LPARAM value = 0;
    bool isExpanded = false;

    int row = -1;  ///< none below a closed item
    int depth = 0;
    int textWidth = -1;  ///< not measured yet

    bool IsWithin(const TreeItem& ancestor) const {
        const TreeItem* item = this;
        while (item && item != &ancestor) item = item->parent;
        return item != nullptr;
    }
};

class TreeItems {
public:
    TreeItem& Root() { return root_; }
    int Count() const { return static_cast<int>(items_.size()); }
    /// Null for what is no item any more.
    TreeItem* Find(HTREEITEM handle) const;
    /// The same for parents: null and TVI_ROOT are the root.
    TreeItem* FindParent(HTREEITEM handle);
    /// Behind `after`, one of the parent's children; null is the beginning.
    TreeItem& Insert(TreeItem& parent, TreeItem* after);
    /// With all below it. Of the root only what is below.
    void Remove(TreeItem& item);

    /// From the top down, as far as items are open. Each gets its row.
    std::vector<TreeItem*> Rows();

private:
    void AddRows(TreeItem& parent, int depth, std::vector<TreeItem*>& rows);

    TreeItem root_;
    std::unordered_map<HTREEITEM, std::unique_ptr<TreeItem>> items_;
    std::uintptr_t lastHandle_ = 0;
};
