#pragma once

/// Lets the desktop itself tell the user something, which it also does for programs that can't show a window.
void ShowNotification(const char* program, const char* text);
