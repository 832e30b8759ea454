#include <array>
#include <utility>

#include "platform/base/clock.h"
#include "platform/base/text.h"
#include "platform/window/input.h"

// Keys and the characters that they type.

namespace {

// Bits of a key message's lParam.
constexpr DWORD KeyIsExtended = 1u << 24;
constexpr DWORD KeyWasDown = 1u << 30;
constexpr DWORD KeyGoesUp = 1u << 31;

struct KeyState {
    bool isDown = false;
    bool isToggled = false;
};
std::array<KeyState, 256> keyStates;

/// What the key of the last key-down message typed, as the desktop's keyboard layout says.
struct TypedText {
    MSG keyDown{};
    std::string text;

    bool IsOf(const MSG& message) const {
        return message.hwnd == keyDown.hwnd && message.message == keyDown.message && message.wParam == keyDown.wParam &&
               message.lParam == keyDown.lParam && message.time == keyDown.time;
    }
};
TypedText lastTyped;

bool IsDown(int key) { return keyStates[static_cast<std::size_t>(key)].isDown; }

/// The characters of keys that type none by themselves, but mean one to edits and dialogs.
char32_t ControlCharacter(int key) {
    switch (key) {
        case VK_BACK:
            return IsDown(VK_CONTROL) ? 0x7F : VK_BACK;
        case VK_RETURN:
            return IsDown(VK_CONTROL) ? '\n' : '\r';
        case VK_TAB:
        case VK_ESCAPE:
        case VK_SPACE:
            return static_cast<char32_t>(key);
        default:
            return IsDown(VK_CONTROL) && key >= 'A' && key <= 'Z' ? static_cast<char32_t>(key - 'A' + 1) : 0;
    }
}

/// Keyboards for other scripts type their letters also with Ctrl.
bool IsShortcut(int key) { return IsDown(VK_CONTROL) && !IsDown(VK_MENU) && key >= 'A' && key <= 'Z'; }

/// For messages that the program has made itself, and for Alt with a mnemonic.
char32_t PlainCharacter(int key) {
    if (key >= 'A' && key <= 'Z') return static_cast<char32_t>(IsDown(VK_SHIFT) ? key : key - 'A' + 'a');
    if (key >= '0' && key <= '9') return static_cast<char32_t>(key);
    if (key >= VK_NUMPAD0 && key <= VK_NUMPAD9) return static_cast<char32_t>(key - VK_NUMPAD0 + '0');
    return ControlCharacter(key);
}

void PostCharacters(HWND window, UINT message, const std::string& text, LPARAM keyData) {
    for (const char* next = text.c_str(); *next;) {
        int length = 0;
        PostMessage(window, message, DecodeCharacter(next, &length), keyData);
        next += length;
    }
}

/// In all windows: the one where Alt went down may no longer be active when it comes up.
void TellLabels() {
    const auto tell = [](HWND window, LPARAM) -> BOOL {
        SendMessage(window, WM_UPDATEUISTATE, 0, 0);
        return TRUE;
    };
    EnumChildWindows(nullptr, tell, 0);
}

}  // namespace

std::optional<InputMessage> KeyMessageFor(const DesktopEvent& event) {
    Window* target = FocusWindow() ? FocusWindow() : ActiveWindow();
    if (!target || !IsUsable(*target)) return std::nullopt;
    const bool goesUp = event.kind == DesktopEvent::Kind::KeyUp;
    const bool isAlt = event.key == VK_MENU;
    const bool isWithAlt = (IsDown(VK_MENU) || (isAlt && !goesUp)) && !IsDown(VK_CONTROL);
    const bool isSystemKey = isWithAlt || event.key == VK_F10 || !FocusWindow();
    const DWORD keyData = 1 | static_cast<DWORD>(event.key & 0xFF) << 16 | (event.extendedKey ? KeyIsExtended : 0) |
                          (isWithAlt ? KeyWithAlt : 0) | (event.repeated || goesUp ? KeyWasDown : 0) |
                          (goesUp ? KeyGoesUp : 0);
    const UINT message = (isSystemKey ? WM_SYSKEYDOWN : WM_KEYDOWN) + (goesUp ? 1 : 0);
    return InputMessage{{target->handle, message, static_cast<WPARAM>(event.key), static_cast<LPARAM>(keyData),
                         GetTickCount(), LastPointerPlace()}};
}

void NoteTypedText(const MSG& keyDown, const std::string& text) { lastTyped = {keyDown, text}; }

char32_t PlainCharacterOfKey(const MSG& character) {
    return PlainCharacter(static_cast<int>(character.lParam >> 16 & 0xFF));
}

void NoteKey(int key, bool isDown) {
    KeyState& state = keyStates[static_cast<std::size_t>(key & 0xFF)];
    if (isDown && !state.isDown) state.isToggled = !state.isToggled;
    const bool wasDown = std::exchange(state.isDown, isDown);
    if (isDown && key != VK_MENU && key != VK_F10) ForgetMenuKey();
    if (key == VK_MENU && wasDown != isDown) TellLabels();
}

void ForgetKeys() {
    keyStates = {};
    lastTyped = {};
}

BOOL TranslateMessage(const MSG* message) {
    if (message->message != WM_KEYDOWN && message->message != WM_SYSKEYDOWN) return FALSE;
    const bool isSystemKey = message->message == WM_SYSKEYDOWN;
    const int key = static_cast<int>(message->wParam);
    const bool isTyped = lastTyped.IsOf(*message);
    if (isTyped && !isSystemKey && !lastTyped.text.empty() && !IsShortcut(key)) {
        PostCharacters(message->hwnd, WM_CHAR, lastTyped.text, message->lParam);
        return TRUE;
    }
    const char32_t character = isTyped && !isSystemKey ? ControlCharacter(key) : PlainCharacter(key);
    if (character) PostMessage(message->hwnd, isSystemKey ? WM_SYSCHAR : WM_CHAR, character, message->lParam);
    return TRUE;
}

SHORT GetKeyState(int key) {
    const KeyState& state = keyStates[static_cast<std::size_t>(key & 0xFF)];
    return static_cast<SHORT>((state.isDown ? 0x8000 : 0) | (state.isToggled ? 1 : 0));
}

SHORT GetAsyncKeyState(int key) {
    return OnWindowThread([&] { return static_cast<SHORT>(Backend().IsKeyDownNow(key) ? 0x8000 : 0); });
}
