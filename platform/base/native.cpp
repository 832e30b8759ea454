#include "platform/base/native.h"

#include <unistd.h>

#include <cstring>
#include <filesystem>

Descriptor::~Descriptor() {
    if (value_ >= 0) close(value_);
}

std::int64_t ReadWhole(int descriptor, void* buffer, std::size_t bytes) {
    std::size_t done = 0;
    while (done < bytes) {
        const ssize_t count = read(descriptor, static_cast<BYTE*>(buffer) + done, bytes - done);
        if (count == 0) break;
        if (count > 0) {
            done += static_cast<std::size_t>(count);
        } else if (errno != EINTR) {
            return -1;
        }
    }
    return static_cast<std::int64_t>(done);
}

bool WriteWhole(int descriptor, const void* buffer, std::size_t bytes) {
    std::size_t done = 0;
    while (done < bytes) {
        const ssize_t count = write(descriptor, static_cast<const BYTE*>(buffer) + done, bytes - done);
        if (count >= 0) {
            done += static_cast<std::size_t>(count);
        } else if (errno != EINTR) {
            return false;
        }
    }
    return true;
}

bool FlushWhole(int descriptor) {
    const int copy = dup(descriptor);
    const bool isClosed = copy < 0 || close(copy) == 0;
    return isClosed && fsync(descriptor) == 0;
}

DWORD ErrorFromErrno(int error) {
    switch (error) {
        case ENOENT:
            return ERROR_FILE_NOT_FOUND;
        case ENOTDIR:
        case ELOOP:
            return ERROR_PATH_NOT_FOUND;
        case EMFILE:
        case ENFILE:
            return ERROR_TOO_MANY_OPEN_FILES;
        case ENOMEM:
            return ERROR_NOT_ENOUGH_MEMORY;
        case EAGAIN:
        case EBUSY:
        case ETXTBSY:
            return ERROR_SHARING_VIOLATION;
        case EEXIST:
            return ERROR_FILE_EXISTS;
        case ENOTEMPTY:
            return ERROR_DIR_NOT_EMPTY;
        case ENOSPC:
        case EDQUOT:
        case EFBIG:  // the volume can't hold files of this size
            return ERROR_DISK_FULL;
        case ENAMETOOLONG:
        case EILSEQ:
            return ERROR_INVALID_NAME;
        case EINVAL:
            return ERROR_INVALID_PARAMETER;
        case EXDEV:
            return ERROR_NOT_SAME_DEVICE;
        case EIO:
            return ERROR_IO_DEVICE;
        case EOPNOTSUPP:
            return ERROR_INVALID_FUNCTION;
        default:
            return ERROR_ACCESS_DENIED;
    }
}

BOOL Fail(DWORD error) {
    SetLastError(error);
    return FALSE;
}

BOOL FailFromErrno(int error) { return Fail(ErrorFromErrno(error)); }

bool IsPresentNativePath(std::string_view text) {
    return text.starts_with('/') && access(std::string(text).c_str(), F_OK) == 0;
}

const std::string& ProgramPath() {
    static const std::string path = std::filesystem::read_symlink("/proc/self/exe").string();
    return path;
}

std::string PathBesideProgram(std::string_view name) {
    return ProgramPath().substr(0, ProgramPath().rfind('/') + 1).append(name);
}

DWORD HandOutText(std::string_view text, LPSTR out, DWORD size) {
    if (text.size() >= size) return static_cast<DWORD>(text.size() + 1);
    std::memcpy(out, text.data(), text.size());
    out[text.size()] = '\0';
    return static_cast<DWORD>(text.size());
}
