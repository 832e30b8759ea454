#pragma once

#include <string>
#include <vector>

#include "platform/base/types.h"

/// Typed times such as "1:02:03.5": the runs of digits, one after the other. A separator at the end stands for
/// a last field of 0.
class FieldText {
public:
    explicit FieldText(LPCSTR text);

    /// Cuts runs of more than two digits into pairs, from their right end: 1234567 is 1, 23, 45, 67.
    void SplitIntoPairs();

    /// In a text of so many fields, further groups of three digits are thousands of the first one: 1,862.3.437.
    void JoinThousands(int fields);

    bool Next(std::string* digits);
    bool Next(DWORD* number);
    bool Next(LONG* number);

    /// What follows the last field read: its first character, 0 at the end.
    char Rest() const;
    /// That place in the caller's text.
    LPCSTR End() const;

private:
    struct Character {
        char value;
        LPCSTR source;
    };
    std::vector<Character> characters_;
    std::size_t next_ = 0;
    LPCSTR textEnd_;
};
