#include <fcntl.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include "platform/base/clock.h"
#include "platform/base/open_file.h"

namespace {

/// A file system's own creation time can't be changed, so one that was set lies beside it.
constexpr char SetCreationTime[] = "user.tarvex.created";

FILETIME FromStatx(const statx_timestamp& time) { return FileTimeFromTimespec({time.tv_sec, time.tv_nsec}); }

FileFacts FactsOf(const struct statx& entry) {
    FileFacts facts;
    facts.size = S_ISREG(entry.stx_mode) ? entry.stx_size : 0;
    facts.access = FromStatx(entry.stx_atime);
    facts.write = FromStatx(entry.stx_mtime);
    facts.creation = entry.stx_mask & STATX_BTIME ? FromStatx(entry.stx_btime) : facts.write;
    facts.identity = {std::uint64_t{entry.stx_dev_major} << 32 | entry.stx_dev_minor, entry.stx_ino};
    return facts;
}

bool IsLink(const std::string& native) {
    struct stat entry;
    return lstat(native.c_str(), &entry) == 0 && S_ISLNK(entry.st_mode);
}

DWORD AttributesOf(const std::string& native, mode_t mode) {
    DWORD attributes = 0;
    // The superuser may write everything, but a file that nobody may write is protected for him too.
    if (!(mode & 0222) || faccessat(AT_FDCWD, native.c_str(), W_OK, AT_EACCESS) != 0) {
        attributes |= FILE_ATTRIBUTE_READONLY;
    }
    const std::string_view name = std::string_view(native).substr(native.rfind('/') + 1);
    if (name.starts_with('.') && name != "." && name != "..") attributes |= FILE_ATTRIBUTE_HIDDEN;
    if (S_ISDIR(mode)) {
        attributes |= FILE_ATTRIBUTE_DIRECTORY;
        if (IsLink(native)) attributes |= FILE_ATTRIBUTE_REPARSE_POINT;
    }
    return attributes ? attributes : FILE_ATTRIBUTE_NORMAL;
}

}  // namespace

std::optional<FileFacts> GetFileFacts(const std::string& native) {
    constexpr unsigned Wanted = STATX_BASIC_STATS | STATX_BTIME;
    struct statx entry;
    if (statx(AT_FDCWD, native.c_str(), 0, Wanted, &entry) != 0 &&
        statx(AT_FDCWD, native.c_str(), AT_SYMLINK_NOFOLLOW, Wanted, &entry) != 0) {
        return std::nullopt;
    }
    FileFacts facts = FactsOf(entry);
    facts.attributes = AttributesOf(native, entry.stx_mode);
    getxattr(native.c_str(), SetCreationTime, &facts.creation, sizeof facts.creation);
    return facts;
}

bool GetFileIdentity(LPCSTR path, FileIdentity* identity) {
    const std::string native = ToNativePath(path);
    if (native.empty()) return false;
    const std::optional<FileFacts> facts = GetFileFacts(native);
    if (!facts) return FailForPath(native);
    *identity = facts->identity;
    return true;
}

bool GetFileIdentity(HANDLE handle, FileIdentity* identity) {
    const auto file = ObjectFromHandle<OpenFile>(handle);
    if (!file) return Fail(ERROR_INVALID_HANDLE);
    struct statx entry;
    if (statx(file->descriptor.Get(), "", AT_EMPTY_PATH, STATX_BASIC_STATS, &entry) != 0) return FailFromErrno();
    *identity = FactsOf(entry).identity;
    return true;
}

BOOL GetFileTime(HANDLE handle, FILETIME* creation, FILETIME* access, FILETIME* write) {
    const auto file = ObjectFromHandle<OpenFile>(handle);
    if (!file) return Fail(ERROR_INVALID_HANDLE);
    struct statx entry;
    const int descriptor = file->descriptor.Get();
    if (statx(descriptor, "", AT_EMPTY_PATH, STATX_BASIC_STATS | STATX_BTIME, &entry) != 0) return FailFromErrno();
    FileFacts facts = FactsOf(entry);
    fgetxattr(descriptor, SetCreationTime, &facts.creation, sizeof facts.creation);
    if (creation) *creation = facts.creation;
    if (access) *access = facts.access;
    if (write) *write = facts.write;
    return TRUE;
}

BOOL SetFileTime(HANDLE handle, const FILETIME* creation, const FILETIME* access, const FILETIME* write) {
    const auto file = ObjectFromHandle<OpenFile>(handle);
    if (!file) return Fail(ERROR_INVALID_HANDLE);
    const int descriptor = file->descriptor.Get();
    constexpr timespec AsItIs{0, UTIME_OMIT};
    const timespec times[] = {access ? TimespecFromFileTime(*access) : AsItIs,
                              write ? TimespecFromFileTime(*write) : AsItIs};
    if (futimens(descriptor, times) != 0) return FailFromErrno();
    if (write) file->writeTime = FileTimeValue(*write);
    if (!creation || fsetxattr(descriptor, SetCreationTime, creation, sizeof *creation, 0) == 0) return TRUE;
    return errno == ENOTSUP ? TRUE : FailFromErrno();  // not every file system can keep it
}
