#pragma once

#include <memory>
#include <string>

#include "platform/window/menu.h"

// The frame's keys: each command's own, and those that the user has given it.

struct DestroyAccelerators {
    void operator()(HACCEL table) const { DestroyAcceleratorTable(table); }
};
using UniqueAccelerators = std::unique_ptr<AcceleratorHandle, DestroyAccelerators>;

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
