#include "platform/base/folder_list.h"
#include "platform/base/held_names.h"
#include "platform/base/open_file.h"
#include "platform/base/text.h"

namespace {

struct Search : KernelObject {
    std::string folder;
    std::vector<FolderEntry> entries;
    std::size_t next = 0;
};

// Searches carry a mark in their handle, so that CloseHandle knows none of them and FindClose nothing else.
constexpr UINT_PTR SearchMark = 0x80000000;
HANDLE Marked(HANDLE handle) { return reinterpret_cast<HANDLE>(reinterpret_cast<UINT_PTR>(handle) | SearchMark); }
HANDLE Unmarked(HANDLE handle) {
    const auto value = reinterpret_cast<UINT_PTR>(handle);
    return value & SearchMark ? reinterpret_cast<HANDLE>(value & ~SearchMark) : nullptr;
}

/// Both texts are folded. A last '*' that failed takes one character more and goes on from there.
bool Matches(std::string_view pattern, std::string_view name) {
    std::size_t p = 0, n = 0, star = std::string_view::npos, starName = 0;
    const auto stepOver = [&](std::size_t from) {
        do ++from;
        while (from < name.size() && (name[from] & 0xC0) == 0x80);
        return from;
    };
    while (n < name.size()) {
        if (p < pattern.size() && pattern[p] == '*') {
            star = p++;
            starName = n;
        } else if (p < pattern.size() && pattern[p] == '?') {
            ++p;
            n = stepOver(n);
        } else if (p < pattern.size() && pattern[p] == name[n]) {
            ++p;
            ++n;
        } else if (star != std::string_view::npos) {
            p = star + 1;
            n = starName = stepOver(starName);
        } else {
            return false;
        }
    }
    return pattern.find_first_not_of('*', p) == std::string_view::npos;
}

bool Fill(const Search& search, const FolderEntry& entry, WIN32_FIND_DATA* data) {
    const std::optional<FileFacts> facts = GetFileFacts(search.folder + '/' + entry.name);
    if (!facts) return false;
    data->dwFileAttributes = facts->attributes;
    data->ftCreationTime = facts->creation;
    data->ftLastAccessTime = facts->access;
    data->ftLastWriteTime = facts->write;
    data->nFileSizeHigh = static_cast<DWORD>(facts->size >> 32);
    data->nFileSizeLow = static_cast<DWORD>(facts->size);
    return HandOutText(entry.held, data->cFileName, sizeof data->cFileName) < sizeof data->cFileName;
}

bool Next(Search& search, WIN32_FIND_DATA* data) {
    while (search.next < search.entries.size())
        if (Fill(search, search.entries[search.next++], data)) return true;  // others were deleted meanwhile
    return false;
}

/// The file at the path. False, with the last error set, when there can't be one.
bool AddNamed(Search& search, std::string_view path, std::string_view name) {
    const std::string native = ToNativePath(path);
    if (native.empty()) return false;
    const std::size_t start = native.rfind('/') + 1;
    FolderEntry entry{native.substr(start), HeldName(native.substr(start))};
    search.folder = native.substr(0, start);
    if (!name.empty()) search.entries.push_back(std::move(entry));
    return true;
}

/// Nothing, with the last error set, when the folder can't be read.
std::optional<std::vector<FolderEntry>> ListOrFail(const std::string& nativeFolder) {
    if (nativeFolder.empty()) return std::nullopt;
    std::optional<std::vector<FolderEntry>> entries = ListFolder(nativeFolder);
    if (!entries) SetLastError(errno == ENOENT ? ERROR_PATH_NOT_FOUND : ErrorFromErrno(errno));
    return entries;
}

/// What fits the pattern in a folder. False, with the last error set, when that can't be read.
bool AddFitting(Search& search, std::string_view folder, std::string_view pattern) {
    search.folder = ToNativePath(folder.empty() ? "." : folder);
    std::optional<std::vector<FolderEntry>> entries = ListOrFail(search.folder);
    if (!entries) return false;
    entries->insert(entries->begin(), {{".", "."}, {"..", ".."}});
    const std::string wanted = FoldCase(pattern);
    std::erase_if(*entries, [&](const FolderEntry& entry) { return !FitsPattern(entry.held, wanted); });
    search.entries = std::move(*entries);
    return true;
}

}  // namespace

bool FitsPattern(std::string_view held, std::string_view foldedPattern) {
    const std::string name = FoldCase(held);
    if (Matches(foldedPattern, name)) return true;
    return foldedPattern.ends_with(".*") && Matches(foldedPattern.substr(0, foldedPattern.size() - 2), name);
}

HANDLE FindFirstFile(LPCSTR pattern, WIN32_FIND_DATA* data) {
    const std::string_view path = pattern;
    const std::size_t nameStart = path.find_last_of("\\/:") + 1;
    const std::string_view name = path.substr(nameStart);
    const bool isPattern = name.find_first_of("*?") != std::string_view::npos;
    auto search = std::make_shared<Search>();
    if (!(isPattern ? AddFitting(*search, path.substr(0, nameStart), name) : AddNamed(*search, path, name)))
        return INVALID_HANDLE_VALUE;
    if (!Next(*search, data)) {
        SetLastError(MissingFileError(search->folder + '/' + std::string(name)));
        return INVALID_HANDLE_VALUE;
    }
    return Marked(NewHandle(std::move(search)));
}

BOOL FindNextFile(HANDLE find, WIN32_FIND_DATA* data) {
    const auto search = ObjectFromHandle<Search>(Unmarked(find));
    if (!search) return Fail(ERROR_INVALID_HANDLE);
    return Next(*search, data) ? TRUE : Fail(ERROR_NO_MORE_FILES);
}

BOOL FindClose(HANDLE find) {
    if (!ObjectFromHandle<Search>(Unmarked(find))) return Fail(ERROR_INVALID_HANDLE);
    TakeHandle(Unmarked(find));
    return TRUE;
}

std::optional<std::vector<std::string>> NamesInFolder(const std::string& folder) {
    std::optional<std::vector<FolderEntry>> entries = ListOrFail(ToNativePath(folder));
    if (!entries) return std::nullopt;
    std::vector<std::string> names;
    for (FolderEntry& entry : *entries) names.push_back(std::move(entry.held));
    return names;
}
