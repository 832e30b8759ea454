#include "app/files/pool_commands.h"

#include "app/command_ids.h"
#include "app/conversion/list/queue.h"
#include "app/desktop_opening.h"
#include "app/program_texts.h"
#include "kernel/runtime/path.h"
#include "kernel/ui/msgbox.h"
#include "platform/base/file.h"
#include "platform/shell/open_document.h"
#include "platform/window/dialog.h"
#include "platform/window/menu.h"

namespace {

constexpr UINT ExploreSource = 40179;
constexpr UINT ReorderBySort = 40200;
constexpr UINT PlayDestination = 40206;
constexpr UINT PlaySource = 40207;
constexpr UINT ExploreDestination = 40222;

void Remove(const std::vector<MediaFileRecord*>& records) {
    const HRESULT hr = Queue_RemoveRecords(records);
    if (hr == E_OUTOFMEMORY)
        QvMsgBox(program.frame, MB_ICONHAND | MB_SYSTEMMODAL, "Out of memory.");
    else if (FAILED(hr))
        QvMsgBox(program.frame, MB_ICONHAND, "Error removing media from project.");
}

bool IsConverted(const ConversionItem& item) {
    return !item.IsWaiting() && item.status != ItemStatus::Error && !item.IsRunning();
}

template <typename Condition>
void RemoveThose(Condition isMeant) {
    std::vector<MediaFileRecord*> records;
    for (const auto& item : MediaPool_Items())
        if (item->record && isMeant(*item)) records.push_back(item->record);
    Remove(records);
}

bool Shell(LPCSTR verb, const std::string& path, const std::string& folder) {
    return ShellSucceeded(ShellExecute(nullptr, verb, path.c_str(), nullptr, folder.c_str(), SW_SHOWNORMAL));
}

void Explore(const std::string& path) {
    if (path.empty()) return;
    const std::string folder = FolderPart(path);
    OpenOnDesktop({.open = [=] { return Shell("explore", folder, ""); },
                   .failure = FormatProgramText(ProgramText(TEXT_CANTEXPLORE), ReadablePath(folder).c_str())});
}

void Play(const std::string& path) {
    if (path.empty()) return;
    if (GetFileAttributes(path.c_str()) == INVALID_FILE_ATTRIBUTES)
        QvMsgBox(program.frame, MB_ICONEXCLAMATION, ProgramText(TEXT_CANTOPENFILE), ReadablePath(path).c_str());
    else
        OpenOnDesktop(
            {.open = [=] { return Shell("open", path, FolderPart(path)); }, .failure = ProgramText(TEXT_NOPLAYER)});
}

}  // namespace

PoolChoice::PoolChoice(const std::vector<ConversionItem*>& items, const ConversionItem* currentItem)
    : current(currentItem ? currentItem->cookie : 0) {
    for (const ConversionItem* item : items) selected.insert(item->cookie);
}

std::string PathLines(const std::vector<ConversionItem*>& items) {
    std::string lines;
    for (const ConversionItem* item : items)
        if (item->record) lines += (lines.empty() ? "" : "\r\n") + ReadablePath(item->record->path);
    return lines;
}

bool PoolCommand_Run(UINT command, const PoolChoice& choice) {
    ConversionItem* const item = MediaPool_FindItemByCookie(choice.current);
    const std::string source = item && item->record ? item->record->path : std::string();
    const std::string destination = item ? item->outputPath : std::string();
    switch (command) {
        case COMMAND_REMOVE:
            RemoveThose([&](const ConversionItem& each) { return choice.selected.contains(each.cookie); });
            return true;
        case COMMAND_REMOVECONVERTED:
            RemoveThose(IsConverted);
            return true;
        case COMMAND_RESET:
            if (item) Queue_ResetItem(*item);
            return true;
        case COMMAND_RESETALL:
            Queue_ResetAll();
            return true;
        case PlayDestination:
            Play(destination);
            return true;
        case PlaySource:
            Play(source);
            return true;
        case ExploreSource:
            Explore(source);
            return true;
        case ExploreDestination:
            Explore(destination);
            return true;
        case ReorderBySort:
            if (MediaPool_Sort().column != COLUMN_ORDER) Queue_ReorderBySort();
            return true;
        default:
            return false;
    }
}

void PoolCommand_PrepareMenu(HMENU menu, const ConversionItem* current) {
    const auto grey = [&](UINT command) { EnableMenuItem(menu, command, MF_BYCOMMAND | MF_GRAYED); };
    if (!current || current->IsWaiting() || current->status == ItemStatus::Error || current->outputPath.empty()) {
        grey(PlayDestination);
        grey(ExploreDestination);
    }
    if (!current) {
        grey(PlaySource);
        grey(ExploreSource);
    }
    if (MediaPool_Sort().column == COLUMN_ORDER) grey(ReorderBySort);
}
