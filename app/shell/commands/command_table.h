#pragma once

#include <array>
#include <vector>

#include "app/program.h"
#include "platform/window/window.h"

// What the program can do: one row for each command. Menus, toolbars and keys ask here, and so does the frame before it
// acts.

struct Key {
    BYTE flags = 0;
    BYTE key = 0;  ///< 0 for none
    bool operator==(const Key&) const = default;
};
constexpr int KEY_SLOTS = 4;

struct CommandCall {
    FrameState* frame;
    UINT command;
    HWND control;  ///< where it comes from, if that is a control, and what that says
    UINT code;
};

struct Command {
    UINT id = 0;
    UINT last = 0;               ///< of a range that one row serves; each function is told which one is meant
    const char* name = nullptr;  ///< of those that the user can give keys
    Key standard{};
    DWORD operation = 0;                                ///< what the message about a failure says of it
    HRESULT (*run)(const CommandCall& call) = nullptr;  ///< without it the command is grey
    bool (*isPossible)(UINT command) = nullptr;         ///< always, when there is none
    bool (*isTicked)(UINT command) = nullptr;
    std::array<Key, KEY_SLOTS> keys{};  ///< as they are now
};

/// The user's keys are stored by the number of the row: new rows come behind the others.
std::vector<Command>& CommandTable();
const Command* Command_Find(UINT id);
bool Command_IsPossible(UINT id);
bool Command_IsTicked(UINT id);
