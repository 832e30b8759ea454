#include "platform/window/backends/sdl/keys.h"

#include <SDL.h>

#include "platform/window/messages.h"

namespace {

/// On keyboards for other scripts the letters are told by their place. Some of these keys type signs there.
bool IsLetterByPlace(const SDL_Keysym& keysym) {
    if (keysym.scancode < SDL_SCANCODE_A || keysym.scancode > SDL_SCANCODE_Z) return false;
    if (keysym.sym > 0x7F) return keysym.sym < SDLK_SCANCODE_MASK;
    return SDL_GetScancodeFromKey('a' + (keysym.scancode - SDL_SCANCODE_A)) == SDL_SCANCODE_UNKNOWN;
}

int LetterOrDigit(const SDL_Keysym& keysym) {
    const SDL_Keycode code = keysym.sym;
    if (code >= 'a' && code <= 'z') return code - 'a' + 'A';
    if (code >= '0' && code <= '9') return code;
    if (keysym.scancode >= SDL_SCANCODE_1 && keysym.scancode <= SDL_SCANCODE_9)
        return '1' + (keysym.scancode - SDL_SCANCODE_1);
    if (keysym.scancode == SDL_SCANCODE_0) return '0';
    return 0;
}

int Punctuation(SDL_Keycode code) {
    switch (code) {
        case SDLK_SEMICOLON:
            return VK_OEM_1;
        case SDLK_PLUS:
        case SDLK_EQUALS:
            return VK_OEM_PLUS;
        case SDLK_COMMA:
            return VK_OEM_COMMA;
        case SDLK_MINUS:
            return VK_OEM_MINUS;
        case SDLK_PERIOD:
            return VK_OEM_PERIOD;
        case SDLK_SLASH:
            return VK_OEM_2;
        case SDLK_BACKQUOTE:
            return VK_OEM_3;
        case SDLK_LEFTBRACKET:
            return VK_OEM_4;
        case SDLK_BACKSLASH:
            return VK_OEM_5;
        case SDLK_RIGHTBRACKET:
            return VK_OEM_6;
        case SDLK_QUOTE:
            return VK_OEM_7;
        default:
            return 0;
    }
}

/// The keypad moves the cursor while Num Lock is off.
TranslatedKey KeypadKey(const SDL_Keysym& keysym) {
    const bool isNumber = (keysym.mod & KMOD_NUM) != 0;
    switch (keysym.sym) {
        case SDLK_KP_0:
            return {isNumber ? VK_NUMPAD0 : VK_INSERT};
        case SDLK_KP_1:
            return {isNumber ? VK_NUMPAD0 + 1 : VK_END};
        case SDLK_KP_2:
            return {isNumber ? VK_NUMPAD0 + 2 : VK_DOWN};
        case SDLK_KP_3:
            return {isNumber ? VK_NUMPAD0 + 3 : VK_NEXT};
        case SDLK_KP_4:
            return {isNumber ? VK_NUMPAD0 + 4 : VK_LEFT};
        case SDLK_KP_5:
            return {isNumber ? VK_NUMPAD0 + 5 : VK_CLEAR};
        case SDLK_KP_6:
            return {isNumber ? VK_NUMPAD0 + 6 : VK_RIGHT};
        case SDLK_KP_7:
            return {isNumber ? VK_NUMPAD0 + 7 : VK_HOME};
        case SDLK_KP_8:
            return {isNumber ? VK_NUMPAD0 + 8 : VK_UP};
        case SDLK_KP_9:
            return {isNumber ? VK_NUMPAD0 + 9 : VK_PRIOR};
        case SDLK_KP_PERIOD:
            return {isNumber ? VK_DECIMAL : VK_DELETE};
        case SDLK_KP_PLUS:
            return {VK_ADD};
        case SDLK_KP_MINUS:
            return {VK_SUBTRACT};
        case SDLK_KP_MULTIPLY:
            return {VK_MULTIPLY};
        case SDLK_KP_DIVIDE:
            return {VK_DIVIDE, true};
        case SDLK_KP_ENTER:
            return {VK_RETURN, true};
        default:
            return {};
    }
}

TranslatedKey NamedKey(SDL_Keycode code) {
    switch (code) {
        case SDLK_BACKSPACE:
            return {VK_BACK};
        case SDLK_TAB:
            return {VK_TAB};
        case SDLK_RETURN:
            return {VK_RETURN};
        case SDLK_ESCAPE:
            return {VK_ESCAPE};
        case SDLK_SPACE:
            return {VK_SPACE};
        case SDLK_LSHIFT:
        case SDLK_RSHIFT:
            return {VK_SHIFT};
        case SDLK_LCTRL:
            return {VK_CONTROL};
        case SDLK_RCTRL:
            return {VK_CONTROL, true};
        case SDLK_LALT:
            return {VK_MENU};
        case SDLK_RALT:
            return {VK_MENU, true};
        case SDLK_CAPSLOCK:
            return {VK_CAPITAL};
        case SDLK_NUMLOCKCLEAR:
            return {VK_NUMLOCK, true};
        case SDLK_SCROLLLOCK:
            return {VK_SCROLL};
        case SDLK_PAUSE:
            return {VK_PAUSE};
        case SDLK_PRINTSCREEN:
            return {VK_SNAPSHOT, true};
        case SDLK_APPLICATION:
        case SDLK_MENU:
            return {VK_APPS, true};
        case SDLK_PAGEUP:
            return {VK_PRIOR, true};
        case SDLK_PAGEDOWN:
            return {VK_NEXT, true};
        case SDLK_END:
            return {VK_END, true};
        case SDLK_HOME:
            return {VK_HOME, true};
        case SDLK_LEFT:
            return {VK_LEFT, true};
        case SDLK_UP:
            return {VK_UP, true};
        case SDLK_RIGHT:
            return {VK_RIGHT, true};
        case SDLK_DOWN:
            return {VK_DOWN, true};
        case SDLK_INSERT:
            return {VK_INSERT, true};
        case SDLK_DELETE:
            return {VK_DELETE, true};
        default:
            break;
    }
    if (code >= SDLK_F1 && code <= SDLK_F12) return {VK_F1 + static_cast<int>(code - SDLK_F1)};
    if (code >= SDLK_F13 && code <= SDLK_F24) return {VK_F1 + 12 + static_cast<int>(code - SDLK_F13)};
    return {};
}

}  // namespace

TranslatedKey TranslateKey(const SDL_Keysym& keysym) {
    if (const TranslatedKey named = NamedKey(keysym.sym); named.key) return named;
    if (const TranslatedKey keypad = KeypadKey(keysym); keypad.key) return keypad;
    if (IsLetterByPlace(keysym)) return {'A' + (keysym.scancode - SDL_SCANCODE_A)};
    if (const int punctuation = Punctuation(keysym.sym)) return {punctuation};
    return {LetterOrDigit(keysym)};
}
