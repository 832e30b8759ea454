#pragma once

#include <memory>

#include "platform/window/window.h"

// Internal to the controls: the record that a control's window keeps in its first word, from its first message to its
// last. Whatever a control tells its parent may end the window before the call returns, so each message holds on to
// the record.

template <typename Record>
std::shared_ptr<Record> RecordOf(HWND window) {
    const auto* const kept = reinterpret_cast<std::shared_ptr<Record>*>(GetWindowLong(window, 0));
    return kept ? *kept : nullptr;
}

template <typename Record>
LRESULT ControlProcedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_NCCREATE) {
        auto* const kept = new std::shared_ptr<Record>(std::make_shared<Record>(window));
        SetWindowLong(window, 0, reinterpret_cast<LONG_PTR>(kept));
    }
    const std::shared_ptr<Record> record = RecordOf<Record>(window);
    if (!record) return DefWindowProc(window, message, wParam, lParam);
    if (message == WM_NCDESTROY) delete reinterpret_cast<std::shared_ptr<Record>*>(SetWindowLong(window, 0, 0));
    return record->Handle(message, wParam, lParam);
}
