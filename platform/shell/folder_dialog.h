#pragma once

#include <string>

#include "platform/window/dialog.h"

// Choosing an existing folder.

struct FolderRequest {
    HWND owner = nullptr;
    std::string title;                     ///< what the folder is for; stands over the folders
    std::string start;                     ///< shown first; else the current folder
    std::string root;                      ///< what lies outside of it isn't offered; empty: everything
    std::size_t room = std::string::npos;  ///< a path of that length or more is refused
    /// Tells the user that a path is no folder. The dialog stays open.
    void (*refuse)(HWND dialog, LPCSTR path) = nullptr;
};

/// The folder, without a backslash at its end unless it is a root. Empty when the user has cancelled.
std::string ChooseFolder(const FolderRequest& request);
