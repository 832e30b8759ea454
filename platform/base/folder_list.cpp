#include "platform/base/folder_list.h"

#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <memory>
#include <tuple>

#include "platform/base/file.h"
#include "platform/base/held_names.h"
#include "platform/base/text.h"

namespace {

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

}  // namespace

std::optional<std::vector<FolderEntry>> ListFolder(const std::string& nativeFolder) {
    struct Item {
        std::string folded;
        FolderEntry entry;
    };
    std::vector<Item> items;
    const bool read = ForEachEntry(nativeFolder, [&](const dirent& entry) {
        std::string held = HeldName(entry.d_name);
        std::string folded = FoldCase(held);
        items.push_back({std::move(folded), {entry.d_name, std::move(held), entry.d_type}});
        return true;
    });
    if (!read) return std::nullopt;
    std::ranges::sort(items, [](const Item& a, const Item& b) {
        return std::tie(a.folded, a.entry.held) < std::tie(b.folded, b.entry.held);
    });
    std::vector<FolderEntry> entries;
    entries.reserve(items.size());
    for (Item& item : items) entries.push_back(std::move(item.entry));
    return entries;
}

bool IsFolderEntry(const std::string& native, unsigned char type) {
    struct stat target;
    const bool mayLead = type == DT_LNK || type == DT_UNKNOWN;
    return type == DT_DIR || (mayLead && stat(native.c_str(), &target) == 0 && S_ISDIR(target.st_mode));
}

bool HasSubFolder(const std::string& path) {
    const std::string native = ToNativePath(path);
    bool isFound = false;
    ForEachEntry(native, [&](const dirent& entry) {
        isFound = IsFolderEntry(native + '/' + entry.d_name, entry.d_type);
        return !isFound;
    });
    return isFound;
}

std::optional<std::string> FindName(const std::string& nativeFolder, std::string_view held) {
    // Each form of an earlier version that differs from its name has a character beyond ASCII.
    const bool mayBeEarlier = std::ranges::any_of(held, [](char byte) { return (byte & 0x80) != 0; });
    std::optional<std::string> earlier, similar;
    ForEachName(nativeFolder, [&](std::string_view name) {
        std::optional<std::string>* best = nullptr;
        if (mayBeEarlier && EarlierHeldName(name) == held)
            best = &earlier;
        else if (EqualNoCase(HeldName(name), held))
            best = &similar;
        if (best && (!*best || name < **best)) *best = name;
    });
    return earlier ? earlier : similar;
}
