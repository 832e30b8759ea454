#pragma once

#include <string>

#include "platform/base/types.h"

// The scripts that were used last, at the end of the File menu.

constexpr std::size_t MOST_RECENTSCRIPTS = 10;

void ScriptMru_Load();
void ScriptMru_Save();
/// What can't be opened any more leaves the list.
HRESULT ScriptMru_OpenItem(std::size_t index);
HRESULT ScriptMru_Remove(const std::string& path);
/// At the top, unless it is there already.
void ScriptMru_Add(const std::string& path);
std::string ScriptMru_FormatItem(std::size_t number, const std::string& path);
