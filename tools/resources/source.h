#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <stdexcept>
#include <string>
#include <string_view>

// Reading of the source texts: tokens, values and the names that stand for numbers.

struct Place {
    std::string file;
    int line = 1;
    int column = 1;
};

class SourceError : public std::runtime_error {
public:
    SourceError(const Place& place, const std::string& message);
};

struct Token {
    enum class Kind { End, Name, Number, Text, Symbol };
    Kind kind = Kind::End;
    std::string text;  ///< without quotes, escapes resolved
    std::int64_t number = 0;
    Place place;
};

using Constants = std::map<std::string, std::int64_t, std::less<>>;

/// Reads one file. Expressions may use the constants; lines and blanks mean nothing.
class SourceReader {
public:
    SourceReader(const std::string& path, std::string content, const Constants& constants);

    const Token& Next() const { return next_; }
    Token Take();
    bool TakeIf(std::string_view word);  ///< a name or symbol
    void Expect(std::string_view symbol);

    std::int64_t Number();
    std::int64_t Term();   ///< what stands between two '|'
    std::uint16_t Word();  ///< with or without sign
    std::uint32_t DoubleWord();
    std::string Text();  ///< a `+` joins several

    [[noreturn]] void Fail(const std::string& message) const { throw SourceError(next_.place, message); }

private:
    Token Scan();
    void SkipBlanks();
    void ScanText(Token* token);
    void Advance();
    std::int64_t Sum();
    std::int64_t Value();

    std::string content_;
    std::size_t position_ = 0;
    Place place_;
    const Constants& constants_;
    Token next_;
};

std::string ReadFile(const std::string& path);
/// The integer constants that a C++ header defines as `constexpr TYPE NAME = VALUE;`.
void ReadConstants(const std::string& path, Constants* constants);
