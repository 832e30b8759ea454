#pragma once

#include <string>

#include "platform/window/backends/sdl/x11.h"

// Internal to the SDL backend.

/// Texts that were copied here or elsewhere, and files as their addresses.
class SdlClipboard {
public:
    explicit SdlClipboard(x11::Display* display) : display_(display) {}
    /// What was copied here goes to the desktop's clipboard manager, which keeps it when this program has ended.
    ~SdlClipboard();
    SdlClipboard(const SdlClipboard&) = delete;
    SdlClipboard& operator=(const SdlClipboard&) = delete;

    std::string Text();
    void SetText(const std::string& text);
    /// False once another program has copied something since.
    bool IsOurs() const;

    void Note(const _XEvent& event);

private:
    x11::Display* const display_;
    x11::WindowId owner_ = 0;  ///< SDL's window, since we copied
};
