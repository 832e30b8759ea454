#include "platform/screen/letters.h"

#include <glib.h>
#include <unicode/ubidi.h>
#include <unicode/uchar.h>

#include <memory>

#include "platform/base/utf8.h"
#include "platform/base/whole_characters.h"

namespace {

/// Every letter that is written from right to left begins with this byte or a higher one.
constexpr BYTE FirstReversedByte = 0xD6;
/// Stands for what goes from left to right, whatever is beside it.
constexpr char16_t Forward = u'A';

bool HoldsReversedLetters(std::string_view text) {
    for (std::size_t at = 0; at < text.size();) {
        if (static_cast<BYTE>(text[at]) < FirstReversedByte) {
            ++at;
            continue;
        }
        const UCharDirection direction = u_charDirection(static_cast<UChar32>(NextCharacter(text, at)));
        if (direction == U_RIGHT_TO_LEFT || direction == U_RIGHT_TO_LEFT_ARABIC || direction == U_ARABIC_NUMBER)
            return true;
    }
    return false;
}

/// Signs that nobody sees and that turn all letters behind them around: they would hide what a name ends with.
constexpr bool TurnsText(UChar32 character) {
    return (character >= 0x202A && character <= 0x202E) || (character >= 0x2066 && character <= 0x2069);
}

/// Also within a sentence, in quotes or brackets. A '/' behind a letter or digit stands in a date or between two words.
bool HoldsPath(std::string_view text) {
    const auto isInWord = [](char byte) { return static_cast<BYTE>(byte) >= 0x80 || g_ascii_isalnum(byte); };
    for (std::size_t at = text.find('/'); at < text.size(); at = text.find('/', at + 1))
        if ((at == 0 || !isInWord(text[at - 1])) && at + 1 < text.size() && text[at + 1] != ' ') return true;
    return false;
}

/// Accents, and the joiners that tell letters which form to take.
bool JoinsLetterBefore(char32_t character) {
    return character == 0x200D || u_hasBinaryProperty(static_cast<UChar32>(character), UCHAR_GRAPHEME_EXTEND);
}

/// Whatever stands before it, as nearly all do: to look for stops takes much longer.
bool BeginsLetter(char32_t character) {
    const int kind = u_getIntPropertyValue(static_cast<UChar32>(character), UCHAR_GRAPHEME_CLUSTER_BREAK);
    return kind == U_GCB_OTHER || kind == U_GCB_LV || kind == U_GCB_LVT;
}

}  // namespace

bool NeedsRun(char32_t character) {
    switch (g_unichar_get_script(character)) {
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
    for (std::size_t at = 0; at < text.size();) {
        const char32_t character = NextCharacter(text, at);
        if (NeedsRun(character) || JoinsLetterBefore(character))
            end = at;
        else if (!g_unichar_isspace(character) && !g_unichar_ispunct(character))
            break;
    }
    return end;
}

std::vector<TextPart> PartsFromRightToLeft(std::string_view text) {
    std::vector<TextPart> parts;
    if (!HoldsReversedLetters(text)) return parts;

    const bool holdsPath = HoldsPath(text);
    std::u16string units;
    std::vector<std::size_t> places;  // of each unit's character
    for (std::size_t at = 0; at < text.size();) {
        const std::size_t place = at;
        bool isValid = false;
        const auto character = static_cast<UChar32>(NextCharacter(text, at, &isValid));
        if (u_charDirection(character) == U_LEFT_TO_RIGHT)  // a number before it is part of a word, such as "1080p"
            for (auto digit = units.rbegin(); digit != units.rend() && u_isdigit(*digit); ++digit) *digit = Forward;
        if (character > 0xFFFF)
            units += {U16_LEAD(character), U16_TRAIL(character)};
        else if (!isValid || TurnsText(character) || (character == '/' && holdsPath))
            units += Forward;
        else
            units += static_cast<char16_t>(character);
        places.resize(units.size(), place);
    }
    places.push_back(text.size());

    const std::unique_ptr<UBiDi, void (*)(UBiDi*)> order(ubidi_open(), ubidi_close);
    const auto count = static_cast<int32_t>(units.size());
    UErrorCode status = U_ZERO_ERROR;
    ubidi_setPara(order.get(), units.data(), count, 0, nullptr, &status);
    const UBiDiLevel* const levels = ubidi_getLevels(order.get(), &status);
    if (U_FAILURE(status)) return parts;
    for (int32_t i = 0; i < count; ++i) {
        if (levels[i] == 0) continue;
        const std::size_t begin = places[i];
        while (i < count && levels[i] > 0) ++i;
        parts.push_back({begin, places[i]});
    }
    return parts;
}

std::size_t LetterLength(std::string_view text) {
    std::size_t first = 0;
    NextCharacter(text, first);
    std::size_t second = first;
    if (first == text.size() || BeginsLetter(NextCharacter(text, second))) return first;
    return CharacterStops(text).After(0);
}
