#include "platform/base/file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <climits>

#include "platform/base/clock.h"
#include "platform/base/open_file.h"

namespace {

bool IsDeviceName(std::string_view path) { return path == "COM1" || path == "AUX"; }

bool NamesFolder(std::string_view path) { return path.ends_with('\\') || path.ends_with('/'); }

HANDLE NoFile(DWORD error) {
    SetLastError(error);
    return INVALID_HANDLE_VALUE;
}

bool MayCreate(DWORD disposition) {
    return disposition == CREATE_NEW || disposition == CREATE_ALWAYS || disposition == OPEN_ALWAYS;
}

/// What calls answer that give a position or a size.
LONGLONG NoNumber(DWORD error) {
    SetLastError(error);
    return -1;
}

int OpenFlags(DWORD access, DWORD disposition) {
    // What takes the file's place between our look at it and its opening can't hold us up either.
    int flags = O_CLOEXEC | O_NOCTTY | O_NONBLOCK;
    flags |= !(access & GENERIC_WRITE) ? O_RDONLY : access & GENERIC_READ ? O_RDWR : O_WRONLY;
    if (MayCreate(disposition)) flags |= O_CREAT;
    if (disposition == CREATE_NEW) flags |= O_EXCL;
    return flags;
}

/// The lock of a file says what the others may do meanwhile.
int LockFor(DWORD access, DWORD share) {
    if (access & GENERIC_WRITE || !(share & FILE_SHARE_READ)) return LOCK_EX;
    return share & FILE_SHARE_WRITE ? 0 : LOCK_SH;
}

/// File systems without locks know no clashes.
bool Clashes(int descriptor, int lock) {
    return lock && flock(descriptor, lock | LOCK_NB) != 0 && errno == EWOULDBLOCK;
}

void KeepWriteTime(const OpenFile& file) {
    const ULONGLONG writeTime = file.writeTime;
    if (!writeTime) return;
    const timespec times[] = {{0, UTIME_OMIT}, TimespecFromFileTime(FileTimeOfValue(writeTime))};
    futimens(file.descriptor.Get(), times);
}

}  // namespace

HANDLE CreateFile(LPCSTR path, DWORD access, DWORD share, SECURITY_ATTRIBUTES*, DWORD disposition, DWORD, HANDLE) {
    if (!path) return NoFile(ERROR_PATH_NOT_FOUND);
    if (IsDeviceName(path)) return NoFile(ERROR_FILE_NOT_FOUND);
    const std::string native = ToNativePath(path, MayCreate(disposition) ? PathUse::ExactName : PathUse::FindExisting);
    if (native.empty()) return INVALID_HANDLE_VALUE;

    struct stat entry;
    const bool exists = stat(native.c_str(), &entry) == 0;
    if (exists && disposition == CREATE_NEW) return NoFile(ERROR_FILE_EXISTS);
    if (exists && !S_ISREG(entry.st_mode)) return NoFile(ERROR_ACCESS_DENIED);
    if (NamesFolder(path)) return NoFile(ERROR_INVALID_NAME);
    Descriptor opened(open(native.c_str(), OpenFlags(access, disposition), 0666));
    if (!opened) {
        FailForPath(native);
        return INVALID_HANDLE_VALUE;
    }
    if (fstat(opened.Get(), &entry) != 0 || !S_ISREG(entry.st_mode)) return NoFile(ERROR_ACCESS_DENIED);
    if (Clashes(opened.Get(), LockFor(access, share))) return NoFile(ERROR_SHARING_VIOLATION);

    const bool empties = disposition == CREATE_ALWAYS || disposition == TRUNCATE_EXISTING;
    if (empties && entry.st_size > 0 && ftruncate(opened.Get(), 0) != 0) return NoFile(ErrorFromErrno(errno));
    if (disposition == CREATE_ALWAYS || disposition == OPEN_ALWAYS) SetLastError(exists ? ERROR_ALREADY_EXISTS : 0);
    return NewHandle(std::make_shared<OpenFile>(std::move(opened)));
}

BOOL ReadFile(HANDLE handle, void* buffer, DWORD bytes, DWORD* read, void*) {
    if (read) *read = 0;
    const auto file = ObjectFromHandle<OpenFile>(handle);
    if (!file) return Fail(ERROR_INVALID_HANDLE);
    const std::int64_t count = ReadWhole(file->descriptor.Get(), buffer, bytes);
    if (count < 0) return FailFromErrno();
    if (read) *read = static_cast<DWORD>(count);
    return TRUE;
}

BOOL WriteFile(HANDLE handle, const void* buffer, DWORD bytes, DWORD* written, void*) {
    if (written) *written = 0;
    const auto file = ObjectFromHandle<OpenFile>(handle);
    if (!file) return Fail(ERROR_INVALID_HANDLE);
    if (!WriteWhole(file->descriptor.Get(), buffer, bytes)) return FailFromErrno();
    KeepWriteTime(*file);
    if (written) *written = bytes;
    return TRUE;
}

LONGLONG SeekFile(HANDLE handle, LONGLONG distance, DWORD method) {
    constexpr int Origins[] = {SEEK_SET, SEEK_CUR, SEEK_END};
    const auto file = ObjectFromHandle<OpenFile>(handle);
    if (!file) return NoNumber(ERROR_INVALID_HANDLE);
    if (method > FILE_END) return NoNumber(ERROR_INVALID_PARAMETER);
    const off_t position = lseek(file->descriptor.Get(), distance, Origins[method]);
    return position < 0 ? NoNumber(ErrorFromErrno(errno)) : position;
}

LONGLONG GetFileSize64(HANDLE handle) {
    const auto file = ObjectFromHandle<OpenFile>(handle);
    if (!file) return NoNumber(ERROR_INVALID_HANDLE);
    struct stat entry;
    return fstat(file->descriptor.Get(), &entry) == 0 ? entry.st_size : NoNumber(ErrorFromErrno(errno));
}

BOOL SetEndOfFile(HANDLE handle) {
    const auto file = ObjectFromHandle<OpenFile>(handle);
    if (!file) return Fail(ERROR_INVALID_HANDLE);
    const int descriptor = file->descriptor.Get();
    if (ftruncate(descriptor, lseek(descriptor, 0, SEEK_CUR)) != 0) return FailFromErrno();
    KeepWriteTime(*file);
    return TRUE;
}

BOOL FlushFileBuffers(HANDLE handle) {
    const auto file = ObjectFromHandle<OpenFile>(handle);
    if (!file) return Fail(ERROR_INVALID_HANDLE);
    return FlushWhole(file->descriptor.Get()) ? TRUE : FailFromErrno();
}
