#include "platform/base/followed_folder.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "platform/base/file.h"
#include "platform/base/native.h"

namespace {

std::string LinkTo(const Descriptor& folder) { return "/proc/self/fd/" + std::to_string(folder.Get()); }

bool LeadsTo(const std::string& native, const Descriptor& folder) {
    struct stat named, held;
    return stat(native.c_str(), &named) == 0 && fstat(folder.Get(), &held) == 0 && named.st_dev == held.st_dev &&
           named.st_ino == held.st_ino;
}

/// What is known already is enough: a disk that was pulled answers nothing more.
bool IsTopOfDisk(int from, const char* path) {
    struct statx facts;
    return statx(from, path, AT_EMPTY_PATH | AT_STATX_DONT_SYNC, 0, &facts) == 0 &&
           facts.stx_attributes & STATX_ATTR_MOUNT_ROOT;
}

/// File managers put what is deleted into a folder `files`, beside which `info` says where it was.
bool IsInTrash(std::filesystem::path native) {
    std::error_code ignored;
    for (; native.has_relative_path(); native = native.parent_path()) {
        const std::filesystem::path files = native.parent_path();
        const std::string note = native.filename().string() + ".trashinfo";
        if (files.filename() == "files" && std::filesystem::exists(files.parent_path() / "info" / note, ignored))
            return true;
    }
    return false;
}

}  // namespace

FollowedFolder::FollowedFolder(const std::string& path)
    : path_(path),
      folder_(std::make_shared<Descriptor>(open(ToNativePath(path).c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC))) {}

std::string FollowedFolder::Path() const {
    if (!folder_ || !*folder_ || LeadsTo(ToNativePath(path_), *folder_)) return path_;
    std::error_code error;
    const std::string now = std::filesystem::read_symlink(LinkTo(*folder_), error);
    if (!error && LeadsTo(now, *folder_)) return IsInTrash(now) ? path_ : FromNativePath(now) + '\\';
    const bool isDiskGone = IsTopOfDisk(folder_->Get(), "") && !IsTopOfDisk(AT_FDCWD, ToNativePath(path_).c_str());
    return isDiskGone ? "" : path_;
}

std::string FollowedFolder::LastingPath() const {
    const bool isKnown = folder_ && *folder_ && LeadsTo(LinkTo(*folder_), *folder_);
    return isKnown ? FromNativePath(LinkTo(*folder_)) + '\\' : path_;
}

bool FollowedFolder::Flush() const {
    if (!folder_ || !*folder_) return true;
    const Descriptor opened(open(LinkTo(*folder_).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (opened && fsync(opened.Get()) == 0) return true;
    return errno == EINVAL;  // some network places don't know this for folders
}
