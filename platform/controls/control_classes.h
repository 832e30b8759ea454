#pragma once

#include "platform/window/window.h"

// Each control describes its class here; control_classes.cpp lists them for the window side.

WNDCLASS ButtonClass();
WNDCLASS ComboBoxClass();
WNDCLASS ComboBoxExClass();
WNDCLASS DropListClass();
WNDCLASS EditClass();
WNDCLASS HeaderClass();
WNDCLASS ListBoxClass();
WNDCLASS ListViewClass();
WNDCLASS RebarClass();
WNDCLASS ScrollBarClass();
WNDCLASS StaticClass();
WNDCLASS TabControlClass();
WNDCLASS ToolbarClass();
WNDCLASS TooltipClass();
WNDCLASS TreeViewClass();
