#pragma once

#include <string>

enum class DiskKind { Removable, Network, Memory, Disc };
/// Of a disk that the user has plugged in or mounted.
DiskKind KindOfDisk(const std::string& path);
