#pragma once

#include <optional>
#include <string>

/// Where the file manager has mounted "smb://nas/films", for example: a native path.
std::optional<std::string> MountedPath(const std::string& address);

/// KDE's file manager reads servers by itself, and the desktop mounts them only for programs that ask for it. It would
/// also mount what a browser's link leads to. A server that is gone holds up who asks for some seconds.
std::optional<std::string> MountedByKde(const std::string& address);
