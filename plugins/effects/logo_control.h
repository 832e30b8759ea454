#pragma once

#include "platform/window/window.h"

// The strip above every page: the pack's picture, the effect's name and a few buttons. Without a text there is only the
// picture.

inline constexpr char QVLOGO_CLASS[] = "TarvexfxBld214_Logo_Class";

constexpr UINT QVLOGOM_CLEARBUTTONS = 1536;
/// wParam: the command, and in the high word whether to paint at once. lParam: the text.
constexpr UINT QVLOGOM_ADDBUTTON = 1537;
constexpr UINT QVLOGOM_SETCOMMAND = 1538;  ///< wParam: the picture is a command, too, and no link to our web site

constexpr UINT QVLOGON_CLICK = 1556;  ///< a message to the parent: the picture was clicked, and there is no text

BOOL LogoInitialize(HINSTANCE module);
BOOL LogoTerminate(HINSTANCE module);
