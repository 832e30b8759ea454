#pragma once

#include <array>
#include <atomic>
#include <map>

#include "kernel/ui/explorer/favourites.h"
#include "kernel/ui/explorer/fs_address.h"
#include "kernel/ui/explorer/storage.h"
#include "platform/screen/image_list.h"

// The storage of files: the desktop, the computer with its disks, the user's documents, the network, and favourites.

/// Nonzero: the message is done, with what the hook wrote as its result.
using EXPSTORAGEPROC = int (*)(IExpStorage* storage, _EXPMSG* message, DWORD_PTR value, int* result);

/// Each may be null for the usual one.
struct _initexpstorage {
    HIMAGELIST icons;
    LPCSTR desktop, documents, favorites, entireNetwork, systemFolder;
    LPCSTR columns[3];  ///< of files, of drives and of the network
};

constexpr DWORD EXPMSG_ADDINGDISC = 1041;  ///< to the hook: value is the item of a CD, which it may change

extern "C" {
/// Without a reference: the caller takes the first one.
IExpStorage* GetCExpStorageFS(EXPSTORAGEPROC hook, DWORD_PTR value, const _initexpstorage* init);
HIMAGELIST QvImageList_Duplicate(HIMAGELIST list);
}

/// What the system calls the two, which is how tree paths name them.
std::string NameOfComputer();
std::string NameOfNetwork();

/// The data of an item.
struct FsData {
    FsNode node = FsNode::Root;
    DWORD drive = 0;      ///< its place among them
    ULONGLONG size = 0;   ///< of a file; all of a drive
    ULONGLONG order = 0;  ///< when a file was last written; what is free of a drive
};

class FileStorage final : public IExpStorage {
public:
    FileStorage(EXPSTORAGEPROC hook, DWORD_PTR value, const _initexpstorage* init);

    HRESULT QueryInterface(REFIID iid, void** object) override;
    ULONG AddRef() override { return ++references_; }
    ULONG Release() override;
    int HandleMessage(_EXPMSG* message) override;

private:
    ~FileStorage();

    struct TypeFacts {
        std::string name;
        int image;
    };

    int Serve(_EXPMSG& message);

    // fs_storage.cpp
    int List(_EXPMSG& message);
    bool ListFolder(tQVLIST* items, const std::string& folder);
    void ListDesktop(tQVLIST* items);
    void ListDrives(tQVLIST* items);
    void ListFavorites(tQVLIST* items);
    void ListPlaces(tQVLIST* items, const std::string& path, FsNode node);
    bool Add(tQVLIST* items, LONG index, FsNode node, DWORD flags, int image, int openImage, const std::string& key,
             const std::string& text = {}, const FsData& data = {});
    const TypeFacts& TypeOf(const std::string& name);
    int ImageFor(const std::string& path, DWORD attributes, bool isOpen);
    void FollowSystemIcons();
    std::string AddressOf(const _EXPMSG& message) const;
    LONG_PTR Compare(const _EXPMSG& message) const;

    // fs_operations.cpp
    int Rename(_EXPMSG& message);
    int Delete(_EXPMSG& message);
    int NewFolder(_EXPMSG& message);
    int Drop(_EXPMSG& message);
    int AddFavorite(_EXPMSG& message);
    int MakeLinks(const _EXPMSG& message) const;
    void JudgeDrag(_EXPMSG& message) const;
    static bool MayDrop(const _EXPMSG& message);
    static bool MayBeFavorite(const FsData* data, DWORD flags);

    std::atomic<ULONG> references_ = 0;
    EXPSTORAGEPROC hook_;
    DWORD_PTR hookValue_;
    FsNames names_;
    std::array<std::string, 3> columns_;
    Favourites favourites_;
    HIMAGELIST images_ = nullptr;
    int baseImage_ = 0;                       ///< behind the system's icons of the beginning: our own
    int systemImages_ = 0;                    ///< that are in our list
    std::map<std::string, TypeFacts> types_;  ///< by extension
};

/// A name as people know it, in one line and one column.
std::string ShownName(const std::string& name);
const FsData* DataOf(const _EXPITEM* item);
/// In front of the files: folders, then by name.
void SortItems(tQVLIST* items);
