#pragma once

#include <vector>

#include "platform/window/window.h"

/// The selected rows of a grid, from the top, each of them once.
std::vector<DWORD> Grid_SelectedRows(HWND grid);
