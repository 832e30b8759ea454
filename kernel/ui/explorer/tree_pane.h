#pragma once

#include <functional>
#include <string>

#include "kernel/ui/explorer/folder.h"

class Explorer;

/// A question to the storage what is in a folder. It may be asked on another thread.
struct FolderListing {
    std::shared_ptr<Folder> folder;
    std::string path;
    UniqueList items;
    _EXPMSG message{};
    int result = 0;

    /// Made when it is asked: a text may lie elsewhere once its owner has moved.
    _EXPMSG& Question() {
        message.text1 = path.data();
        return message;
    }
    void Run(IExpStorage* storage) { result = storage->HandleMessage(&Question()); }
};

/// The way along a tree path. It stops at each folder that nobody has looked into yet.
struct TreeWalk {
    std::vector<std::string> rest;
    bool selects = false;
    bool expands = false;
    std::shared_ptr<Folder> at;
    std::shared_ptr<Folder> asked;  ///< the storage has been asked about it, whatever it said
    std::shared_ptr<Folder> found;  ///< the end of the path, once the walk is over
};

/// The folders on the left, and all that the window knows of its storage.
class ExplorerTree {
public:
    explicit ExplorerTree(Explorer& explorer) : explorer_(explorer), root_(std::make_shared<Folder>()) {}

    void Create();
    void Show();
    /// What the storage has first. Everything that was there before is forgotten.
    void ListRoot();
    void Forget();

    HWND Window() const { return window_; }
    const std::shared_ptr<Folder>& Root() const { return root_; }
    std::shared_ptr<Folder> FolderOf(HTREEITEM item) const;
    std::shared_ptr<Folder> Selected() const;
    /// The folder that a command is about: that of an open context menu, else the selected one.
    std::shared_ptr<Folder> CommandTarget() const;
    /// Also beside its name: the whole row is marked.
    std::shared_ptr<Folder> FolderAt(POINT screen) const;

    /// Looks into a folder, if that hasn't happened yet.
    bool List(const std::shared_ptr<Folder>& folder);
    FolderListing BeginListing(const std::shared_ptr<Folder>& folder) const;
    bool EndListing(FolderListing& listing);

    TreeWalk StartWalk(const std::string& path, bool selects, bool expands) const;
    /// The folder that has to be listed before the walk can go on; null when it is over.
    std::shared_ptr<Folder> GoOn(TreeWalk& walk);
    std::shared_ptr<Folder> GoTo(const std::string& path, bool selects, bool expands);
    void Select(const std::shared_ptr<Folder>& folder) const;
    void SelectFirst();

    void Refresh();
    void RefreshFolder(const std::shared_ptr<Folder>& folder);
    void ShowName(const ItemPlace& item);
    void AddNewFolder(const std::shared_ptr<Folder>& folder);
    void StartRename(const std::shared_ptr<Folder>& folder) const;
    bool CancelEdit() const;
    void Delete();

    LRESULT Hear(const NMHDR& header, LPARAM lParam);

private:
    void Insert(const std::shared_ptr<Folder>& folder);
    void Rebuild(const std::shared_ptr<Folder>& folder);
    void AddExpanded(const Folder& folder, std::vector<std::string>* paths) const;
    bool IsExpanded(const Folder& folder) const;
    void HearSelection();
    void HearKey(WORD key);
    void OpenMenu(const std::shared_ptr<Folder>& folder, POINT screen);
    void StartDrag(const NMTREEVIEW& notice, bool isRight);

    Explorer& explorer_;
    HWND window_ = nullptr;
    std::shared_ptr<Folder> root_;
    std::shared_ptr<Folder> menuTarget_;
    bool isRebuilding_ = false;
};
