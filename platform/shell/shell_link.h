#pragma once

#include <optional>
#include <string>

// Shortcuts: small files that name another file or folder.

inline constexpr char SHORTCUT_EXTENSION[] = ".lnk";

/// Where a shortcut leads, whether or not anything is there. None for any other file.
std::optional<std::string> ReadShellLink(const std::string& path);
/// False when the file is there already, or can't be written.
bool WriteShellLink(const std::string& path, const std::string& target);
