#pragma once

#include <string>
#include <vector>

#include "kernel/ui/explorer/storage.h"

// The folders that the user wants to have at hand.

/// As hosts keep one: the lengths with their NULs, then "*target*" and the name to show.
struct FAVORITERECORD {
    WORD keyLength;
    WORD textLength;

    const char* Key() const { return reinterpret_cast<const char*>(this + 1); }
    const char* Text() const { return Key() + keyLength; }
};

class Favourites {
public:
    struct Entry {
        std::string key;
        std::string name;

        std::string Target() const { return key.size() > 2 ? key.substr(1, key.size() - 2) : ""; }
    };

    bool AreSet() const { return areSet_; }
    const std::vector<Entry>& Entries() const { return entries_; }
    const Entry* Find(const std::string& name) const;

    void Add(const std::string& address);
    void Remove(const std::string& name);
    void Rename(const std::string& from, const std::string& to);
    void CopyTo(tQVLIST* records) const;
    /// Asks about those whose folder is gone.
    void Replace(HWND owner, const tQVLIST* records);

private:
    void Sort();

    std::vector<Entry> entries_;
    bool areSet_ = false;
};
