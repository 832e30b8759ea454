#pragma once

#include <string>

#include "platform/base/types.h"

enum class DiskKind { Removable, Network, Memory, Disc };
/// Of a disk that the user has plugged in or mounted.
DiskKind KindOfDisk(const std::string& path);

/// Its files end at 4 GB, and who writes more hears that it is full.
bool IsFatDisk(const std::string& path);

/// Gives the room of a part of a file back where its disk can do that. The file keeps its size.
void FreeFilePart(HANDLE file, LONGLONG offset, LONGLONG bytes);
