#include "platform/base/folder_list.h"

#include <dirent.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <memory>
#include <utility>

#include "platform/base/file.h"
#include "platform/base/text.h"

namespace {

char32_t ShownCharacter(char value) {
    const auto byte = static_cast<unsigned char>(value);
    if (byte < 0x20) return 0x2400 + byte;
    if (byte == 0x7F) return 0x2421;
    if (std::string_view("\\:*?\"<>|").find(value) != std::string_view::npos) return 0xFF01 + (byte - 0x21);
    return byte;
}

bool IsPlain(std::string_view name) {
    return std::ranges::all_of(name, [](char value) {
        return static_cast<unsigned char>(value) < 0x80 && ShownCharacter(value) == static_cast<unsigned char>(value);
    });
}

struct CloseFolder {
    void operator()(DIR* folder) const { closedir(folder); }
};

/// Until `visit` answers false. False itself, with errno set, when the folder can't be read.
template <typename Visit>
bool ForEachEntry(const std::string& nativeFolder, Visit&& visit) {
    const std::unique_ptr<DIR, CloseFolder> folder(opendir(nativeFolder.c_str()));
    if (!folder) return false;
    errno = 0;
    while (const dirent* entry = readdir(folder.get())) {
        const std::string_view name = entry->d_name;
        if (name != "." && name != ".." && !visit(*entry)) return true;
        errno = 0;
    }
    return errno == 0;
}

template <typename Visit>
bool ForEachName(const std::string& nativeFolder, Visit&& visit) {
    return ForEachEntry(nativeFolder, [&](const dirent& entry) {
        visit(std::string_view(entry.d_name));
        return true;
    });
}

/// Of two entries that show the same, the one that really has that name goes first.
bool GoesFirst(const FolderEntry& a, const FolderEntry& b) {
    if (a.shown != b.shown) return a.shown < b.shown;
    return std::pair(a.name != a.shown, a.name) < std::pair(b.name != b.shown, b.name);
}

}  // namespace

std::string ShownName(std::string_view name) {
    if (IsPlain(name)) return std::string(name);
    std::string shown;
    for (const char value : TextFromOutside(name)) {
        if (static_cast<unsigned char>(value) >= 0x80) {
            shown += value;
            continue;
        }
        char encoded[4];
        shown.append(encoded, EncodeCharacter(ShownCharacter(value), encoded));
    }
    return shown;
}

std::optional<std::vector<FolderEntry>> ListFolder(const std::string& nativeFolder) {
    struct Item {
        std::string folded;
        FolderEntry entry;
    };
    std::vector<Item> items;
    const bool read = ForEachName(nativeFolder, [&](std::string_view name) {
        std::string shown = ShownName(name);
        std::string folded = FoldCase(shown);
        items.push_back({std::move(folded), {std::string(name), std::move(shown)}});
    });
    if (!read) return std::nullopt;
    std::ranges::sort(items, [](const Item& a, const Item& b) {
        return a.folded == b.folded ? GoesFirst(a.entry, b.entry) : a.folded < b.folded;
    });
    std::vector<FolderEntry> entries;
    entries.reserve(items.size());
    for (Item& item : items)
        if (entries.empty() || entries.back().shown != item.entry.shown) entries.push_back(std::move(item.entry));
    return entries;
}

bool HasSubFolder(const std::string& path) {
    const std::string native = ToNativePath(path);
    bool isFound = false;
    ForEachEntry(native, [&](const dirent& entry) {
        struct stat target;
        const bool mayLead = entry.d_type == DT_LNK || entry.d_type == DT_UNKNOWN;
        isFound = entry.d_type == DT_DIR ||
                  (mayLead && stat((native + '/' + entry.d_name).c_str(), &target) == 0 && S_ISDIR(target.st_mode));
        return !isFound;
    });
    return isFound;
}

std::optional<std::string> FindName(const std::string& nativeFolder, std::string_view shown, NameMatch match) {
    // Every shown form that differs from its name holds a character beyond ASCII.
    const bool isPlain = IsPlain(shown);
    if (match == NameMatch::Exact && isPlain) return std::nullopt;
    std::optional<FolderEntry> exact, similar;
    ForEachName(nativeFolder, [&](std::string_view name) {
        if (isPlain && name.size() != shown.size() && IsPlain(name)) return;
        FolderEntry entry{std::string(name), ShownName(name)};
        std::optional<FolderEntry>& best = entry.shown == shown ? exact : similar;
        if (&best == &similar && (match == NameMatch::Exact || !EqualNoCase(entry.shown, shown))) return;
        if (!best || GoesFirst(entry, *best)) best = std::move(entry);
    });
    if (exact) return exact->name;
    if (similar) return similar->name;
    return std::nullopt;
}
