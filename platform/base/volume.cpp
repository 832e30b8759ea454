#include <sys/statvfs.h>

#include "platform/base/file.h"
#include "platform/base/native.h"

/// Of the volume that holds the folder itself: there may be many below C:.
BOOL GetDiskFreeSpaceEx(LPCSTR path, ULONGLONG* freeForCaller, ULONGLONG* total, ULONGLONG* free) {
    struct statvfs volume;
    const std::string native = ToNativePath(path ? path : ".");
    if (native.empty()) return FALSE;
    if (statvfs(native.c_str(), &volume) != 0)
        return Fail(errno == ENOENT ? ERROR_PATH_NOT_FOUND : ErrorFromErrno(errno));
    if (freeForCaller) *freeForCaller = ULONGLONG{volume.f_bavail} * volume.f_frsize;
    if (total) *total = ULONGLONG{volume.f_blocks} * volume.f_frsize;
    if (free) *free = ULONGLONG{volume.f_bfree} * volume.f_frsize;
    return TRUE;
}
