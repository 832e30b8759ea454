#pragma once

#include "app/preferences.h"
#include "platform/window/window.h"

// The preferences on pages. Users have one page of them; who opens the sheet with Shift held sees all.

/// Until the user is done. FALSE when another dialog of that kind is open.
BOOL Prefs_ShowDialog(HWND owner, Preferences* live);
/// Takes over what was edited, and does what the changes ask for. A language that can't be had is put back in both.
void Prefs_Apply(Preferences* working, Preferences* live);
bool Locale_HasJapanese();
