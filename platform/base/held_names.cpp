#include "platform/base/held_names.h"

#include <algorithm>

#include "platform/base/text.h"
#include "platform/base/utf8.h"

namespace {

constexpr char32_t FirstStandIn = 0xF000;

bool IsStandIn(char32_t character) { return character > FirstStandIn && character <= FirstStandIn + 0xFF; }

bool IsPlain(char32_t character) {
    return character >= 0x20 && character != 0x7F &&
           std::u32string_view(U"\\:*?\"<>|").find(character) == std::u32string_view::npos;
}

void Append(std::string& text, char32_t character) {
    char encoded[4];
    text.append(encoded, EncodeCharacter(character, encoded));
}

/// Calls `take` with each character, its bytes, and whether they are valid.
template <typename Take>
void ForEachCharacter(std::string_view text, Take&& take) {
    for (std::size_t position = 0; position < text.size();) {
        const std::size_t start = position;
        bool isValid = false;
        const char32_t character = NextCharacter(text, position, &isValid);
        take(character, text.substr(start, position - start), isValid);
    }
}

char32_t EarlierStandIn(char32_t character) {
    if (character < 0x20) return 0x2400 + character;
    return character == 0x7F ? 0x2421 : 0xFF01 + (character - 0x21);
}

bool IsEarlierStandIn(char32_t character) {
    if (character == 0x2421 || (character > 0x2400 && character < 0x2420)) return true;
    return character >= 0xFF01 && character <= 0xFF5E && !IsPlain(character - 0xFF01 + 0x21);
}

}  // namespace

std::string HeldName(std::string_view nameOnDisk) {
    std::string held;
    held.reserve(nameOnDisk.size());
    ForEachCharacter(nameOnDisk, [&](char32_t character, std::string_view bytes, bool isValid) {
        if (isValid && IsPlain(character) && !IsStandIn(character)) {
            held += bytes;
            return;
        }
        for (const char byte : bytes) Append(held, FirstStandIn + static_cast<unsigned char>(byte));
    });
    return held;
}

std::string NameOnDisk(std::string_view held) {
    std::string name;
    name.reserve(held.size());
    ForEachCharacter(held, [&](char32_t character, std::string_view bytes, bool) {
        // Plain ones never have a stand-in: nobody gets a "/" into a name.
        const char32_t byte = character - FirstStandIn;
        if (IsStandIn(character) && (byte >= 0x80 || !IsPlain(byte)))
            name += static_cast<char>(byte);
        else
            name += bytes;
    });
    return name;
}

bool CanBeHeld(std::string_view name) {
    bool can = true;
    ForEachCharacter(
        name, [&](char32_t character, std::string_view, bool isValid) { can = can && isValid && IsPlain(character); });
    return can;
}

std::string EarlierHeldName(std::string_view nameOnDisk) {
    std::string held;
    ForEachCharacter(TextFromOutside(nameOnDisk), [&](char32_t character, std::string_view bytes, bool) {
        if (IsPlain(character))
            held += bytes;
        else
            Append(held, EarlierStandIn(character));
    });
    return held;
}

bool HoldsEarlierStandIn(std::string_view text) {
    bool holds = false;
    ForEachCharacter(text,
                     [&](char32_t character, std::string_view, bool) { holds = holds || IsEarlierStandIn(character); });
    return holds;
}
