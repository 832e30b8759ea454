#pragma once

#include "platform/controls/styles.h"
#include "platform/window/window.h"

// The class "ScrollBar" has no messages of its own: SetScrollInfo and its kin set it with SB_CTL. It sends its parent
// WM_HSCROLL or WM_VSCROLL with its window in lParam. With SBS_SIZEGRIP it is a corner that sizes the window it lies
// in.
