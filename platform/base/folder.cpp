#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <functional>
#include <vector>

#include "platform/base/open_file.h"
#include "platform/base/text.h"

namespace {

std::string FolderOf(const std::string& native) { return native.substr(0, native.rfind('/') + 1); }

bool IsMissingFolder(const std::string& native) {
    struct stat entry;
    return stat(FolderOf(native).c_str(), &entry) != 0 || !S_ISDIR(entry.st_mode);
}

/// What somebody writes, or holds for himself alone, can't be taken away under him. Readers lose nothing by it.
bool IsHeld(const std::string& native) {
    const Descriptor opened(open(native.c_str(), O_RDONLY | O_CLOEXEC | O_NOCTTY | O_NONBLOCK));
    return opened && flock(opened.Get(), LOCK_SH | LOCK_NB) != 0 && errno == EWOULDBLOCK;
}

/// Why the file at a path can't be renamed; 0 when it can, or isn't there.
DWORD WhyItCantMove(const std::string& native) {
    struct stat entry;
    if (lstat(native.c_str(), &entry) != 0 || !S_ISREG(entry.st_mode)) return 0;
    return IsHeld(native) ? ERROR_SHARING_VIOLATION : 0;
}

/// On volumes that ignore case a file stands in the way of its own new spelling.
bool IsSpellingOf(const std::string& from, const std::string& to) {
    struct stat old, other;
    return EqualNoCase(from, to) && lstat(from.c_str(), &old) == 0 && lstat(to.c_str(), &other) == 0 &&
           old.st_dev == other.st_dev && old.st_ino == other.st_ino && (S_ISDIR(old.st_mode) || old.st_nlink == 1);
}

bool RenameToFreeName(const std::string& from, const std::string& to) {
    if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0) return true;
    if (errno == EEXIST && IsSpellingOf(from, to)) return rename(from.c_str(), to.c_str()) == 0;
    if (errno != EINVAL) return false;
    // This file system can't do it in one step.
    struct stat entry;
    if (lstat(to.c_str(), &entry) == 0) {
        errno = EEXIST;
        return false;
    }
    return rename(from.c_str(), to.c_str()) == 0;
}

/// A new name outlasts a power failure when the folder is on the disk, and on FAT only with its file.
void FlushName(const std::string& native) {
    for (const std::string& path : {native, FolderOf(native)})
        if (const Descriptor entry(open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NOCTTY | O_NONBLOCK)); entry)
            fsync(entry.Get());
}

bool CopyContents(int from, int to) {
    // The file system may share or copy the data by itself; what it leaves is copied here.
    while (copy_file_range(from, nullptr, to, nullptr, std::size_t{1} << 30, 0) > 0) {
    }
    std::vector<BYTE> block(std::size_t{1} << 20);
    std::int64_t count;
    while ((count = ReadWhole(from, block.data(), block.size())) > 0)
        if (!WriteWhole(to, block.data(), static_cast<std::size_t>(count))) return false;
    return count == 0;
}

enum class CopyUse { Move, Keep };

constexpr char CopyName[] = ".tarvex-copy-";

/// The same at each try, so that what a lost connection left of the last one is found.
std::string MovedCopyPath(const std::string& from, const std::string& target) {
    return FolderOf(target) + CopyName + std::to_string(std::hash<std::string>()(from));
}

/// A complete copy beside the place where it is wanted, so that nobody ever sees half of it there.
class NewCopy {
public:
    NewCopy(const std::string& from, const std::string& target, CopyUse use) {
        const Descriptor source(open(from.c_str(), O_RDONLY | O_CLOEXEC | O_NOCTTY | O_NONBLOCK));
        struct stat entry;
        if (!source || fstat(source.Get(), &entry) != 0) return;
        if (!S_ISREG(entry.st_mode)) {
            errno = EACCES;
            return;
        }
        const bool isAlone = use == CopyUse::Move && flock(source.Get(), LOCK_EX | LOCK_NB) == 0;
        if (!isAlone && flock(source.Get(), LOCK_SH | LOCK_NB) != 0 && errno == EWOULDBLOCK) return;
        path_ = isAlone ? MovedCopyPath(from, target) : FolderOf(target) + CopyName + "XXXXXX";
        if (isAlone) unlink(path_.c_str());
        const Descriptor copy(isAlone ? open(path_.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600)
                                      : mkostemp(path_.data(), O_CLOEXEC));
        if (!copy) return;
        isMade_ = true;
        const timespec times[] = {entry.st_atim, entry.st_mtim};
        isComplete_ = CopyContents(source.Get(), copy.Get()) && FlushWhole(copy.Get());
        if (!isComplete_) return;
        fchmod(copy.Get(), entry.st_mode & 0777);
        futimens(copy.Get(), times);
    }
    NewCopy(const NewCopy&) = delete;
    NewCopy& operator=(const NewCopy&) = delete;
    ~NewCopy() {
        const int error = errno;
        if (isMade_) unlink(path_.c_str());
        errno = error;
    }

    /// False, with errno set, also when the copy couldn't be made.
    bool MoveTo(const std::string& target, bool replace) {
        if (!isComplete_) return false;
        const bool moved = replace ? RenameOver(path_, target) : RenameToFreeName(path_, target);
        if (moved) isMade_ = false;
        return moved;
    }

private:
    std::string path_;
    bool isMade_ = false;
    bool isComplete_ = false;
};

/// Drive C: spans several volumes, so a move may have to carry the file over. Mounted phones only rename files in their
/// folder, and know no way to another one.
bool MoveAcrossVolumes(const std::string& from, const std::string& to, bool replace) {
    struct stat entry;
    if (lstat(from.c_str(), &entry) != 0) return false;
    if (!S_ISREG(entry.st_mode)) {
        errno = EXDEV;
        return false;
    }
    // A film takes long to a network place: nobody shall wait for a copy that can't get its name.
    if (!replace && lstat(to.c_str(), &entry) == 0) {
        errno = EEXIST;
        return false;
    }
    if (!NewCopy(from, to, CopyUse::Move).MoveTo(to, replace)) return false;
    FlushName(to);
    return unlink(from.c_str()) == 0;
}

}  // namespace

DWORD WhyItCantGo(const std::string& native) {
    struct stat entry;
    const std::optional<FileFacts> facts = GetFileFacts(native);
    if (!facts || lstat(native.c_str(), &entry) != 0) return 0;
    if (facts->attributes & FILE_ATTRIBUTE_DIRECTORY) return ERROR_ACCESS_DENIED;
    if (S_ISREG(entry.st_mode) && facts->attributes & FILE_ATTRIBUTE_READONLY) return ERROR_ACCESS_DENIED;
    return WhyItCantMove(native);
}

DWORD MissingFileError(const std::string& native) {
    return IsMissingFolder(native) ? ERROR_PATH_NOT_FOUND : ERROR_FILE_NOT_FOUND;
}

BOOL FailForPath(const std::string& native, int error) {
    return Fail(error == ENOENT ? MissingFileError(native) : ErrorFromErrno(error));
}

void TakeAccess(const Descriptor& fresh, const struct stat& old) {
    // The group first: a change of it may take permissions away.
    static_cast<void>(!fchown(fresh.Get(), static_cast<uid_t>(-1), old.st_gid));
    fchmod(fresh.Get(), old.st_mode & 0777);
}

bool RenameOver(const std::string& from, const std::string& to) {
    // FAT frees the old file's space as soon as nobody has it open, but may note much later where the new one lies.
    const Descriptor old(open(to.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
    if (rename(from.c_str(), to.c_str()) != 0) return false;
    FlushName(to);
    return true;
}

DWORD GetFileAttributes(LPCSTR path) {
    const std::string native = ToNativePath(path);
    if (native.empty()) return INVALID_FILE_ATTRIBUTES;
    if (const std::optional<FileFacts> facts = GetFileFacts(native)) return facts->attributes;
    FailForPath(native);
    return INVALID_FILE_ATTRIBUTES;
}

bool IsFolder(const std::string& path) {
    const DWORD attributes = GetFileAttributes(path.c_str());
    return attributes != INVALID_FILE_ATTRIBUTES && attributes & FILE_ATTRIBUTE_DIRECTORY;
}

BOOL SetFileAttributes(LPCSTR path, DWORD attributes) {
    const std::string native = ToNativePath(path);
    if (native.empty()) return FALSE;
    struct stat entry;
    if (lstat(native.c_str(), &entry) != 0) return FailForPath(native);
    if (S_ISLNK(entry.st_mode)) return TRUE;  // what it leads to may belong elsewhere
    const mode_t mode = entry.st_mode & 07777;
    const mode_t wanted = attributes & FILE_ATTRIBUTE_READONLY ? mode & ~0222 : mode | S_IWUSR;
    return wanted == mode || chmod(native.c_str(), wanted) == 0 ? TRUE : FailFromErrno();
}

BOOL DeleteFile(LPCSTR path) {
    const std::string native = ToNativePath(path, PathUse::ExactName);
    if (native.empty()) return FALSE;
    if (const DWORD error = WhyItCantGo(native)) return Fail(error);
    return unlink(native.c_str()) == 0 ? TRUE : FailForPath(native);
}

BOOL DiscardFile(LPCSTR path) {
    const std::string native = ToNativePath(path, PathUse::ExactName);
    if (native.empty()) return FALSE;
    Descriptor(open(native.c_str(), O_WRONLY | O_TRUNC | O_CLOEXEC | O_NOCTTY | O_NONBLOCK | O_NOFOLLOW));
    return unlink(native.c_str()) == 0 ? TRUE : FailForPath(native);
}

BOOL MoveFile(LPCSTR from, LPCSTR to) {
    const std::string source = ToNativePath(from, PathUse::ExactName);
    const std::string target = ToNativePath(to, PathUse::ExactName);
    if (source.empty() || target.empty()) return FALSE;
    if (const DWORD error = WhyItCantMove(source)) return Fail(error);
    if (RenameToFreeName(source, target)) return TRUE;
    if ((errno == EXDEV || errno == ENOSYS) && MoveAcrossVolumes(source, target, false)) return TRUE;
    if (errno == EEXIST) return Fail(ERROR_ALREADY_EXISTS);
    return IsMissingFolder(target) ? Fail(ERROR_PATH_NOT_FOUND) : FailForPath(source);
}

void DiscardHalfMoved(LPCSTR from, LPCSTR to) {
    const std::string source = ToNativePath(from, PathUse::ExactName);
    const std::string target = ToNativePath(to, PathUse::ExactName);
    if (!source.empty() && !target.empty()) unlink(MovedCopyPath(source, target).c_str());
}

BOOL ReplaceFileWith(LPCSTR target, LPCSTR replacement) {
    const std::string source = ToNativePath(replacement, PathUse::ExactName);
    const std::string native = ToNativePath(target, PathUse::ExactName);
    if (source.empty() || native.empty()) return FALSE;
    if (const DWORD error = WhyItCantMove(source)) return Fail(error);
    if (const DWORD error = WhyItCantGo(native)) return Fail(error);
    struct stat old;
    if (stat(native.c_str(), &old) == 0) TakeAccess(Descriptor(open(source.c_str(), O_RDONLY | O_CLOEXEC)), old);
    if (RenameOver(source, native)) return TRUE;
    return errno == EXDEV && MoveAcrossVolumes(source, native, true) ? TRUE : FailForPath(source);
}

BOOL CopyFile(LPCSTR from, LPCSTR to, BOOL failIfExists) {
    const std::string source = ToNativePath(from);
    const std::string target = ToNativePath(to, PathUse::ExactName);
    if (source.empty() || target.empty()) return FALSE;
    const std::optional<FileFacts> original = GetFileFacts(source);
    if (!original) return FailForPath(source);
    if (original->attributes & FILE_ATTRIBUTE_DIRECTORY) return Fail(ERROR_ACCESS_DENIED);
    if (const std::optional<FileFacts> existing = GetFileFacts(target)) {
        if (failIfExists) return Fail(ERROR_FILE_EXISTS);
        if (existing->identity == original->identity) return Fail(ERROR_SHARING_VIOLATION);
    }
    if (const DWORD error = WhyItCantGo(target)) return Fail(error);
    return NewCopy(source, target, CopyUse::Keep).MoveTo(target, !failIfExists) ? TRUE : FailForPath(target);
}

BOOL CreateDirectory(LPCSTR path, SECURITY_ATTRIBUTES*) {
    const std::string native = ToNativePath(path, PathUse::ExactName);
    if (native.empty()) return FALSE;
    if (mkdir(native.c_str(), 0777) == 0) return TRUE;
    if (errno == EEXIST) return Fail(ERROR_ALREADY_EXISTS);
    return errno == ENOENT ? Fail(ERROR_PATH_NOT_FOUND) : FailFromErrno();
}

BOOL RemoveDirectory(LPCSTR path) {
    const std::string native = ToNativePath(path, PathUse::ExactName);
    if (native.empty()) return FALSE;
    const std::optional<FileFacts> facts = GetFileFacts(native);
    const bool isLink = facts && facts->attributes & FILE_ATTRIBUTE_REPARSE_POINT;
    return (isLink ? unlink(native.c_str()) : rmdir(native.c_str())) == 0 ? TRUE : FailForPath(native);
}
