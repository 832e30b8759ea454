#include "kernel/runtime/field_text.h"

#include <algorithm>
#include <cstring>
#include <iterator>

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
    struct Group {
        std::ptrdiff_t begin, end;
    };
    std::vector<Group> groups;
    for (std::ptrdiff_t i = 0; i < std::ssize(characters_); ++i) {
        if (!IsDigitCharacter(*characters_[static_cast<std::size_t>(i)].source)) continue;
        if (groups.empty() || groups.back().end != i) groups.push_back({i, i});
        ++groups.back().end;
    }
    const std::ptrdiff_t thousands = std::ssize(groups) - fields;
    if (thousands <= 0) return;
    const auto first = groups.begin();
    if (!std::all_of(first + 1, first + 1 + thousands, [](Group group) { return group.end - group.begin == 3; }))
        return;
    for (auto group = first + thousands; group != first; --group)
        characters_.erase(characters_.begin() + group[-1].end, characters_.begin() + group->begin);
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
