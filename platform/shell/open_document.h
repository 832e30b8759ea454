#pragma once

#include <string>

#include "platform/window/window.h"

/// Hands a file, a folder or a web or mail address to the desktop's program for it. The verb is NULL, "open" or
/// "explore"; only our own program takes parameters. Results up to 32 are errors.
HINSTANCE ShellExecute(HWND owner, LPCSTR verb, LPCSTR document, LPCSTR parameters, LPCSTR folder, int show);

/// Opens a mail in the user's mail program, who completes and sends it. What is empty is left out. False without such a
/// program.
bool ComposeMail(const std::string& recipient, const std::string& subject, const std::string& attachment);

constexpr INT_PTR SE_ERR_FNF = 2;
constexpr INT_PTR SE_ERR_ACCESSDENIED = 5;
constexpr INT_PTR SE_ERR_NOASSOC = 31;

inline bool ShellSucceeded(HINSTANCE result) { return reinterpret_cast<INT_PTR>(result) > 32; }
