#pragma once

#include "platform/window/window.h"

// Each control describes its class here; control_classes.cpp lists them for the window side.

WNDCLASS ListViewClass();
WNDCLASS TooltipClass();
