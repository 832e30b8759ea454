#pragma once

#include "kernel/runtime/errors.h"
#include "platform/window/dialog.h"

extern "C" {
/// Tells a result code with the details that were collected on the way. A cancelled operation needs no box.
LONG QvErrorHandler_MsgBox(HWND owner, UINT style, LPCSTR operation, HRESULT hr, LPCSTR argument, BOOL warning);
}
