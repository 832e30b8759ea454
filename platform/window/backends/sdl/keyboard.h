#pragma once

#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "platform/window/backend.h"
#include "platform/window/backends/sdl/input_method.h"
#include "platform/window/backends/sdl/x11.h"

// Internal to the SDL backend.

struct SDL_KeyboardEvent;
union _XEvent;

/// Keys, and what they type. SDL goes by the layout that was chosen when its window got the keyboard, and by modifiers
/// as they are when it reads an event; the X server knows both as they were. Its events come before what SDL makes of
/// them.
class SdlKeyboard {
public:
    explicit SdlKeyboard(std::unique_ptr<InputMethod> inputMethod) : inputMethod_(std::move(inputMethod)) {}

    void Note(const _XEvent& event, std::vector<DesktopEvent>& events);
    void TakeKey(const SDL_KeyboardEvent& event, std::vector<DesktopEvent>& events);
    void TakeText(const char* text, std::vector<DesktopEvent>& events);
    /// What an input method has made into text.
    void AddTexts(std::vector<DesktopEvent>& events);

    static bool IsDownNow(x11::Display* display, int key);

    void SetTextPlace(const RECT& caret);  ///< in the window with the keyboard, in pixels
    void EndComposing();

private:
    bool IsForInputMethod(const _XEvent& event, std::vector<DesktopEvent>& events);
    void TellInputMethod(const _XEvent& event, std::vector<DesktopEvent>& events);
    void FollowModifiers(unsigned now, bool isPress, std::vector<DesktopEvent>& events);

    std::unique_ptr<InputMethod> inputMethod_;
    RECT textPlace_{};
    bool isKeyTaken_ = false;           ///< the one whose events come next, by the input method
    std::optional<char> serverLetter_;  ///< of the key event that comes next
    bool isAltGraph_ = true;            ///< the right Alt key chooses characters
    unsigned toldModifiers_ = 0;        ///< as the X server counts them
    bool hadKeyboardTaken_ = false;     ///< since the last key was pressed, as Alt+Tab does
};
