#include "platform/window/backends/sdl/keyboard.h"

#include <SDL.h>
#include <X11/Xlib.h>
#include <X11/keysym.h>

#include "platform/window/backends/sdl/keys.h"

namespace {

using Kind = DesktopEvent::Kind;

/// For characters that no key of the basic ones types.
constexpr int KeyOfText = 0xE7;

/// As the X server counts it; 0 for other keys.
unsigned ModifierOf(int key) {
    switch (key) {
        case VK_SHIFT:
            return ShiftMask;
        case VK_CONTROL:
            return ControlMask;
        case VK_MENU:
            return Mod1Mask;
        default:
            return 0;
    }
}

bool IsOfKey(const XEvent& event) { return event.type == KeyPress || event.type == KeyRelease; }

/// Whether the key is AltGr, which keyboards of many languages have in place of the right Alt. None for other keys.
std::optional<bool> IsAltGraph(const XEvent& event) {
    const KeySym symbol = x11::SymbolOf(event);
    if (symbol == XK_ISO_Level3_Shift || symbol == XK_Mode_switch) return true;
    if (symbol == XK_Alt_R || symbol == XK_Meta_R) return false;
    return std::nullopt;
}

/// The small letter of a key; none for other keys and for letters outside the basic ones.
std::optional<char> LetterOf(XEvent event) {
    constexpr unsigned Layout = 3 << 13;
    event.xkey.state &= Layout;
    const KeySym symbol = x11::SymbolOf(event);
    if (symbol < XK_a || symbol > XK_z) return std::nullopt;
    return static_cast<char>('a' + (symbol - XK_a));
}

/// None for letters that were made of several keys.
std::optional<InputMethod::Key> KeyForInputMethod(const XEvent& event) {
    constexpr unsigned FirstCode = 8, KeysAndButtons = 0x1FFF;
    const XKeyEvent& key = event.xkey;
    if (key.keycode < FirstCode) return std::nullopt;
    return InputMethod::Key{x11::SymbolOf(event), key.keycode - FirstCode, key.state & KeysAndButtons,
                            key.type == KeyPress};
}

}  // namespace

void SdlKeyboard::Note(const XEvent& event, std::vector<DesktopEvent>& events) {
    if (event.type == FocusOut) hadKeyboardTaken_ = true;
    if (event.type == KeyPress) {
        hadKeyboardTaken_ = false;
        // SDL presses and releases the keys that are held when the keyboard comes and goes, without an event of the
        // server.
        isAltGraph_ = IsAltGraph(event).value_or(isAltGraph_);
    }
    if (IsOfKey(event)) {
        serverLetter_ = LetterOf(event);
        isKeyTaken_ = IsForInputMethod(event, events);
        FollowModifiers(event.xkey.state, event.type == KeyPress, events);
    }
    TellInputMethod(event, events);
    if (event.type == ButtonPress || event.type == ButtonRelease)
        FollowModifiers(event.xbutton.state, event.type == ButtonPress, events);
}

bool SdlKeyboard::IsForInputMethod(const XEvent& event, std::vector<DesktopEvent>& events) {
    const std::optional<InputMethod::Key> key = KeyForInputMethod(event);
    SDL_Window* const window = SDL_GetKeyboardFocus();
    if (!inputMethod_ || !key || !window) return false;
    int left = 0, top = 0;
    SDL_GetWindowPosition(window, &left, &top);
    RECT caret = textPlace_;
    OffsetRect(&caret, left, top);
    inputMethod_->SetPlace(caret);
    const bool isTaken = inputMethod_->Takes(*key);
    AddTexts(events);
    return isTaken;
}

/// What is being composed still goes to where it was typed when something else is clicked or gets the keyboard. SDL
/// tells of that too late.
void SdlKeyboard::TellInputMethod(const XEvent& event, std::vector<DesktopEvent>& events) {
    if (!inputMethod_) return;
    const bool isFocusChange = event.type == FocusIn || event.type == FocusOut;
    if (event.type == ButtonPress && event.xbutton.button <= Button3)
        inputMethod_->EndComposing();
    else if (isFocusChange && event.xfocus.detail != NotifyInferior && event.xfocus.detail != NotifyPointer)
        inputMethod_->SetKeyboard(event.type == FocusIn);
    else
        return;
    AddTexts(events);
}

/// With sticky keys a modifier that was let go still holds for the next key or click. A release tells what held until
/// then, and SDL may know already that it's over: it asks the server itself when a window gets the keyboard.
void SdlKeyboard::FollowModifiers(unsigned now, bool isPress, std::vector<DesktopEvent>& events) {
    for (const int key : {VK_SHIFT, VK_CONTROL, VK_MENU}) {
        const unsigned modifier = ModifierOf(key);
        const bool isHeld = (now & modifier) != 0;
        if (((toldModifiers_ ^ now) & modifier) == 0 || (isHeld && !isPress)) continue;
        toldModifiers_ ^= modifier;
        events.push_back({.kind = isHeld ? Kind::KeyDown : Kind::KeyLost, .key = key});
    }
}

void SdlKeyboard::TakeKey(const SDL_KeyboardEvent& event, std::vector<DesktopEvent>& events) {
    const bool isPress = event.type == SDL_KEYDOWN;
    if (isPress && isKeyTaken_) return;
    SDL_Keysym keysym = event.keysym;
    if (const std::optional<char> letter = std::exchange(serverLetter_, std::nullopt)) keysym.sym = *letter;
    const TranslatedKey key = TranslateKey(keysym);
    const bool isRightAlt = key.key == VK_MENU && key.isExtended;
    if (!key.key || (isRightAlt && isAltGraph_)) return;
    bool isRepeated = event.repeat != 0;
    if (const unsigned modifier = ModifierOf(key.key)) {
        // What SDL found held when a window got the keyboard may have been pressed only after the keys that still come.
        isRepeated &= (toldModifiers_ & modifier) != 0;
        toldModifiers_ = isPress ? toldModifiers_ | modifier : toldModifiers_ & ~modifier;
    }
    const Kind release = hadKeyboardTaken_ ? Kind::KeyLost : Kind::KeyUp;
    events.push_back({.kind = isPress ? Kind::KeyDown : release,
                      .key = key.key,
                      .extendedKey = key.isExtended,
                      .repeated = isRepeated});
}

void SdlKeyboard::TakeText(const char* text, std::vector<DesktopEvent>& events) {
    if (isKeyTaken_) return;
    // The keyboard's layout tells right after the key what it types. Input methods, and letters outside the basic ones,
    // have no key of their own.
    if (events.empty() || events.back().kind != Kind::KeyDown || !events.back().text.empty())
        events.push_back({.kind = Kind::KeyDown, .key = KeyOfText});
    events.back().text = text;
}

void SdlKeyboard::AddTexts(std::vector<DesktopEvent>& events) {
    if (!inputMethod_) return;
    for (const std::string& text : inputMethod_->TakeTexts())
        events.push_back({.kind = Kind::KeyDown, .key = KeyOfText, .text = text});
}

bool SdlKeyboard::IsDownNow(x11::Display* display, int key) {
    if (const unsigned modifier = ModifierOf(key)) return (x11::QueryPointer(display).mask & modifier) != 0;
    SDL_PumpEvents();
    int count = 0;
    const Uint8* states = SDL_GetKeyboardState(&count);
    for (int code = 0; code < count; ++code) {
        if (!states[code]) continue;
        const auto scancode = static_cast<SDL_Scancode>(code);
        const SDL_Keysym keysym{scancode, SDL_GetKeyFromScancode(scancode), static_cast<Uint16>(SDL_GetModState()), 0};
        if (TranslateKey(keysym).key == key) return true;
    }
    return false;
}

void SdlKeyboard::SetTextPlace(const RECT& caret) {
    const SDL_Rect place{caret.left, caret.top, caret.right - caret.left, caret.bottom - caret.top};
    SDL_SetTextInputRect(&place);
    textPlace_ = caret;
}

void SdlKeyboard::EndComposing() {
    if (inputMethod_) return;                 // a click or a key has ended it already
    if (SDL_HasEvent(SDL_TEXTINPUT)) return;  // stopping would lose what was typed ahead
    SDL_StopTextInput();
    SDL_StartTextInput();
}
