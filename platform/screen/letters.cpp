#include "platform/screen/letters.h"

#include <glib.h>
#include <unicode/uchar.h>

#include <memory>

#include "platform/base/whole_characters.h"
#include "platform/base/utf8.h"

namespace {

/// The number that a text begins with, unless it is part of a word such as "1080p".
std::size_t NumberLength(std::string_view text) {
    std::size_t end = 0;
    for (std::size_t at = 0; at < text.size(); end = at) {
        const char32_t character = NextCharacter(text, at);
        if (g_unichar_isalpha(character) && !NeedsRun(character)) return 0;
        if (!g_unichar_isdigit(character)) break;
    }
    return end;
}

}  // namespace

bool NeedsRun(char32_t character) {
    switch (g_unichar_get_script(character)) {
        case G_UNICODE_SCRIPT_ARABIC:
        case G_UNICODE_SCRIPT_HEBREW:
        case G_UNICODE_SCRIPT_SYRIAC:
        case G_UNICODE_SCRIPT_THAANA:
        case G_UNICODE_SCRIPT_NKO:
        case G_UNICODE_SCRIPT_DEVANAGARI:
        case G_UNICODE_SCRIPT_BENGALI:
        case G_UNICODE_SCRIPT_GURMUKHI:
        case G_UNICODE_SCRIPT_GUJARATI:
        case G_UNICODE_SCRIPT_ORIYA:
        case G_UNICODE_SCRIPT_TAMIL:
        case G_UNICODE_SCRIPT_TELUGU:
        case G_UNICODE_SCRIPT_KANNADA:
        case G_UNICODE_SCRIPT_MALAYALAM:
        case G_UNICODE_SCRIPT_SINHALA:
        case G_UNICODE_SCRIPT_THAI:
        case G_UNICODE_SCRIPT_LAO:
        case G_UNICODE_SCRIPT_TIBETAN:
        case G_UNICODE_SCRIPT_MYANMAR:
        case G_UNICODE_SCRIPT_KHMER:
        case G_UNICODE_SCRIPT_MONGOLIAN:
            return true;
        default:
            return false;
    }
}

std::size_t RunLength(std::string_view text) {
    std::size_t end = 0;
    bool isRightToLeft = false;
    for (std::size_t at = 0; at < text.size();) {
        const std::size_t start = at;
        const char32_t character = NextCharacter(text, at);
        if (NeedsRun(character)) {
            if (const UCharDirection direction = u_charDirection(static_cast<UChar32>(character)); start == 0)
                isRightToLeft = direction == U_RIGHT_TO_LEFT || direction == U_RIGHT_TO_LEFT_ARABIC;
            end = at;
        } else if (g_unichar_isdigit(character)) {
            // A folder's name doesn't change places with the one that it is in.
            const std::size_t length = isRightToLeft && text[start - 1] != '/' ? NumberLength(text.substr(start)) : 0;
            if (length == 0) break;
            end = at = start + length;
        } else if (character == ')' && start == end && text.substr(0, start).find('(') != std::string_view::npos) {
            end = at;
        } else if (!g_unichar_isspace(character) && !g_unichar_ispunct(character) && !g_unichar_ismark(character)) {
            break;
        }
    }
    return end;
}

std::size_t LetterLength(std::string_view text) { return CharacterStops(text).After(0); }

std::string Composed(std::string_view letter) {
    const std::unique_ptr<char, void (*)(gpointer)> composed(
        g_utf8_normalize(letter.data(), static_cast<gssize>(letter.size()), G_NORMALIZE_DEFAULT_COMPOSE), g_free);
    return composed ? composed.get() : std::string(letter);
}
