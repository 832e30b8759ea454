#include "platform/base/volume.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/statvfs.h>
#include <sys/vfs.h>

#include "platform/base/file.h"
#include "platform/base/native.h"
#include "platform/base/open_file.h"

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

bool IsFatDisk(const std::string& path) {
    struct statfs volume;
    return statfs(ToNativePath(path).c_str(), &volume) == 0 && volume.f_type == MSDOS_SUPER_MAGIC;
}

DiskKind KindOfDisk(const std::string& path) {
    struct statfs volume;
    if (statfs(ToNativePath(path).c_str(), &volume) != 0) return DiskKind::Removable;
    switch (static_cast<std::uint32_t>(volume.f_type)) {
        case ISOFS_SUPER_MAGIC:
        case UDF_SUPER_MAGIC:
            return DiskKind::Disc;
        case TMPFS_MAGIC:
            return DiskKind::Memory;
        case NFS_SUPER_MAGIC:
        case CIFS_SUPER_MAGIC:
        case SMB2_SUPER_MAGIC:
            return DiskKind::Network;
        default:
            return DiskKind::Removable;
    }
}

void FreeFilePart(HANDLE handle, LONGLONG offset, LONGLONG bytes) {
    if (const auto file = ObjectFromHandle<OpenFile>(handle))
        fallocate(file->descriptor.Get(), FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, offset, bytes);
}
