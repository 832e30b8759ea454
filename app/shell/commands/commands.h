#pragma once

#include "app/preferences.h"
#include "app/shell/commands/command_table.h"
#include "app/shell/panes/pane.h"

// What the rows of the table do, and when they can.

HRESULT Cmd_AddMedia(const CommandCall& call);
HRESULT Cmd_Exit(const CommandCall& call);
HRESULT Cmd_Convert(const CommandCall& call);
HRESULT Cmd_StopAfterFile(const CommandCall& call);
HRESULT Cmd_Stop(const CommandCall& call);
HRESULT Cmd_ResetAll(const CommandCall& call);
HRESULT Cmd_CancelBackgroundWork(const CommandCall& call);
HRESULT Cmd_ToggleStatusBar(const CommandCall& call);
HRESULT Cmd_ToggleToolbarText(const CommandCall& call);
HRESULT Cmd_ToggleMainToolbar(const CommandCall& call);
HRESULT Cmd_ToggleSecondToolbar(const CommandCall& call);
HRESULT Cmd_ShowPreferences(const CommandCall& call);
HRESULT Cmd_ShowScript(const CommandCall& call);
HRESULT Cmd_ShowFiles(const CommandCall& call);
/// The active pane does it, as if it came from the menu of its window.
HRESULT Cmd_SendToPane(const CommandCall& call);
/// The pane "Files to Convert" does it.
HRESULT Cmd_SendToFiles(const CommandCall& call);

template <BOOL Preferences::*Member>
HRESULT Cmd_TogglePreference(const CommandCall&) {
    preferences.*Member = !(preferences.*Member);
    return S_FALSE;
}

/// The active pane does what it understands by the message, if anything.
template <UINT Message>
HRESULT Cmd_TellPane(const CommandCall& call) {
    Frame_SendToFocusedPane(call.frame, Message);
    return S_FALSE;
}

bool HasPane(UINT command);  ///< an active one
bool IsConverting(UINT command);
bool IsEditing(UINT command);  ///< nothing is being converted
bool HasFiles(UINT command);
bool CanConvert(UINT command);

template <BOOL Preferences::*Member>
bool IsPreferred(UINT) {
    return preferences.*Member != FALSE;
}

/// The pane that has the focus answers the question.
template <UINT Question>
bool IsAllowedByPane(UINT) {
    return Frame_SendToFocusedPane(program.frameState, Question) != 0;
}
