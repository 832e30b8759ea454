#pragma once

#include <string>
#include <vector>

#include "platform/window/window.h"

// What file managers do with files, with their questions and messages. Nothing is ever replaced: where a name is taken,
// the copy gets a number. Links stay links.

/// A copy that takes longer shows how far it is, and can be cancelled. False when something was left out.
bool CopyFiles(HWND owner, const std::vector<std::string>& paths, const std::string& folder);
bool MoveFiles(HWND owner, const std::vector<std::string>& paths, const std::string& folder);
/// To the trash, after a question unless `isUnasked`. Where there is no trash the user is always asked. True when any
/// of them is gone.
bool DeleteFiles(HWND owner, const std::vector<std::string>& paths, bool isUnasked);
/// Before something is deleted that no trash keeps.
bool AskDeleteForGood(HWND owner, const std::string& name);
/// Within its folder.
bool RenameFile(HWND owner, const std::string& from, const std::string& to);
