#include "app/shell/chooser/tree.h"

#include <algorithm>
#include <deque>

#include "app/program.h"
#include "app/program_texts.h"
#include "platform/base/registry.h"
#include "platform/base/text.h"

namespace {

constexpr GUID AudioFolder{0x5A800154, 0x82FB, 0x11D2, {0x95, 0xF1, 0x00, 0xC0, 0x4F, 0x8E, 0xDC, 0x2D}};
constexpr GUID EffectsFolder{0xA7C6ED01, 0x8337, 0x11D2, {0x95, 0xF2, 0x00, 0xC0, 0x4F, 0x8E, 0xDC, 0x2D}};
constexpr GUID PackagesFolder{0xB906BF4E, 0xAF18, 0x11D2, {0x9D, 0xD4, 0x00, 0xC0, 0x4F, 0x8E, 0xDC, 0x1E}};
constexpr DWORD BuiltInFolder = CHOOSER_FOLDER | CHOOSER_FIXED;
constexpr DWORD UserFolder = CHOOSER_FOLDER | CHOOSER_TAKESITEMS;

// Where the tree lies in the store.
constexpr LONG CounterValue = 102;
constexpr LONG IsSavedValue = 1000;
constexpr LONG VersionValue = 1001;
constexpr LONG FirstValue = 1002;
constexpr DWORD Version = 10;
constexpr DWORD FirstId = 4096;
constexpr int Deepest = 260;  ///< longer paths don't fit anywhere
constexpr LONG NameSize = 260;
constexpr DWORD HasSavedName = CHOOSER_OWNNAME | CHOOSER_FOLDER | CHOOSER_PACKAGE;

template <typename Node, typename Match>
Node* FindNode(Node& node, const Match& matches) {
    if (matches(node)) return &node;
    for (const auto& child : node.children)
        if (Node* const found = FindNode<Node>(*child, matches)) return found;
    return nullptr;
}

bool IsWithin(const ChooserNode& node, const ChooserNode& folder) {
    for (const ChooserNode* each = &node; each; each = each->parent)
        if (each == &folder) return true;
    return false;
}

/// Effects stay among effects, and packages among packages.
GUID CategoryOf(const ChooserNode& node) {
    for (const ChooserNode* each = &node; each->parent; each = each->parent)
        if (each->IsFolder() && each->guid != GUID_NULL) return each->guid;
    return GUID_NULL;
}

/// A node's values: its id and the count of its children; for each of them GUID, name and kind, then its own values.
class TreeReader {
public:
    TreeReader(HQVMETRIC store, ChooserContents& contents) : store_(store), contents_(contents) {}

    /// False where the saved tree breaks off. What comes before is there all the same.
    bool Read(ChooserNode& node, int depth = 0) {
        if (depth > Deepest || !Binary(next_, node.id) || !Has(next_ + 1)) return false;
        DWORD left = QvGetMetric(store_, next_ + 1);
        next_ += 2;
        for (; left > 0; --left) {
            auto child = std::make_unique<ChooserNode>();
            if (!Binary(next_, child->guid) || !Has(next_ + 2)) return false;
            child->kind = QvGetMetric(store_, next_ + 2);
            if (child->kind & HasSavedName) child->name = Text(next_ + 1);
            next_ += 3;
            child->parent = &node;
            ChooserNode& read = *child;
            if (node.IsFolder() && IsThere(read))
                node.children.push_back(std::move(child));
            else
                read.kind = 0;  // nothing in it has a place either
            if (!Read(read, depth + 1)) return false;
        }
        return true;
    }

private:
    template <typename Value>
    bool Binary(LONG id, Value& value) const {
        LONG size = 0;
        return QvGetMetricBinaryEx(store_, id, &value, sizeof value, &size) == S_OK && size == sizeof value;
    }
    bool Has(LONG id) const { return QvDoesMetricExist(store_, id, REG_DWORD) == S_OK; }
    std::string Text(LONG id) const {
        char text[NameSize]{};
        QvGetMetricStringEx(store_, id, text, sizeof text, "", TRUE);
        return text;
    }
    /// Each thing has one place, so it leaves the list of what there is.
    bool IsThere(ChooserNode& node) const {
        if (node.IsFolder()) return !node.name.empty();
        auto& entries = node.IsPackage() ? contents_.packages : contents_.plugIns;
        const auto found = std::ranges::find(entries, node.guid, &ChooserContents::Entry::id);
        if (found == entries.end()) return false;
        if (node.name.empty()) node.name = found->name;
        entries.erase(found);
        return true;
    }

    const HQVMETRIC store_;
    ChooserContents& contents_;
    LONG next_ = FirstValue;
};

class TreeWriter {
public:
    explicit TreeWriter(const DWORD& nextId) {
        Add(CounterValue, REG_BINARY, &nextId, sizeof nextId);
        Number(IsSavedValue, 1);
        Number(VersionValue, Version);
    }
    void Write(const ChooserNode& node) {
        Add(next_++, REG_BINARY, &node.id, sizeof node.id);
        Number(next_++, static_cast<DWORD>(node.children.size()));
        for (const auto& child : node.children) {
            Add(next_++, REG_BINARY, &child->guid, sizeof child->guid);
            if (child->kind & HasSavedName)
                Add(next_, REG_SZ, child->name.c_str(), static_cast<LONG>(child->name.size() + 1));
            ++next_;
            Number(next_++, child->kind);
            Write(*child);
        }
    }
    HRESULT Store(HQVMETRIC store) const {
        return QvSetMetrics(store, values_.data(), static_cast<LONG>(values_.size()));
    }

private:
    void Add(LONG id, DWORD type, const void* data, LONG size) { values_.push_back({id, type, data, size}); }
    void Number(LONG id, DWORD value) { Add(id, REG_DWORD, &numbers_.emplace_back(value), sizeof value); }

    std::vector<QVMETRICVALUE> values_;
    std::deque<DWORD> numbers_;
    LONG next_ = FirstValue;
};

}  // namespace

bool ChooserNode_IsName(const std::string& name) {
    return !name.empty() && !name.starts_with('*') && name.find_first_of("\\:;\n\t") == std::string::npos;
}

bool ChooserNode_HasChild(const ChooserNode& folder, const std::string& name, const ChooserNode* except) {
    return std::ranges::any_of(
        folder.children, [&](const auto& child) { return child.get() != except && EqualNoCase(child->name, name); });
}

ChooserTree::ChooserTree(HQVMETRIC store, ChooserContents contents)
    : store_(store), nextId_(FirstId), root_(std::make_unique<ChooserNode>()) {
    if (QvGetMetricBinary(store, CounterValue, &nextId_, sizeof nextId_) != sizeof nextId_) nextId_ = FirstId;
    root_->kind = BuiltInFolder;
    root_->name = ProgramText(TEXT_PLUGINS);
    const bool isSaved = QvGetMetric(store, IsSavedValue) && QvGetMetric(store, VersionValue) == Version;
    if (isSaved)
        TreeReader(store, contents).Read(*root_);
    else
        root_->id = nextId_++;
    audio_ = &BuiltIn(*root_, AudioFolder, BuiltInFolder, TEXT_AUDIOFOLDER);
    effects_ = &BuiltIn(*audio_, EffectsFolder, BuiltInFolder | CHOOSER_TAKESITEMS, TEXT_FXFOLDER);
    packages_ = &BuiltIn(*effects_, PackagesFolder, BuiltInFolder, TEXT_PACKAGESFOLDER);
    for (const auto& [id, name] : contents.plugIns) Add(*effects_, id, 0, name);
    for (const auto& [id, name] : contents.packages) Add(*packages_, id, CHOOSER_PACKAGE, name);
    if (!isSaved) Save();
}

HRESULT ChooserTree::Save() {
    TreeWriter writer(nextId_);
    writer.Write(*root_);
    const HRESULT hr = writer.Store(store_);
    if (SUCCEEDED(hr)) isChanged_ = false;
    return hr;
}

ChooserNode& ChooserTree::Add(ChooserNode& parent, REFGUID guid, DWORD kind, const std::string& name) {
    return *parent.children.emplace_back(new ChooserNode{nextId_++, guid, kind, name, &parent, {}});
}

ChooserNode& ChooserTree::BuiltIn(ChooserNode& parent, REFGUID guid, DWORD kind, UINT text) {
    const auto found = std::ranges::find(parent.children, guid, [](const auto& child) { return child->guid; });
    if (found == parent.children.end()) return Add(parent, guid, kind, ProgramText(text));
    (*found)->kind = kind;
    return **found;
}

// ---- Finding

ChooserNode* ChooserTree::Find(DWORD id) const {
    return FindNode(*root_, [id](const ChooserNode& node) { return node.id == id; });
}

ChooserNode* ChooserTree::FindGuid(REFGUID guid) const {
    return FindNode(*root_, [&guid](const ChooserNode& node) { return node.guid == guid; });
}

std::string ChooserTree::PathOf(const ChooserNode& node) const {
    return &node == audio_ || !node.parent ? node.name : PathOf(*node.parent) + '\\' + node.name;
}

// ---- Changes

bool ChooserTree::MayMove(const ChooserNode& folder, const ChooserNode& node) const {
    return folder.kind & CHOOSER_TAKESITEMS && !node.IsFixed() && node.parent != &folder && !IsWithin(folder, node) &&
           CategoryOf(folder) == CategoryOf(node);
}

bool ChooserTree::MayRename(const ChooserNode& node, const std::string& name) const {
    return ChooserNode_IsName(name) && !node.IsFixed() && node.parent &&
           !ChooserNode_HasChild(*node.parent, name, &node);
}

bool ChooserTree::MayDelete(const ChooserNode& node) const {
    return node.IsFolder() && !node.IsFixed() &&
           std::ranges::all_of(node.children, [this](const auto& child) { return MayDelete(*child); });
}

void ChooserTree::Move(ChooserNode& folder, ChooserNode& node) {
    auto& siblings = node.parent->children;
    const auto place = std::ranges::find(siblings, &node, [](const auto& child) { return child.get(); });
    folder.children.push_back(std::move(*place));
    siblings.erase(place);
    node.parent = &folder;
    isChanged_ = true;
}

void ChooserTree::Rename(ChooserNode& node, const std::string& name) {
    node.name = name;
    isChanged_ = true;
}

void ChooserTree::Delete(ChooserNode& node) {
    std::erase_if(node.parent->children, [&node](const auto& child) { return child.get() == &node; });
    isChanged_ = true;
}

ChooserNode& ChooserTree::AddFolder(ChooserNode& parent) {
    const std::string usual = ProgramText(TEXT_NEWFOLDER);
    std::string name = usual;
    for (int number = 2; ChooserNode_HasChild(parent, name); ++number)
        name = FormatProgramText("%s (%d)", usual.c_str(), number);
    isChanged_ = true;
    return Add(parent, GUID_NULL, UserFolder, name);
}

ChooserNode& ChooserTree::AddPackage(ChooserNode& folder, REFGUID guid, const std::string& name, DWORD kind) {
    isChanged_ = true;
    return Add(folder, guid, CHOOSER_PACKAGE | kind, name);
}
