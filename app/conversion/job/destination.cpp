#include "app/conversion/job/destination.h"

#include <algorithm>
#include <cstdlib>

#include "app/conversion/list/media_cache.h"
#include "kernel/runtime/path.h"

namespace {

/// Of the texts that lie beside a film, behind its whole name.
constexpr char SideFileExtension[] = ".qvl";

std::string NumberedStem(const std::string& stem, int number) { return stem + " (" + std::to_string(number) + ")"; }

/// Network places of desktops replace a file, though they let nobody write to it.
bool IsReplaceable(const std::string& path) {
    return !(GetFileAttributes(path.c_str()) & FILE_ATTRIBUTE_READONLY) &&
           (IsWritable(path) || GetLastError() == ERROR_INVALID_FUNCTION);
}

}  // namespace

void Destination::TakeStem(const std::string& taken) {
    stem = taken;
    before = FilesLike(folder, stem + ".*");
}

void Destination::ChooseStem() {
    TakeStem(wantedStem);
    if (const std::string numbered = NumberedBefore(); !numbered.empty() && !MayTake(stem + extension))
        TakeStem(numbered);
    ChooseStemFor({extension});
    TakeStem(stem);  // which may have a number now
}

void Destination::ChooseStemFor(const std::vector<std::string>& endings) {
    const auto fits = [&](const std::string& ending) { return MayTake(stem + ending); };
    if (!std::ranges::all_of(endings, fits)) TakeFreeNumber(endings);
}

void Destination::TakeFreeNumber(const std::vector<std::string>& endings) {
    const auto isTaken = [&](const std::string& ending) { return Exists(Path(ending)); };
    for (int number = 2;; ++number) {
        stem = NumberedStem(wantedStem, number);
        if (std::ranges::none_of(endings, isTaken)) return;
    }
}

bool Destination::MayTake(const std::string& name) const {
    const std::string path = folder + name;
    if (!Exists(path)) return true;
    const std::optional<FileStamp> file = FileAt(folder, name);
    if (!file || std::ranges::find(before, *file) == before.end()) return false;
    FileIdentity own;
    if (GetFileIdentity(source.path.c_str(), &own) && own == file->identity) return false;
    // The last one may ask the disks of other films.
    const bool isOurs = isSettled || IsLeftBehind(name) || IsFinishedFrom(source, *file, path);
    return isOurs && IsReplaceable(path) && !MediaCache_HoldsFile(path, file->state.size);
}

/// The side file of a film that somebody has deleted or moved away. The next one of that name would tell its texts.
bool Destination::IsLeftBehind(const std::string& name) const {
    if (!name.ends_with(SideFileExtension)) return false;
    const std::string film = name.substr(0, ExtensionStart(name));
    return std::ranges::find(before, film, &FileStamp::name) == before.end();
}

void Destination::RemoveOldTexts(const std::vector<std::string>& endings) const {
    const auto has = [&](const std::string& ending) { return std::ranges::find(endings, ending) != endings.end(); };
    const std::string texts = extension + SideFileExtension;
    if (has(extension) && !has(texts) && Exists(Path(texts)) && MayTake(stem + texts)) DeleteFile(Path(texts).c_str());
}

/// The stem of the source's film which this run has made here under a number. It is renewed, not followed by another.
std::string Destination::NumberedBefore() const {
    const std::string begin = folder + wantedStem + " (";
    for (const std::string& path : FinishedPaths(source)) {
        if (!path.starts_with(begin)) continue;
        const int number = std::atoi(path.c_str() + begin.size());
        const std::string numbered = NumberedStem(wantedStem, number);
        if (number > 1 && path == folder + numbered + extension && Exists(path)) return numbered;
    }
    return {};
}
