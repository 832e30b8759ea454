#pragma once

#include <string>
#include <vector>

#include "platform/base/types.h"

// The scripts that were used last, at the end of the File menu.

constexpr std::size_t MOST_RECENTSCRIPTS = 10;

struct RecentScripts {
    std::vector<std::string> paths;
    std::vector<std::string> known;  ///< those that the store held when it was read or written last
};

void ScriptMru_Load(RecentScripts& list);
/// The window may have come to another screen.
void ScriptMru_OnMenuOpens(const RecentScripts& list);
void ScriptMru_Save(RecentScripts& list);
/// What can't be opened any more leaves the list.
HRESULT ScriptMru_OpenItem(RecentScripts& list, std::size_t index);
HRESULT ScriptMru_Remove(RecentScripts& list, const std::string& path);
/// At the top, unless it is there already.
void ScriptMru_Add(RecentScripts& list, const std::string& path);
std::string ScriptMru_FormatItem(std::size_t number, const std::string& path);
