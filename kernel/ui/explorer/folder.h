#pragma once

#include <memory>
#include <vector>

#include "kernel/ui/explorer/storage.h"
#include "platform/controls/tree_view.h"

// What an explorer window knows of its storage: the folders that it has looked into, each with its items.

struct ListDeleter {
    void operator()(tQVLIST* list) const { QvList_Destroy(list); }
};
using UniqueList = std::unique_ptr<tQVLIST, ListDeleter>;

class Folder : public std::enable_shared_from_this<Folder> {
public:
    /// The root has no parent. `position` is that of the folder's own item in its parent's list.
    explicit Folder(Folder* parent = nullptr, LONG position = 0);
    Folder(const Folder&) = delete;
    Folder& operator=(const Folder&) = delete;

    Folder* Parent() const { return parent_; }
    LONG Position() const { return position_; }
    bool IsListed() const { return (Head().flags & EXPHEAD_LISTED) != 0; }
    LONG View() const { return Head().view; }

    tQVLIST* Items() const { return items_.get(); }  ///< behind a header
    LONG Count() const { return items_->count - 1; }
    _EXPITEM* At(LONG position) const;  ///< from 1; null when there is none
    _EXPITEM* Own() const { return parent_ ? parent_->At(position_) : nullptr; }
    const std::vector<std::shared_ptr<Folder>>& Folders() const { return folders_; }
    std::shared_ptr<Folder> Find(const std::string& component) const;
    std::shared_ptr<Folder> FolderAt(LONG position) const;
    bool IsWithin(const Folder& other) const;

    std::string TreePath() const;
    std::string TreePathOf(LONG position) const;

    /// Takes the items that the storage has put into a list, which has no header yet.
    void SetItems(UniqueList items, LONG view);
    std::shared_ptr<Folder> AddFolder(LONG position);
    /// Nothing is known any more, and the items' data has gone back to the storage.
    void Forget(IExpStorage* storage);

    HTREEITEM handle = nullptr;

private:
    _EXPLISTHEAD& Head() const { return *QvList_Item<_EXPLISTHEAD>(items_.get(), 0); }
    static UniqueList WithHeader(UniqueList items, const _EXPLISTHEAD& header);

    Folder* parent_;
    const LONG position_;
    UniqueList items_;
    std::vector<std::shared_ptr<Folder>> folders_;
};

/// Hands the data of all items from a position on back to the storage.
void FreeItemData(IExpStorage* storage, tQVLIST* items, LONG first);

/// One item: it is asked for anew each time, since it may be gone.
struct ItemPlace {
    std::shared_ptr<Folder> folder;
    LONG position = 0;

    _EXPITEM* Item() const { return folder ? folder->At(position) : nullptr; }
    std::string TreePath() const { return folder ? folder->TreePathOf(position) : std::string(); }
    bool operator==(const ItemPlace&) const = default;
};
/// Of a folder's own item; the root has none.
inline ItemPlace PlaceOf(const std::shared_ptr<Folder>& folder) {
    return folder && folder->Parent() ? ItemPlace{folder->Parent()->shared_from_this(), folder->Position()}
                                      : ItemPlace{};
}
