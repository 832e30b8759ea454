#pragma once

#include <vector>

#include "platform/window/window.h"

/// The classes that every module finds without registering them.
std::vector<WNDCLASS> ControlClasses();

WNDCLASS ListViewClass();
