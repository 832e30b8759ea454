#include <algorithm>

#include "kernel/runtime/path.h"
#include "kernel/runtime/printf.h"
#include "kernel/runtime/strings.h"
#include "kernel/ui/explorer/fs_storage.h"
#include "kernel/ui/explorer/typed_path.h"
#include "kernel/ui/msgbox.h"
#include "platform/base/text.h"
#include "platform/shell/file_operation.h"
#include "platform/shell/shell_link.h"
#include "platform/window/dialog.h"

// What the storage of files changes: on the disk by the desktop's own operations, and in the list of favourites.

namespace {

constexpr int AccessDenied = 5, CannotMake = 82, AlreadyExists = 183, Aborted = 995;

/// Dialogs take the keyboard, and it returns to where it was.
class KeepFocus {
public:
    KeepFocus() : focus_(GetFocus()) {}
    ~KeepFocus() { SetFocus(focus_); }
    KeepFocus(const KeepFocus&) = delete;
    KeepFocus& operator=(const KeepFocus&) = delete;

private:
    HWND focus_;
};

bool AcceptsDrops(const _EXPITEM* item) {
    const FsData* const data = DataOf(item);
    if (!data || !item->IsContainer()) return false;
    switch (data->node) {
        case FsNode::Desktop:
        case FsNode::Documents:
        case FsNode::Favorites:
        case FsNode::Favorite:
        case FsNode::Drive:
        case FsNode::File:
        case FsNode::ExtraFolder:
            return true;
        default:
            return false;
    }
}

bool IsAmong(const tQVLIST* records, const void* data) {
    for (LONG i = 0; records && i < records->count; ++i)
        if (QvList_Item<_EXPSELITEM>(records, i)->data == data) return true;
    return false;
}

std::string FolderOf(const std::string& path) { return path.substr(0, std::min(path.rfind('\\'), path.size())); }

/// The network counts as one volume.
bool AreOnOneVolume(const std::string& a, const std::string& b) {
    if (!IsDrivePath(a) || !IsDrivePath(b)) return IsNetworkPath(a) == IsNetworkPath(b);
    FileIdentity first, second;
    return !GetFileIdentity(a.c_str(), &first) || !GetFileIdentity(b.c_str(), &second) || first.device == second.device;
}

/// The same item under another name. Its other columns come back with the next listing.
bool ReplaceItem(tQVLIST* items, LONG index, const std::string& key, const std::string& text) {
    const _EXPITEM item = *QvList_Item<_EXPITEM>(items, index);
    if (!ExpList_Insert(items, index + 1, item, key, text)) return false;
    return SUCCEEDED(QvList_DeleteList(items, index, 1, FALSE));
}

}  // namespace

bool FileStorage::MayBeFavorite(const FsData* data, DWORD flags) {
    if (!data) return false;
    if (data->node == FsNode::Server || data->node == FsNode::Share) return true;
    return flags & FILE_ATTRIBUTE_DIRECTORY && data->node != FsNode::Documents;
}

int FileStorage::Rename(_EXPMSG& message) {
    const auto index = static_cast<LONG>(message.index);
    const _EXPITEM& item = *QvList_Item<_EXPITEM>(message.items, index);
    const KeepFocus focus;
    if (DataOf(&item)->node == FsNode::Favorite) {
        const std::string from = item.Name(), to = message.text2;
        if (EqualNoCase(from, to)) return AccessDenied;
        if (favourites_.Find(to)) {
            QvMessageBox(message.hwnd, Formatted(KernelText(4252), from.c_str(), to.c_str()).c_str(), KernelText(4253),
                         MB_ICONEXCLAMATION);
            return AlreadyExists;
        }
        const std::string key = item.Key();
        favourites_.Rename(from, to);
        return ReplaceItem(message.items, index, key, to) ? 0 : AccessDenied;
    }
    const std::string from = message.text1;
    std::string to = message.text2, name = to.substr(to.rfind('\\') + 1);
    std::string checked = name;
    const bool isAnyName = name.find_first_not_of('.') != std::string::npos;
    if (!isAnyName || !QvValidateFileName(checked.data(), FALSE)) return AccessDenied;
    const bool isFile = !(item.flags & FILE_ATTRIBUTE_DIRECTORY);
    const std::string old = from.substr(from.rfind('\\') + 1);
    const std::size_t dot = old.rfind('.');
    const bool hasExtension = dot != std::string::npos && dot > 0;  // that of a hidden file begins none
    if (isFile && name.find('.') == std::string::npos && hasExtension) to += old.substr(dot);
    if (isFile && to.ends_with('.')) to.pop_back();
    if (!RenameFile(message.hwnd, from, to)) return AccessDenied;
    name = to.substr(to.rfind('\\') + 1);
    return ReplaceItem(message.items, index, name, ShownName(name)) ? 0 : AccessDenied;
}

int FileStorage::Delete(_EXPMSG& message) {
    const auto* const positions = reinterpret_cast<const tQVLIST*>(message.value);
    std::vector<LONG> selected{static_cast<LONG>(message.index)};
    if (message.index == -1) {
        selected.clear();
        for (LONG i = 0; i < positions->count; ++i) selected.push_back(*QvList_Record<LONG>(positions, i));
    }
    if (selected.empty()) return Aborted;
    const KeepFocus focus;
    const _EXPITEM& first = *QvList_Item<_EXPITEM>(message.items, selected[0]);
    if (DataOf(&first)->node != FsNode::Favorite) {
        std::vector<std::string> paths;
        for (const char* path = message.text1; *path; path += std::strlen(path) + 1) paths.emplace_back(path);
        return DeleteFiles(message.hwnd, paths, message.flag == 1) ? 0 : Aborted;
    }
    const std::string question =
        selected.size() > 1 ? Formatted(KernelText(4254), static_cast<DWORD>(selected.size()), names_.favorites.c_str())
                            : Formatted(KernelText(4255), first.Name().c_str(), names_.favorites.c_str());
    constexpr UINT Style = MB_YESNO | MB_DEFBUTTON2 | MB_ICONQUESTION;
    if (QvMessageBox(message.hwnd, question.c_str(), KernelText(4250), Style) != IDYES) return Aborted;
    for (const LONG position : selected) favourites_.Remove(QvList_Item<_EXPITEM>(message.items, position)->Name());
    return 0;
}

int FileStorage::NewFolder(_EXPMSG& message) {
    const std::string parent = message.text1, plain = KernelText(4251);
    std::string name = plain;
    for (int number = 1; GetFileAttributes((parent + '\\' + name).c_str()) != INVALID_FILE_ATTRIBUTES; ++number)
        name = plain + " (" + std::to_string(number) + ')';
    if (!CreateDirectory((parent + '\\' + name).c_str(), nullptr)) return CannotMake;
    return Add(message.items, -1, FsNode::File, FILE_ATTRIBUTE_DIRECTORY | EXPF_CONTAINER,
               ImageFor("", FILE_ATTRIBUTE_DIRECTORY, false), ImageFor("", FILE_ATTRIBUTE_DIRECTORY, true), name, name)
               ? 0
               : CannotMake;
}

int FileStorage::Drop(_EXPMSG& message) {
    const auto* const target = reinterpret_cast<const FsData*>(message.value);
    if (!target) return 0;
    const bool moves = message.code == EXPMSG_MOVE;
    const std::string folder = message.text2;
    switch (target->node) {
        case FsNode::Documents:
        case FsNode::Drive:
        case FsNode::File:
        case FsNode::Favorite:
        case FsNode::ExtraFolder: {
            std::vector<std::string> paths;
            for (LONG i = 0; i < message.items->count; ++i) {
                const std::string path = QvList_Item<_EXPSELITEM>(message.items, i)->path;
                if (!moves || FolderOf(path) != folder) paths.push_back(path);
            }
            if (paths.empty()) return 0;
            const KeepFocus focus;
            const bool isDone = moves ? MoveFiles(message.hwnd, paths, folder) : CopyFiles(message.hwnd, paths, folder);
            return isDone ? 0 : E_FAIL;
        }
        case FsNode::Favorites:
            for (LONG i = 0; i < message.items->count; ++i) {
                const auto& record = *QvList_Item<_EXPSELITEM>(message.items, i);
                if (MayBeFavorite(static_cast<const FsData*>(record.data), record.flags)) favourites_.Add(record.path);
            }
            return 0;
        default:
            return 0;
    }
}

int FileStorage::AddFavorite(_EXPMSG& message) {
    const _EXPITEM& item = *QvList_Item<_EXPITEM>(message.items, static_cast<LONG>(message.index));
    if (!item.data || !message.text1) return E_FAIL;
    if (!MayBeFavorite(DataOf(&item), item.flags)) return 0;
    favourites_.Add(message.text1);
    if (message.text2) lstrcpyn(message.text2, (names_.desktop + '\\' + FAVORITES_KEY).c_str(), EXPLORER_PATHROOM);
    return 0;
}

int FileStorage::MakeLinks(const _EXPMSG& message) const {
    const auto* const target = reinterpret_cast<const FsData*>(message.value);
    if (!target || target->node != FsNode::File) return 0;
    for (LONG i = 0; i < message.items->count; ++i) {
        const std::string path = QvList_Item<_EXPSELITEM>(message.items, i)->path;
        const std::string link =
            std::string(message.text2) + "\\Shortcut to " + path.substr(path.rfind('\\') + 1) + SHORTCUT_EXTENSION;
        if (!WriteShellLink(link, path)) break;
    }
    return 0;
}

bool FileStorage::MayDrop(const _EXPMSG& message) {
    const auto* const target = reinterpret_cast<const _EXPITEM*>(message.index);
    return AcceptsDrops(target) && (message.code == EXPMSG_MAYCOPY || !IsAmong(message.items, target->data));
}

/// Ctrl copies, Shift moves. Without a key items move within a volume and are copied to another.
void FileStorage::JudgeDrag(_EXPMSG& message) const {
    auto& drag = *reinterpret_cast<EXPDRAG*>(message.value);
    const auto* const target = reinterpret_cast<const _EXPITEM*>(message.index);
    const bool accepts = AcceptsDrops(target);
    const auto decide = [&](bool isAllowed, bool copies) {
        drag.flags &= ~(EXPDRAG_ALLOWED | EXPDRAG_COPY);
        drag.flags |= (isAllowed ? EXPDRAG_ALLOWED : 0) | (copies ? EXPDRAG_COPY : 0);
    };
    if (drag.flags & EXPDRAG_CONTROL) return decide(true, true);
    if (drag.flags & EXPDRAG_SHIFT) {
        const bool isWithinList = drag.flags & EXPDRAG_FROMLIST && drag.flags & EXPDRAG_OVERLIST;
        return isWithinList ? decide(true, !accepts) : decide(accepts, false);
    }
    if (!accepts || !message.items->count) return decide(false, false);
    const std::string dragged = QvList_Item<_EXPSELITEM>(message.items, 0)->path;
    const bool isOtherVolume = !AreOnOneVolume(FolderOf(dragged), drag.address);
    decide(isOtherVolume || !IsAmong(message.items, target->data), isOtherVolume);
}
