#pragma once

#include <string>

enum class DiskKind { Removable, Network, Memory, Disc };
/// Of a disk that the user has plugged in or mounted.
DiskKind KindOfDisk(const std::string& path);

/// Its files end at 4 GB, and who writes more hears that it is full.
bool IsFatDisk(const std::string& path);
