#pragma once

#include <string>
#include <string_view>

struct UBreakIterator;
struct UText;

/// Where characters end as readers see them: a letter goes with its accents, and flags or families are one picture of
/// several characters. The text must stay as it is meanwhile, and a thread has one of these at a time.
class CharacterStops {
public:
    explicit CharacterStops(std::string_view text);
    ~CharacterStops();
    CharacterStops(const CharacterStops&) = delete;
    CharacterStops& operator=(const CharacterStops&) = delete;

    std::size_t Before(std::size_t place) const;
    bool IsStop(std::size_t place) const;
    std::size_t After(std::size_t place) const;

private:
    UBreakIterator* iterator_;
    UText* text_;
};

/// Letters whose accents are apart, as in names from a Mac, become one character each, where there is one.
std::string Composed(std::string_view text);
