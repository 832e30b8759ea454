#pragma once

#include <memory>

#include "platform/window/window.h"

// The record that a control's window keeps in its first word, from its first message to its last. Whatever a control
// tells others may end the window before the call returns. So each message holds on to the record, and what belongs to
// the client (a source of data, a callback) is called after a notice only when IsWindow says that the window is still
// there. Of a control that can also do without a window, that form is a plain record inside of this one.

template <typename Record>
std::shared_ptr<Record> RecordOf(HWND window) {
    const auto* const kept = reinterpret_cast<std::shared_ptr<Record>*>(GetWindowLong(window, 0));
    return kept ? *kept : nullptr;
}

/// The window procedure of a class with room for one pointer. It makes a Record of the window, and sends each message
/// to its Handle. `Made` may be a kind of Record, by which the others know it.
template <typename Record, typename Made = Record>
LRESULT ControlProcedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_NCCREATE) {
        auto* const kept = new std::shared_ptr<Record>(std::make_shared<Made>(window));
        SetWindowLong(window, 0, reinterpret_cast<LONG_PTR>(kept));
    }
    const std::shared_ptr<Record> record = RecordOf<Record>(window);
    if (!record) return DefWindowProc(window, message, wParam, lParam);
    if (message == WM_NCDESTROY) delete reinterpret_cast<std::shared_ptr<Record>*>(SetWindowLong(window, 0, 0));
    return record->Handle(message, wParam, lParam);
}
