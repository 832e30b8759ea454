#pragma once

#include <string_view>

#include "platform/base/types.h"

// The clipboard. Texts are shared with the desktop; other formats stay within the program.

constexpr UINT CF_TEXT = 1;

/// Fails while another window has it open.
BOOL OpenClipboard(HWND window);
BOOL CloseClipboard();
/// Makes the window that has opened it its owner, and tells the last one with WM_DESTROYCLIPBOARD.
BOOL EmptyClipboard();
/// Takes over a block of GlobalAlloc; NULL when it refuses. A text ends with a NUL, its lines with CR LF.
HANDLE SetClipboardData(UINT format, HANDLE block);
/// The block stays the clipboard's.
HANDLE GetClipboardData(UINT format);
BOOL IsClipboardFormatAvailable(UINT format);

/// Puts a text in place of what is there. Lines may end with LF alone.
BOOL CopyTextToClipboard(HWND window, std::string_view text);
