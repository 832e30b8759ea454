#include <unicode/uchar.h>

#include <algorithm>
#include <cstring>

#include "platform/base/text.h"
#include "platform/base/utf8.h"

namespace {

constexpr std::size_t LongestCharacter = 4;

bool IsAscii(char32_t character) { return character < 0x80; }

/// The bytes of a terminated text that its first character may have.
std::string_view StartOf(const char* text) { return {text, strnlen(text, LongestCharacter)}; }

bool IsContinuation(char byte) { return U8_IS_TRAIL(byte); }

/// Where the character begins that reaches over `position`; `position` itself when it lies between characters.
std::size_t StartOfCharacter(std::string_view text, std::size_t position) {
    std::size_t start = position;
    while (start > 0 && position - start < LongestCharacter - 1 && IsContinuation(text[start])) --start;
    std::size_t end = start;
    NextCharacter(text, end);
    return end > position ? start : position;
}

}  // namespace

char* CharPrev(const char* start, const char* current) {
    if (current <= start) return const_cast<char*>(start);
    const std::string_view before(start, static_cast<std::size_t>(current - start));
    return const_cast<char*>(start + StartOfCharacter(before, before.size() - 1));
}

char32_t DecodeCharacter(const char* text, int* length) {
    std::size_t bytes = *text ? 0 : 1;
    const char32_t character = *text ? NextCharacter(StartOf(text), bytes) : U'\0';
    if (length) *length = static_cast<int>(bytes);
    return character;
}

std::size_t EncodeCharacter(char32_t character, char* out) {
    if (character > 0x10FFFF || U_IS_SURROGATE(character)) character = ReplacementCharacter;
    std::size_t length = 0;
    U8_APPEND_UNSAFE(out, length, character);
    return length;
}

bool IsSpaceCharacter(char32_t character) {
    if (IsAscii(character)) return character == ' ' || (character >= '\t' && character <= '\r');
    return u_isWhitespace(static_cast<UChar32>(character));
}

const char* SkipSpace(const char* text) {
    int length = 0;
    while (IsSpaceCharacter(DecodeCharacter(text, &length))) text += length;
    return text;
}

std::string WithPlainDigits(std::string_view text) {
    std::string plain;
    for (std::size_t at = 0; at < text.size();) {
        const std::size_t start = at;
        const int digit = u_charDigitValue(static_cast<UChar32>(NextCharacter(text, at)));
        if (digit >= 0)
            plain += static_cast<char>('0' + digit);
        else
            plain += text.substr(start, at - start);
    }
    return plain;
}

char32_t UpperCaseCharacter(char32_t character) {
    if (IsAscii(character)) return character >= 'a' && character <= 'z' ? character - 'a' + 'A' : character;
    return static_cast<char32_t>(u_toupper(static_cast<UChar32>(character)));
}

char32_t LowerCaseCharacter(char32_t character) {
    if (IsAscii(character)) return character >= 'A' && character <= 'Z' ? character - 'A' + 'a' : character;
    return static_cast<char32_t>(u_tolower(static_cast<UChar32>(character)));
}

std::size_t CutAtCharacter(std::string_view text, std::size_t limit) {
    return text.size() <= limit ? text.size() : StartOfCharacter(text, limit);
}

bool IsValidUtf8(std::string_view text) {
    bool valid = true;
    for (std::size_t position = 0; valid && position < text.size();) NextCharacter(text, position, &valid);
    return valid;
}

int lstrlen(LPCSTR text) { return text ? static_cast<int>(std::strlen(text)) : 0; }

LPSTR lstrcpyn(LPSTR out, LPCSTR text, int size) {
    if (size <= 0) return out;
    const std::size_t room = static_cast<std::size_t>(size) - 1;
    // A little more than fits, to see the whole of the character that may lie across the end.
    const std::string_view source(text, text ? strnlen(text, room + LongestCharacter) : 0);
    const std::size_t length = CutAtCharacter(source, room);
    if (length > 0) std::memmove(out, text, length);
    out[length] = '\0';
    return out;
}

LPWSTR lstrcpynW(LPWSTR out, LPCWSTR text, int size) {
    if (size <= 0) return out;
    int length = 0;
    while (text && length < size - 1 && text[length]) ++length;
    if (length > 0 && U16_IS_LEAD(text[length - 1]) && U16_IS_TRAIL(text[length])) --length;
    std::copy_backward(text, text + length, out + length);
    out[length] = u'\0';
    return out;
}

LPSTR lstrcpy(LPSTR out, LPCSTR text) { return std::strcpy(out, text); }

LPSTR lstrcat(LPSTR out, LPCSTR text) { return std::strcat(out, text); }
