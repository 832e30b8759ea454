#pragma once

#include "platform/base/types.h"

// Choosing files and folders, and what such dialogs show.

extern "C" {
/// "12.5 Megabytes", or "-- Megabytes" when nobody knows. `out` holds 64 bytes.
void QvFormatDiskFreeSpace(LPCSTR path, LPSTR out);
}
