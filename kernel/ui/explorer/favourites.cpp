#include "kernel/ui/explorer/favourites.h"

#include <algorithm>

#include "kernel/runtime/printf.h"
#include "kernel/runtime/strings.h"
#include "kernel/ui/explorer/fs_address.h"
#include "kernel/ui/explorer/typed_path.h"
#include "kernel/ui/msgbox.h"
#include "platform/base/file.h"
#include "platform/base/text.h"
#include "platform/window/dialog.h"

namespace {

constexpr UINT WarningText = 4249, FolderGoneText = 4256;

/// Servers and what they share aren't looked for: that may take long.
bool IsGone(const std::string& target) {
    const bool isDeep = IsNetworkPath(target) && SplitTreePath(target.substr(2)).size() > 2;
    return (IsDrivePath(target) || isDeep) && GetFileAttributes(target.c_str()) == INVALID_FILE_ATTRIBUTES;
}

bool IsKept(HWND owner, const std::string& target) {
    if (!IsGone(target)) return true;
    const std::string question = Formatted(KernelText(FolderGoneText), ReadablePath(target).c_str());
    constexpr UINT Style = MB_YESNO | MB_DEFBUTTON2 | MB_ICONQUESTION;
    return QvMessageBox(owner, question.c_str(), KernelText(WarningText), Style) == IDYES;
}

}  // namespace

const Favourites::Entry* Favourites::Find(const std::string& name) const {
    const auto found =
        std::ranges::find_if(entries_, [&](const Entry& entry) { return EqualNoCase(entry.name, name); });
    return found == entries_.end() ? nullptr : &*found;
}

void Favourites::Sort() {
    std::ranges::stable_sort(
        entries_, [](const Entry& a, const Entry& b) { return lstrcmp(a.name.c_str(), b.name.c_str()) < 0; });
}

void Favourites::Add(const std::string& given) {
    const std::string address = given.substr(0, given.find('\t'));
    const std::string last = FixCase(address.substr(address.find_last_of("\\:") + 1));
    const std::string plain = ReadablePath(last.empty() ? address : last);
    std::string name = plain;
    for (int number = 1; Find(name); ++number) name = plain + " (" + std::to_string(number) + ')';
    entries_.push_back({'*' + address + '*', name});
    areSet_ = true;
    Sort();
}

void Favourites::Remove(const std::string& name) {
    std::erase_if(entries_, [&](const Entry& entry) { return entry.name == name; });
}

void Favourites::Rename(const std::string& from, const std::string& to) {
    for (Entry& entry : entries_)
        if (entry.name == from) entry.name = to;
}

void Favourites::CopyTo(tQVLIST* records) const {
    for (const Entry& entry : entries_) {
        const FAVORITERECORD record{static_cast<WORD>(entry.key.size() + 1), static_cast<WORD>(entry.name.size() + 1)};
        std::string bytes(reinterpret_cast<const char*>(&record), sizeof record);
        bytes += entry.key + '\0' + entry.name + '\0';
        QvList_AllocAndInsertItem(records, bytes.data(), static_cast<LONG>(bytes.size()), records->count, nullptr);
    }
}

void Favourites::Replace(HWND owner, const tQVLIST* records) {
    std::vector<Entry> entries;
    for (LONG i = 0; records && i < records->count; ++i) {
        const auto& record = *QvList_Item<FAVORITERECORD>(records, i);
        const Entry entry{record.Key(), record.Text()};
        if (IsKept(owner, entry.Target())) entries.push_back(entry);
    }
    entries_ = std::move(entries);
    areSet_ = true;
    Sort();
}
