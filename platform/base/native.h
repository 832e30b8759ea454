#pragma once

#include <cerrno>
#include <string>
#include <string_view>
#include <utility>

#include "platform/base/types.h"

// Internal to the layer: between the system's calls and the platform's answers.

/// A file descriptor that closes itself.
class Descriptor {
public:
    explicit Descriptor(int value = -1) : value_(value) {}
    Descriptor(Descriptor&& other) noexcept : value_(std::exchange(other.value_, -1)) {}
    Descriptor& operator=(Descriptor&& other) noexcept {
        std::swap(value_, other.value_);
        return *this;
    }
    ~Descriptor();
    int Get() const { return value_; }
    explicit operator bool() const { return value_ >= 0; }

private:
    int value_;
};

// Whole transfers, whatever interrupts them. A read is short only at the end; -1 with errno set on failure.
std::int64_t ReadWhole(int descriptor, void* buffer, std::size_t bytes);
bool WriteWhole(int descriptor, const void* buffer, std::size_t bytes);
/// Brings a file to its disk. False, with errno set, when that couldn't take all that was written through this
/// descriptor: some network disks tell nobody else, and others not before the file is closed.
bool FlushWhole(int descriptor);

/// The platform's error for a value of errno.
DWORD ErrorFromErrno(int error);

// For `return Fail(...)`: the last error is set, the answer is FALSE.
BOOL Fail(DWORD error);
BOOL FailFromErrno(int error = errno);

/// An absolute native path at which something lies, as desktops and shells hand them over.
bool IsPresentNativePath(std::string_view text);
/// Addresses have numbers such as "%20" for many letters.
std::string WithoutEscapes(std::string_view address);
const std::string& ProgramPath();  ///< native, of this process's program
/// Where a file of this name would lie in the program's folder. Native.
std::string PathBesideProgram(std::string_view name);
/// From now on ConfigFolder() is a copy among the temporary files. False where there can be none, or it is one already.
bool LeaveConfigFolder();

/// How calls with a buffer hand out a text: its length, or, when it doesn't fit, the room that it needs.
DWORD HandOutText(std::string_view text, LPSTR out, DWORD size);
