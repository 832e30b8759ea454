#pragma once

#include "installer/tarvexmsi/actions.h"

// Which plug-ins are installed for several products, and which of them use each file.

inline constexpr char PlugInsKey[] = "Software\\Quorvane\\Shared Information\\Plug-Ins";

// A file's word: 26 bits for the products that use it, and what is known of the file.
constexpr DWORD PlugInUsers = 0x3FFFFFF;
constexpr DWORD PlugInWasThere = 0x4000000;  ///< before anybody counted: it is never deleted
constexpr DWORD PlugInRegistersItself = 0x10000000;

/// The word that is to be stored: without the bit, or unchanged when the file had to go and is still there.
DWORD UninstallRefcountedPlugInFile(const std::string& path, DWORD bit, DWORD word);
bool IsSamePath(const std::string& a, const std::string& b);
