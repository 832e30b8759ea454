#pragma once

#include "app/shell/frame/frame.h"

// The Script pane: how films are converted. There is no OK: every change goes into the current script at once.

BOOL ScriptPane_RegisterClass(HINSTANCE instance);
BOOL ScriptPane_UnregisterClass(HINSTANCE instance);
/// Opens the pane or brings it forward, or else closes it.
HRESULT ScriptPane_Toggle(FrameState* frame, bool closes);

// Without a pane these do nothing.
void ScriptWnd_LoadFromScript();
/// Takes what is still being typed. To be called before anybody converts, saves or leaves the script. False when it
/// can't be taken, and the user knows.
bool ScriptWnd_StoreOutputSettings();
/// The pane does so itself when it ends, which it doesn't at a log-out.
void ScriptWnd_KeepFormat();
bool ScriptWnd_IsTyping();  ///< something that the script doesn't have yet
void ScriptWnd_ResetMetadataGrid();
