#pragma once

#include "platform/controls/styles.h"
#include "platform/window/window.h"

// Messages of the class "Edit". Positions and lengths count bytes and fall between characters.

constexpr UINT EM_GETSEL = 0x00B0;  ///< two DWORD* may take them whole
constexpr UINT EM_SETSEL = 0x00B1;  ///< (0, great) selects all, (-1, -1) puts the caret at the end
constexpr UINT EM_REPLACESEL = 0x00C2;
constexpr UINT EM_LIMITTEXT = 0x00C5;
constexpr UINT EM_CANUNDO = 0x00C6;
constexpr UINT EM_UNDO = 0x00C7;

constexpr UINT EN_SETFOCUS = 0x0100;
constexpr UINT EN_KILLFOCUS = 0x0200;
constexpr UINT EN_CHANGE = 0x0300;

/// Until a dialog over the window of a control is answered. Whoever was typing there goes on behind it.
bool IsHeldUp(HWND control);
