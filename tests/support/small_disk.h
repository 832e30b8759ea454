#pragma once

#include <sched.h>
#include <sys/mount.h>
#include <unistd.h>

#include <fstream>
#include <string>

/// Puts an empty disk in the place of a folder, for this process alone, which has no other thread yet. False where
/// programs may have no disks of their own.
inline bool MountSmallDisk(const std::string& folder, const std::string& size) {
    const uid_t user = getuid();
    const gid_t group = getgid();
    if (unshare(CLONE_NEWUSER | CLONE_NEWNS) != 0) return false;
    // Files can't be made by users that the new name space doesn't know.
    std::ofstream("/proc/self/setgroups") << "deny";
    std::ofstream("/proc/self/uid_map") << user << ' ' << user << " 1";
    std::ofstream("/proc/self/gid_map") << group << ' ' << group << " 1";
    return mount("none", folder.c_str(), "tmpfs", 0, ("size=" + size).c_str()) == 0;
}
