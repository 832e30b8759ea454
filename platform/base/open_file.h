#pragma once

#include <sys/file.h>
#include <sys/stat.h>

#include <atomic>
#include <optional>
#include <string>

#include "platform/base/file.h"
#include "platform/base/handle.h"
#include "platform/base/native.h"

// Internal to the layer: what stands behind file handles and paths.

struct OpenFile : KernelObject {
    explicit OpenFile(Descriptor opened) : descriptor(std::move(opened)) {}
    /// Closing alone would leave the lock to a program that is being started: until it runs, it holds our files, too.
    ~OpenFile() override { flock(descriptor.Get(), LOCK_UN); }

    Descriptor descriptor;
    /// A write time that was set stays, however much is written through the same handle afterwards.
    std::atomic<ULONGLONG> writeTime = 0;
};

struct FileFacts {
    DWORD attributes = 0;
    ULONGLONG size = 0;
    FILETIME creation{}, access{}, write{};
    FileIdentity identity;
};

/// Of what the path leads to; of the link itself when it leads nowhere. Nothing, with errno set, on failure.
std::optional<FileFacts> GetFileFacts(const std::string& native);

/// The error for a path at which nothing was found: the file is missing, or already its folder.
DWORD MissingFileError(const std::string& native);
/// FALSE, with the last error of the failed call on this path.
BOOL FailForPath(const std::string& native, int error = errno);
/// Why the file at a path can't be deleted or replaced; 0 when it can, or isn't there.
DWORD WhyItCantGo(const std::string& native);
/// A new version of a file is open to the same people.
void TakeAccess(const Descriptor& fresh, const struct stat& old);
/// Puts a file in the place of another. A disk that loses power has one of them whole.
bool RenameOver(const std::string& from, const std::string& to);
