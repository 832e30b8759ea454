#pragma once

#include "platform/controls/control_record.h"

/// A class whose windows each keep a Record. Every module of the process finds it by its name. `background` is a system
/// colour.
template <typename Record>
BOOL RegisterControl(HINSTANCE module, LPCSTR className, UINT style, int background) {
    const WNDCLASS description{.style = CS_GLOBALCLASS | style,
                               .lpfnWndProc = ControlProcedure<Record>,
                               .cbWndExtra = sizeof(void*),
                               .hInstance = module,
                               .hCursor = LoadCursor(nullptr, MAKEINTRESOURCE(IDC_ARROW)),
                               .hbrBackground = reinterpret_cast<HBRUSH>(INT_PTR{background} + 1),
                               .lpszClassName = className};
    return RegisterClass(&description) != 0;
}
