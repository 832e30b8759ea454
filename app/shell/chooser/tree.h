#pragma once

#include <memory>
#include <string>
#include <vector>

#include "kernel/runtime/metric.h"

// The folders in which users keep effects and packages of effects. They are the program's own: where things are
// installed doesn't matter.

constexpr DWORD CHOOSER_OWNNAME = 0x01;  ///< the saved name counts, not the installed one
constexpr DWORD CHOOSER_FOLDER = 0x02;
constexpr DWORD CHOOSER_FIXED = 0x04;  ///< built in: can't be moved, renamed or deleted
constexpr DWORD CHOOSER_TAKESITEMS = 0x08;
constexpr DWORD CHOOSER_PACKAGE = 0x80;

struct ChooserNode {
    DWORD id = 0;  ///< stays the same from start to start
    GUID guid{};   ///< of an effect, a package or a built-in folder
    DWORD kind = 0;
    std::string name;
    ChooserNode* parent = nullptr;
    std::vector<std::unique_ptr<ChooserNode>> children;

    bool IsFolder() const { return (kind & CHOOSER_FOLDER) != 0; }
    bool IsPackage() const { return (kind & CHOOSER_PACKAGE) != 0; }
    bool IsPlugIn() const { return !IsFolder() && !IsPackage(); }
    bool IsFixed() const { return (kind & CHOOSER_FIXED) != 0; }
};

/// What there is to be kept in folders.
struct ChooserContents {
    struct Entry {
        GUID id;
        std::string name;
    };
    std::vector<Entry> plugIns, packages;
};

class ChooserTree {
public:
    /// As it was saved last. New things come behind the others, and those that are gone lose their place.
    ChooserTree(HQVMETRIC store, ChooserContents contents);

    /// All of it or nothing.
    HRESULT Save();
    bool IsChanged() const { return isChanged_; }

    ChooserNode& Top() const { return *audio_; }  ///< the one that users see first
    ChooserNode& Effects() const { return *effects_; }
    ChooserNode& Packages() const { return *packages_; }
    ChooserNode* Find(DWORD id) const;  ///< NULL when it is gone
    ChooserNode* FindGuid(REFGUID guid) const;
    /// The names from the top folder on, with backslashes between them.
    std::string PathOf(const ChooserNode& node) const;

    bool MayMove(const ChooserNode& folder, const ChooserNode& node) const;
    bool MayRename(const ChooserNode& node, const std::string& name) const;
    /// Only folders of the user's own with nothing but such folders in them.
    bool MayDelete(const ChooserNode& node) const;
    void Move(ChooserNode& folder, ChooserNode& node);
    void Rename(ChooserNode& node, const std::string& name);
    void Delete(ChooserNode& node);
    ChooserNode& AddFolder(ChooserNode& parent);
    ChooserNode& AddPackage(ChooserNode& folder, REFGUID guid, const std::string& name, DWORD kind = 0);

private:
    ChooserNode& Add(ChooserNode& parent, REFGUID guid, DWORD kind, const std::string& name);
    ChooserNode& BuiltIn(ChooserNode& parent, REFGUID guid, DWORD kind, UINT text);

    const HQVMETRIC store_;
    DWORD nextId_;
    std::unique_ptr<ChooserNode> root_;
    ChooserNode* audio_ = nullptr;
    ChooserNode* effects_ = nullptr;
    ChooserNode* packages_ = nullptr;
    bool isChanged_ = false;
};

/// What users may call folders, effects and packages: a path of the explorer must be able to hold it.
bool ChooserNode_IsName(const std::string& name);
/// Without case.
bool ChooserNode_HasChild(const ChooserNode& folder, const std::string& name, const ChooserNode* except = nullptr);
