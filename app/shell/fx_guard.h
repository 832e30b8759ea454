#pragma once

#include "kernel/ui/error_box.h"
#include "platform/base/fault.h"

/// Calls an effect or one of its pages. When that fails hard the user is told, and the program goes on.
template <typename Call>
HRESULT AskEffect(Call call) {
    const HRESULT hr = guarded("FxView", call);
    if (hr == GuardedFault) QvErrorHandler_MsgBox(nullptr, MB_ICONEXCLAMATION, nullptr, hr, nullptr, FALSE);
    return hr;
}
