#pragma once

#include <optional>

#include "platform/window/backend.h"
#include "platform/window/core.h"
#include "platform/window/queue.h"

// Internal to the core: from the desktop's events to messages.

struct InputMessage {
    MSG message{};
    int hit = HTCLIENT;  ///< what a window has answered for the point
};

/// The next input message. What else the desktop has told before it is done on the way.
bool TakeInput(const MessageFilter& filter, bool remove, MSG* message);
/// Fetches what has happened on the desktop; false when nothing has.
bool TakeDesktopEvents();
/// Where the last mouse event was, for the messages that carry it along.
POINT LastPointerPlace();
/// One move for the program that has placed the pointer, whether that changed its place or not.
void AddPointerMove(POINT screen);
/// The press that is handled now comes once more, for what lies there when the mouse is no longer held.
void RepeatPress();
/// The last press has chosen an entry of a popup. A second one, of a double click, isn't meant for what lay below.
void SpendPress();
void DropInput();
/// What is no input: places, activation, closing, drops.
void FollowDesktopEvent(const DesktopEvent& event);

/// The visible, enabled window under the point, as WM_NCHITTEST tells it. HTERROR: a disabled top-level window.
struct MouseTarget {
    Window* window = nullptr;
    int hit = HTNOWHERE;
};
/// `first` is the top-level window that the desktop names, if any; those above it don't count.
MouseTarget FindMouseTarget(POINT screen, HWND first = nullptr);

std::optional<InputMessage> MouseMessageFor(const DesktopEvent& event);
/// Activation and the cursor come before the message itself. False when the press is dropped.
bool PrepareMouseMessage(const DesktopEvent& event, const InputMessage& input);
/// Where the program sees the pointer when the desktop has it at `desktop`.
POINT PointerForProgram(POINT desktop);
void NotePointerLeft();  ///< for the windows of another program
void ForgetPointer();

constexpr DWORD KeyWithAlt = 1u << 29;  ///< in the lParam of key messages
std::optional<InputMessage> KeyMessageFor(const DesktopEvent& event);
void NoteTypedText(const MSG& keyDown, const std::string& text);
/// What its key means with Alt, 0 for nothing: keyboards for other scripts don't type the mnemonics themselves.
char32_t PlainCharacterOfKey(const MSG& character);
void NoteKey(int key, bool isDown);  ///< for GetKeyState
void ForgetMenuKey();                ///< another key was pressed with it: it opens no menu
void ForgetKeys();

Window* ActiveWindow();
Window* FocusWindow();
Window* CaptureWindow();
/// Where the user goes on while the window is disabled: it may own the dialog, or be another popup of the same owner.
Window* DialogInFrontOf(const Window& topLevel);
enum class ActivationCause { Program, Click, Desktop };
void Activate(Window* topLevel, ActivationCause cause);
/// For a window that has just appeared. It may have been active before, since its program had set the focus in it.
void ActivateShown(Window& topLevel);
/// The window that was asked has let the command pass.
void AllowScreenSaver();
/// Sends WM_ACTIVATEAPP when the user has changed between programs.
void SetInFront(bool isInFront);
/// A window that hides, is disabled or ends gives up focus, activation and capture, with everything in it.
void GiveUpInput(Window& window);
/// After the last message of a window, whatever its handlers have done meanwhile.
void ForgetInputOf(const Window& window);
void ForgetCaptureOf(const Window& window);
void ForgetFocus();
