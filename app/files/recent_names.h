#pragma once

#include <string>
#include <vector>

#include "platform/base/types.h"

// Lists of recently used names in the settings, the latest first.

constexpr char RECENT_FOLDERS[] = "MRU Folders";

/// FALSE when the settings can't be opened.
extern "C" BOOL QvAddMRUNames(LPCSTR list, LPCSTR name);
std::vector<std::string> RecentNames_Get(LPCSTR list);
