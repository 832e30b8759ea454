#pragma once

#include "kernel/controls/spread/instance.h"

// Clipboard and edit commands. The data source carries them out; the grid only moves data and paints what changed.

/// WM_CUT, WM_COPY and WM_PASTE: TRUE when data moved.
BOOL OnClipboardCommand(Spread& spread, UINT command);
/// WM_CLEAR, WM_UNDO, WM_DESTROYCLIPBOARD, QVSPREAD_REDO and QVSPREAD_SELECTALL.
void OnEditingCommand(Spread& spread, UINT command);

constexpr DWORD QVSPCOMMAND_CUT = 0x01;
constexpr DWORD QVSPCOMMAND_COPY = 0x02;
constexpr DWORD QVSPCOMMAND_PASTE = 0x04;
constexpr DWORD QVSPCOMMAND_CLEAR = 0x08;
constexpr DWORD QVSPCOMMAND_UNDO = 0x10;
/// Which commands would do something now.
DWORD AvailableCommands(Spread& spread);
BOOL CanUndo(Spread& spread);
LRESULT Undo(Spread& spread);

void OnContextMenu(Spread& spread);
