#pragma once

#include "kernel/ui/error_box.h"
#include "platform/base/fault.h"

inline constexpr char FxGuard[] = "FxView";

inline void TellOfFault() { QvErrorHandler_MsgBox(nullptr, MB_ICONEXCLAMATION, nullptr, GuardedFault, nullptr, FALSE); }

/// Calls an effect or one of its pages. When that fails hard the user is told, and the program goes on.
template <typename Call>
HRESULT AskEffect(Call call) {
    const HRESULT hr = guarded(FxGuard, call);
    if (hr == GuardedFault) TellOfFault();
    return hr;
}
