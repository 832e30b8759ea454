#include "kernel/runtime/field_text.h"

#include <cstring>

#include "kernel/runtime/numtext.h"
#include "platform/base/text.h"

namespace {

constexpr std::size_t LongestField = 31;

}  // namespace

FieldText::FieldText(LPCSTR text) : textEnd_(text + std::strlen(text)) {
    LPCSTR end = textEnd_;
    while (end > text && !IsDigitCharacter(end[-1])) --end;
    for (LPCSTR p = text; p < end; ++p) characters_.push_back({IsDigitCharacter(*p) ? *p : ' ', p});
    for (LPCSTR p = end; p < textEnd_; ++p) {
        // Bytes within a character of several bytes are no separators of their own.
        if (*p == ' ' || (*p & 0xC0) == 0x80) continue;
        characters_.push_back({' ', p});
        characters_.push_back({'0', p});
        characters_.push_back({' ', p});
    }
}

void FieldText::SplitIntoPairs() {
    std::vector<Character> split;
    int run = 0;
    for (auto c = characters_.rbegin(); c != characters_.rend(); ++c) {
        run = IsDigitCharacter(c->value) ? run + 1 : 0;
        if (run == 3) {
            split.push_back({' ', c->source});
            run = 1;
        }
        split.push_back(*c);
    }
    characters_.assign(split.rbegin(), split.rend());
}

void FieldText::JoinThousands(int fields) {
    int groups = 0, begun = 0;
    bool isInGroup = false;
    for (const Character& character : characters_) {
        const bool isTyped = IsDigitCharacter(*character.source);
        groups += isTyped && !isInGroup;
        isInGroup = isTyped;
    }
    isInGroup = false;
    std::erase_if(characters_, [&](const Character& character) {
        const bool isDigit = IsDigitCharacter(character.value);
        begun += isDigit && !isInGroup;
        isInGroup = isDigit;
        return !isDigit && begun > 0 && begun <= groups - fields;
    });
}

bool FieldText::Next(std::string* digits) {
    digits->clear();
    while (next_ < characters_.size() && !IsDigitCharacter(characters_[next_].value)) ++next_;
    for (; next_ < characters_.size() && IsDigitCharacter(characters_[next_].value); ++next_)
        if (digits->size() < LongestField) *digits += characters_[next_].value;
    return !digits->empty();
}

bool FieldText::Next(DWORD* number) {
    std::string digits;
    if (!Next(&digits)) return false;
    *number = QvTextToDWordToken(digits.c_str(), nullptr);
    return true;
}

bool FieldText::Next(LONG* number) {
    std::string digits;
    if (!Next(&digits)) return false;
    *number = QvTextToLongToken(digits.c_str(), nullptr);
    return true;
}

char FieldText::Rest() const {
    for (std::size_t i = next_; i < characters_.size(); ++i)
        if (IsDigitCharacter(characters_[i].value)) return characters_[next_].value;
    return 0;
}

LPCSTR FieldText::End() const { return next_ < characters_.size() ? characters_[next_].source : textEnd_; }
