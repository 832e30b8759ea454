#include "plugins/effects/effect_settings.h"

HRESULT EffectNotices::Register(HWND window, WORD id) {
    const std::lock_guard guard(lock_);
    Slot* slot = nullptr;
    for (Slot& candidate : slots_)
        if (!candidate.window) slot = &candidate;
    for (Slot& candidate : slots_)
        if (candidate.window == window) slot = &candidate;
    if (id == 0) {
        if (slot && slot->window == window) *slot = {};
        return S_OK;
    }
    if (!slot) return E_OUTOFMEMORY;
    *slot = {window, id};
    return S_OK;
}

/// Posted, so that the thread that works never waits for a window.
void EffectNotices::Post(WORD code) {
    const std::lock_guard guard(lock_);
    for (Slot& slot : slots_) {
        if (slot.window && !IsWindow(slot.window)) slot = {};
        if (slot.window) PostMessage(slot.window, WM_COMMAND, MAKEWPARAM(slot.id, code), 0);
    }
}
