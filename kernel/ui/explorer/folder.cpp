#include "kernel/ui/explorer/folder.h"

#include "kernel/ui/explorer/typed_path.h"
#include "platform/base/text.h"

UniqueList Folder::WithHeader(UniqueList items, const _EXPLISTHEAD& header) {
    QvList_AllocAndInsertItem(items.get(), &header, sizeof header, 0, nullptr);
    return items;
}

Folder::Folder(Folder* parent, LONG position)
    : parent_(parent),
      position_(position),
      items_(WithHeader(UniqueList(ExpList_Create()), {EXPHEAD_MARK, position, 0})) {}

_EXPITEM* Folder::At(LONG position) const {
    return position >= 1 && position <= Count() ? QvList_Item<_EXPITEM>(items_.get(), position) : nullptr;
}

/// Users type in any case, but two folders may differ in nothing else.
std::shared_ptr<Folder> Folder::Find(const std::string& component) const {
    std::shared_ptr<Folder> similar;
    for (const std::shared_ptr<Folder>& folder : folders_) {
        const _EXPITEM* const own = folder->Own();
        if (!own) continue;
        if (own->Component() == component) return folder;
        if (!similar && EqualNoCase(own->Component(), component)) similar = folder;
    }
    return similar;
}

std::shared_ptr<Folder> Folder::FolderAt(LONG position) const {
    for (const std::shared_ptr<Folder>& folder : folders_)
        if (folder->position_ == position) return folder;
    return nullptr;
}

bool Folder::IsWithin(const Folder& other) const {
    for (const Folder* folder = this; folder; folder = folder->parent_)
        if (folder == &other) return true;
    return false;
}

std::string Folder::TreePath() const { return parent_ ? parent_->TreePathOf(position_) : std::string(); }

std::string Folder::TreePathOf(LONG position) const {
    const _EXPITEM* const item = At(position);
    return JoinTreePath(TreePath(), item ? item->Component() : "");
}

void Folder::SetItems(UniqueList items, LONG view) {
    items_ = WithHeader(std::move(items), {EXPHEAD_MARK | EXPHEAD_LISTED, position_, view});
}

std::shared_ptr<Folder> Folder::AddFolder(LONG position) {
    folders_.push_back(std::make_shared<Folder>(this, position));
    return folders_.back();
}

/// Somebody further up may still hold a folder while it goes: then that one is empty, and lies nowhere.
void Folder::Forget(IExpStorage* storage) {
    for (const std::shared_ptr<Folder>& folder : folders_) {
        folder->Forget(storage);
        folder->parent_ = nullptr;
    }
    folders_.clear();
    FreeItemData(storage, items_.get(), 1);
    items_ = WithHeader(UniqueList(ExpList_Create()), {EXPHEAD_MARK, position_, 0});
}

void FreeItemData(IExpStorage* storage, tQVLIST* items, LONG first) {
    for (LONG index = first; index < items->count; ++index) {
        if (!QvList_Item<_EXPITEM>(items, index)->data) continue;
        _EXPMSG message{.code = EXPMSG_FREEDATA, .items = items, .index = index};
        storage->HandleMessage(&message);
    }
}
