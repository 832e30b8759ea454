#pragma once

#include "platform/window/window.h"

// The header over the columns of a list view, which makes it and answers for it.

constexpr char WC_HEADER[] = "SysHeader32";

constexpr UINT HDM_GETITEMCOUNT = 0x1200;
inline int Header_GetItemCount(HWND header) { return static_cast<int>(SendMessage(header, HDM_GETITEMCOUNT, 0, 0)); }
