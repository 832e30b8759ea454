#include "platform/base/replacement_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <memory>

#include "platform/base/clock.h"
#include "platform/base/open_file.h"

namespace {

/// A link stays one: what it leads to is replaced.
std::string BehindLinks(const std::string& native) {
    const std::unique_ptr<char, decltype(&std::free)> real(realpath(native.c_str(), nullptr), std::free);
    return real ? real.get() : native;
}

std::string FolderOf(const std::string& native) { return native.substr(0, native.rfind('/') + 1); }

/// Tries names beside the target, since only from there a file can take its place in one step, until `make` finds one
/// that is free. Empty, with errno set, when that failed for another reason.
template <typename Make>
std::string MakeBeside(const std::string& target, Make make) {
    for (auto number = static_cast<unsigned>(MonotonicNanoseconds());; ++number) {
        char name[32];
        std::snprintf(name, sizeof name, ".tarvex-new-%08x", number);
        std::string path = FolderOf(target) + name;
        if (make(path.c_str())) return path;
        if (errno != EEXIST) return {};
    }
}

/// Made as any new file is, so that it gets the usual permissions. Without a name, where the file system can do that:
/// then nothing is left of it when the program is killed.
Descriptor CreateBeside(const std::string& target, std::string* path) {
    Descriptor made(open(FolderOf(target).c_str(), O_RDWR | O_TMPFILE | O_CLOEXEC, 0666));
    if (made) return made;
    *path = MakeBeside(target, [&](const char* name) {
        made = Descriptor(open(name, O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0666));
        return bool(made);
    });
    return made;
}

std::string NameBeside(const std::string& target, HANDLE file) {
    const std::string nameless = "/proc/self/fd/" + std::to_string(ObjectFromHandle<OpenFile>(file)->descriptor.Get());
    return MakeBeside(target, [&](const char* name) {
        return linkat(AT_FDCWD, nameless.c_str(), AT_FDCWD, name, AT_SYMLINK_FOLLOW) == 0;
    });
}

}  // namespace

ReplacementFile::ReplacementFile(const std::string& path) {
    target_ = ToNativePath(path, PathUse::ExactName);
    if (target_.empty()) return;
    target_ = BehindLinks(target_);
    struct stat old;
    const bool replaces = stat(target_.c_str(), &old) == 0;
    const DWORD error = replaces && !S_ISREG(old.st_mode) ? ERROR_ACCESS_DENIED : WhyItCantGo(target_);
    if (error) {
        SetLastError(error);
        return;
    }
    Descriptor made = CreateBeside(target_, &fresh_);
    if (!made) {
        FailForPath(target_);
        return;
    }
    if (replaces) TakeAccess(made, old);
    file_.reset(NewHandle(std::make_shared<OpenFile>(std::move(made))));
}

ReplacementFile::~ReplacementFile() {
    if (fresh_.empty()) return;
    const DWORD error = GetLastError();
    file_.reset();  // mounted cloud folders bring back what is closed after it was deleted
    unlink(fresh_.c_str());
    SetLastError(error);
}

bool ReplacementFile::Commit() {
    if (!file_ || !FlushFileBuffers(file_.get())) return false;
    if (fresh_.empty()) fresh_ = NameBeside(target_, file_.get());
    if (fresh_.empty()) return FailForPath(target_);
    file_.reset();
    if (const DWORD error = WhyItCantGo(target_)) return Fail(error);
    if (!RenameOver(fresh_, target_))
        return errno == EINVAL ? Fail(ERROR_INVALID_NAME) : FailForPath(target_);  // such as one with ':' on a stick
    fresh_.clear();
    return true;
}
