#pragma once

#include <functional>
#include <optional>

#include "platform/base/types.h"

// Disks of a network and programs of the desktop may take minutes to answer, or never do so. The main thread has them
// asked on threads of their own, which hold up neither its windows nor, for long, the program's end.

/// What the work uses has to be its own. The thread's handle lasts until the next call.
HANDLE StartSlowWork(std::function<void()> work);

constexpr DWORD LongestDiskAnswer = 10'000;  ///< of a disk that may have to be woken

/// Empty when the disk hasn't answered after so many milliseconds.
std::optional<bool> AskSlowDisk(DWORD longest, std::function<bool()> question);

/// Still, after so many milliseconds.
bool IsSlowWorkRunning(DWORD longest = 0);
