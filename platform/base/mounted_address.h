#pragma once

#include <optional>
#include <string>

/// Where the file manager has mounted "smb://nas/films", for example: a native path.
std::optional<std::string> MountedPath(const std::string& address);
