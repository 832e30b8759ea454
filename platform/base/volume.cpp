#include <sys/statvfs.h>

#include "platform/base/file.h"
#include "platform/base/native.h"

// C: is the root of the file system and the only drive.

namespace {

bool IsDriveC(LPCSTR root) {
    if (!root) return true;
    const std::string_view text = root;
    return text.size() <= 3 && (text.starts_with("C:") || text.starts_with("c:")) &&
           (text.size() < 3 || text[2] == '\\');
}

/// The volume that holds the folder itself: there may be many below C:.
bool GetVolume(LPCSTR path, struct statvfs* volume) {
    const std::string native = ToNativePath(path ? path : ".");
    if (native.empty()) return false;
    if (statvfs(native.c_str(), volume) == 0) return true;
    return Fail(errno == ENOENT ? ERROR_PATH_NOT_FOUND : ErrorFromErrno(errno));
}

}  // namespace

UINT GetDriveType(LPCSTR root) { return IsDriveC(root) ? DRIVE_FIXED : DRIVE_NO_ROOT_DIR; }

DWORD GetLogicalDrives() { return 1u << ('C' - 'A'); }

BOOL GetVolumeInformation(LPCSTR root, LPSTR name, DWORD nameSize, DWORD* serial, DWORD* longestComponent, DWORD* flags,
                          LPSTR fileSystem, DWORD fileSystemSize) {
    struct statvfs volume;
    if (!IsDriveC(root)) return Fail(ERROR_PATH_NOT_FOUND);
    if (!GetVolume("C:\\", &volume)) return FALSE;
    constexpr std::string_view Label = "Linux";
    if ((name && HandOutText(Label, name, nameSize) > Label.size()) ||
        (fileSystem && HandOutText(Label, fileSystem, fileSystemSize) > Label.size())) {
        return Fail(ERROR_MORE_DATA);
    }
    if (serial) *serial = static_cast<DWORD>(volume.f_fsid);
    if (longestComponent) *longestComponent = static_cast<DWORD>(volume.f_namemax);
    if (flags) *flags = 0;
    return TRUE;
}

BOOL GetDiskFreeSpaceEx(LPCSTR path, ULONGLONG* freeForCaller, ULONGLONG* total, ULONGLONG* free) {
    struct statvfs volume;
    if (!GetVolume(path, &volume)) return FALSE;
    if (freeForCaller) *freeForCaller = ULONGLONG{volume.f_bavail} * volume.f_frsize;
    if (total) *total = ULONGLONG{volume.f_blocks} * volume.f_frsize;
    if (free) *free = ULONGLONG{volume.f_bfree} * volume.f_frsize;
    return TRUE;
}
