#include "platform/controls/tree_items.h"

TreeItem* TreeItems::Find(HTREEITEM handle) const {
    const auto found = items_.find(handle);
    return found == items_.end() ? nullptr : found->second.get();
}

TreeItem* TreeItems::FindParent(HTREEITEM handle) { return !handle || handle == TVI_ROOT ? &root_ : Find(handle); }

TreeItem& TreeItems::Insert(TreeItem& parent, TreeItem* after) {
    auto made = std::make_unique<TreeItem>();
    TreeItem& item = *made;
    item.handle = reinterpret_cast<HTREEITEM>(++lastHandle_);
    item.parent = &parent;
    item.previous = after;
    item.next = after ? after->next : parent.first;
    (item.previous ? item.previous->next : parent.first) = &item;
    (item.next ? item.next->previous : parent.last) = &item;
    items_.emplace(item.handle, std::move(made));
    return item;
}

void TreeItems::Remove(TreeItem& item) {
    while (item.first) Remove(*item.first);
    if (&item == &root_) return;
    (item.previous ? item.previous->next : item.parent->first) = item.next;
    (item.next ? item.next->previous : item.parent->last) = item.previous;
    items_.erase(item.handle);
}

std::vector<TreeItem*> TreeItems::Rows() {
    for (const auto& [handle, item] : items_) item->row = -1;
    std::vector<TreeItem*> rows;
    AddRows(root_, 0, rows);
    return rows;
}

void TreeItems::AddRows(TreeItem& parent, int depth, std::vector<TreeItem*>& rows) {
    for (TreeItem* item = parent.first; item; item = item->next) {
        item->row = static_cast<int>(rows.size());
        item->depth = depth;
        rows.push_back(item);
        if (item->isExpanded) AddRows(*item, depth + 1, rows);
    }
}
