#pragma once

#include <functional>
#include <string>

#include "platform/window/window.h"

/// The edit that lies over the name of an item while the user changes it. Return and turning to something else take
/// the text, Esc doesn't.
class LabelEdit {
public:
    /// Called once, with the edit gone. Null when the user has changed their mind.
    using Done = std::function<void(const char* text)>;

    /// Hidden at first, so that the program can set it up. False when there is no such edit.
    bool Open(HWND owner, const RECT& label, HFONT font, const std::string& text, Done done);
    void Show();
    void Place(const RECT& label);
    void FitToText();
    void Close(bool takeText);
    HWND Window() const { return edit_; }

private:
    static LRESULT Procedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam);
    LRESULT Handle(HWND window, UINT message, WPARAM wParam, LPARAM lParam);

    HWND edit_ = nullptr;
    HWND owner_ = nullptr;
    RECT label_{};
    WNDPROC editProcedure_ = nullptr;
    Done done_;
};
