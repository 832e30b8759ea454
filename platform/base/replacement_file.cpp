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

/// In the same folder, or it couldn't take the old one's place in one step. Made as any new file is, so that it gets
/// the usual permissions.
Descriptor CreateBeside(const std::string& target, std::string* path) {
    const std::string start = target.substr(0, target.rfind('/') + 1) + ".tarvex-new-";
    for (auto number = static_cast<unsigned>(MonotonicNanoseconds());; ++number) {
        char ending[16];
        std::snprintf(ending, sizeof ending, "%08x", number);
        Descriptor made(open((start + ending).c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0666));
        if (!made && errno == EEXIST) continue;
        if (made) *path = start + ending;
        return made;
    }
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
    if (replaces) {
        // The group first: a change of it may take permissions away.
        static_cast<void>(!fchown(made.Get(), static_cast<uid_t>(-1), old.st_gid));
        fchmod(made.Get(), old.st_mode & 0777);
    }
    file_.reset(NewHandle(std::make_shared<OpenFile>(std::move(made))));
}

ReplacementFile::~ReplacementFile() {
    if (fresh_.empty()) return;
    const DWORD error = GetLastError();
    unlink(fresh_.c_str());
    SetLastError(error);
}

bool ReplacementFile::Commit() {
    if (!file_ || !FlushFileBuffers(file_.get())) return false;
    file_.reset();
    if (const DWORD error = WhyItCantGo(target_)) return Fail(error);
    if (rename(fresh_.c_str(), target_.c_str()) != 0) return FailForPath(target_);
    fresh_.clear();
    return true;
}
