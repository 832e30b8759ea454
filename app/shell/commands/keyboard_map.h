#pragma once

#include <string>

#include "platform/window/menu.h"

// The frame's keys: each command's own, and those that the user has given it.

constexpr DWORD KEYS_DEFAULTS = 1;
constexpr DWORD KEYS_STORED = 2;
constexpr DWORD KEYS_BUILD = 4;
/// Puts back the defaults, reads what is stored, and builds the table with the menu's texts. FALSE without a menu.
BOOL Keys_BuildAccelerators(DWORD steps);
/// Stores what differs from the defaults.
void Keys_Save();
void Keys_UpdateMenuTexts(HMENU menu);
std::string Keys_FormatKeyName(BYTE flags, BYTE key);
/// TRUE when the message was the key of a command. Nothing happens under the busy overlay.
BOOL Keys_TranslateAccelerator(MSG* message);
