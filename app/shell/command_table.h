#pragma once

#include <array>
#include <vector>

#include "app/shell/frame.h"

// What the program can do: one row for each command. Menus, toolbars and keys ask here, and so does Frame_OnCommand
// before it acts.

struct Key {
    BYTE flags = 0;
    BYTE key = 0;  ///< 0 for none
    bool operator==(const Key&) const = default;
};
constexpr int KEY_SLOTS = 4;

struct CommandCall {
    FrameState* frame;
    UINT command;
    HWND control;
    UINT code;
};

struct Command {
    UINT id = 0;
    const char* name = nullptr;  ///< of those that can have keys
    Key standard{};
    HRESULT (*run)(const CommandCall& call) = nullptr;  ///< a command without it is grey
    bool (*isPossible)() = nullptr;                     ///< always, when there is none
    bool (*isTicked)() = nullptr;
    UINT last = 0;        ///< where one row serves a range
    DWORD operation = 0;  ///< what the message box says has failed
    std::array<Key, KEY_SLOTS> keys{};
};

/// The user's keys are stored by the number of the row: new rows come behind the others.
std::vector<Command>& CommandTable();
const Command* Command_Find(UINT id);
bool Command_IsPossible(UINT id);
bool Command_IsTicked(UINT id);
