#include "kernel/runtime/printf.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "kernel/runtime/lang.h"
#include "kernel/runtime/numtext.h"
#include "platform/base/sync.h"
#include "platform/base/text.h"

namespace {

constexpr std::size_t LongestName = 260;
constexpr int NumberRoom = 512;    ///< the largest double has 309 digits before its point
constexpr int GroupedRoom = 2048;  ///< and a separator of several bytes for each group

// ---- Tokens

struct TokenList {
    struct Token {
        std::string name;
        std::string value;
    };

    Lock lock;
    std::vector<Token> tokens;

    Token* Find(std::string_view name) {
        const auto found = std::find_if(tokens.begin(), tokens.end(),
                                        [name](const Token& token) { return EqualNoCase(token.name, name); });
        return found == tokens.end() ? nullptr : &*found;
    }
};

/// Lives from the kernel's start to its end, and doesn't exist when the start failed.
TokenList* tokenList = nullptr;

// ---- Output

/// Writes what fits, whole characters only. Nothing follows once something was cut.
class Output {
public:
    Output(LPSTR out, LONG size) : start_(out), next_(out), end_(out + size - 1) {}

    void Put(char c) {
        if (next_ < end_)
            *next_++ = c;
        else
            end_ = next_;
    }

    void Put(std::string_view text) {
        const auto room = static_cast<std::size_t>(end_ - next_);
        const std::size_t length = text.size() <= room ? text.size() : CutAtCharacter(text, room);
        std::memcpy(next_, text.data(), length);
        next_ += length;
        if (length < text.size()) end_ = next_;
    }

    void PutPadded(std::string_view text, int width, bool left) {
        const int missing = width - static_cast<int>(text.size());
        for (int i = 0; !left && i < missing; ++i) Put(' ');
        Put(text);
        for (int i = 0; left && i < missing; ++i) Put(' ');
    }

    LONG Finish() {
        *next_ = 0;
        return static_cast<LONG>(next_ - start_);
    }

private:
    char* start_;
    char* next_;
    char* end_;
};

void PutInat(Output& out, LONG item) {
    char text[64];
    const LONG length = QvGetInat(item, text);
    out.Put({text, static_cast<std::size_t>(length)});
}

// ---- Conversions

struct Conversion {
    char format[LongestName];  ///< begins with '%', as the C library reads it
    int width = 0;
    int precision = -1;
    bool left = false;
    bool isWide = false;  ///< 64 bits
    bool isBare = true;   ///< nothing between sign and type
    char type = 0;
};

/// Reads a conversion behind its sign. False, with `text` unmoved, for anything else.
bool ReadConversion(const char*& text, Conversion& conversion) {
    const char* p = text;
    const auto readNumber = [&p] {
        int value = 0;
        while (IsDigitCharacter(*p)) value = std::min(value * 10 + (*p++ - '0'), 9999);
        return value;
    };
    for (; *p && std::strchr("-+#0", *p); ++p) conversion.left |= *p == '-';
    conversion.width = readNumber();
    if (*p == '.') {
        ++p;
        conversion.precision = readNumber();
    }
    if (std::strncmp(p, "I64", 3) == 0) {
        conversion.isWide = true;
        p += 3;
    } else if (*p == 'h' || *p == 'l') {
        ++p;
    }
    if (!*p || !std::strchr("EGXcdefgisuxz", *p)) return false;
    if (static_cast<std::size_t>(p - text) + 3 > sizeof conversion.format) return false;
    conversion.isBare = p == text;
    conversion.type = *p++;
    conversion.format[0] = '%';
    std::memcpy(conversion.format + 1, text, static_cast<std::size_t>(p - text));
    conversion.format[p - text + 1] = 0;
    text = p;
    return true;
}

/// Blanks that fill the field behind a number are no part of it.
void PutGrouped(Output& out, std::string number, LONG decimals) {
    const std::string blanks(number, number.find_last_not_of(' ') + 1);
    number.resize(number.size() - blanks.size());
    char grouped[GroupedRoom];
    const LONG length = QvFormatGroupDecimalNumber(number.c_str(), grouped, GroupedRoom, decimals);
    out.Put({grouped, static_cast<std::size_t>(length)});
    out.Put(blanks);
}

/// A number as the C library writes it, with the user's decimal separator.
void PutDecimal(Output& out, std::string_view number) {
    const std::size_t point = number.find('.');
    out.Put(number.substr(0, point));
    if (point == std::string_view::npos) return;
    PutInat(out, QVINAT_DECIMAL);
    out.Put(number.substr(point + 1));
}

template <typename Value>
void PutInteger(Output& out, const Conversion& conversion, Value value, bool localised) {
    char number[NumberRoom];
    FormatBounded(number, sizeof number, conversion.format, value);
    if (localised && std::strchr("diu", conversion.type))
        PutGrouped(out, number, 0);
    else
        out.Put(number);
}

void PutBareInteger(Output& out, char type, DWORD value, bool localised) {
    char number[64];
    const LONG length = type == 'u' ? QvDWordToText(value, number, localised)
                                    : QvLongToText(static_cast<LONG>(value), number, localised);
    out.Put({number, static_cast<std::size_t>(length)});
}

void PutDouble(Output& out, const char* format, double value, bool grouped) {
    char number[NumberRoom];
    FormatBounded(number, sizeof number, format, value);
    if (grouped && std::isfinite(value))
        PutGrouped(out, number, -1);
    else
        PutDecimal(out, number);
}

/// An integer that counts parts: 12345 as "$.2z" is 123.45.
void PutScaled(Output& out, LONG value, int decimals, bool localised) {
    char format[16];
    std::snprintf(format, sizeof format, "%%.%df", decimals);
    PutDouble(out, format, value / std::pow(10.0, decimals), localised);
}

void PutString(Output& out, const Conversion& conversion, const char* text) {
    std::string_view shown = text ? text : "";
    if (conversion.precision >= 0)
        shown = shown.substr(0, CutAtCharacter(shown, static_cast<std::size_t>(conversion.precision)));
    out.PutPadded(shown, conversion.width, conversion.left);
}

void PutCharacter(Output& out, const Conversion& conversion, int value) {
    char text[4];
    const std::size_t length = EncodeCharacter(static_cast<char32_t>(value), text);
    out.PutPadded({text, length}, conversion.width, conversion.left);
}

void PutConversion(Output& out, Conversion& conversion, bool localised, va_list& arguments) {
    if (conversion.type == 'z') {
        if (conversion.precision > 0) {
            PutScaled(out, va_arg(arguments, LONG), conversion.precision, localised);
            return;
        }
        conversion.type = conversion.format[std::strlen(conversion.format) - 1] = 'd';
    }
    switch (conversion.type) {
        case 'd':
        case 'i':
        case 'u':
            if (conversion.isBare) {
                PutBareInteger(out, conversion.type, va_arg(arguments, DWORD), localised);
                break;
            }
            [[fallthrough]];
        case 'x':
        case 'X':
            if (conversion.isWide)
                PutInteger(out, conversion, va_arg(arguments, LONGLONG), localised);
            else
                PutInteger(out, conversion, va_arg(arguments, LONG), localised);
            break;
        case 's':
            PutString(out, conversion, va_arg(arguments, const char*));
            break;
        case 'c':
            PutCharacter(out, conversion, va_arg(arguments, int));
            break;
        default:
            PutDouble(out, conversion.format, va_arg(arguments, double), localised && conversion.type == 'f');
    }
}

/// The codes that stand for a separator: "!:", "&.", "*", "," and ":". False when `text` holds none.
bool PutSeparator(Output& out, const char*& text) {
    const auto choose = [&](const char* signs, LONG firstItem) {
        ++text;
        const char* sign = *text ? std::strchr(signs, *text) : nullptr;
        if (sign) {
            ++text;
            PutInat(out, firstItem + static_cast<LONG>(sign - signs));
        }
    };
    const auto put = [&](LONG item) {
        ++text;
        PutInat(out, item);
    };
    switch (*text) {
        case '!':
            choose(":.,", QVINAT_SMPTEWHOLE);
            return true;
        case '&':
            choose(":.", QVINAT_MEASUREBEAT);
            return true;
        case '*':
            put(QVINAT_DECIMAL);
            return true;
        case ',':
            put(QVINAT_LIST);
            return true;
        case ':':
            put(QVINAT_TIME);
            return true;
        default:
            return false;
    }
}

// ---- Texts in "$(...)"

bool StartsNumber(char c) { return IsDigitCharacter(c) || c == '-' || c == '.'; }

/// `text` stands behind "$(". Without a value, or without its end, everything is written as it stands.
void PutToken(Output& out, const char*& text) {
    const std::size_t length = strnlen(text, LongestName);
    const char* end = static_cast<const char*>(std::memchr(text, ')', length));
    const std::string_view name(text, end ? static_cast<std::size_t>(end - text) : length);
    text += name.size() + (end ? 1 : 0);
    if (end && tokenList) {
        std::lock_guard guard(tokenList->lock);
        if (const TokenList::Token* token = tokenList->Find(name)) {
            out.Put(token->value);
            return;
        }
    }
    out.Put("$(");
    out.Put(name);
    if (end) out.Put(')');
}

void PutLiteralNumber(Output& out, const char*& text) {
    const std::size_t length = std::strspn(text + 1, "0123456789.,") + 1;
    const std::string number(text, std::min(length, LongestName));
    text += number.size();
    if (*text != ')') {
        out.Put("$(");
        out.Put(number);
        return;
    }
    ++text;
    PutGrouped(out, number, -1);
}

}  // namespace

LONG FormatTextV(LPSTR buffer, LONG size, LPCSTR format, va_list given) {
    if (size <= 0) return 0;
    va_list arguments;
    va_copy(arguments, given);
    Output out(buffer, size);
    while (*format) {
        const std::size_t plain = std::strcspn(format, "%$");
        out.Put({format, plain});
        format += plain;
        if (!*format) break;

        const char sign = *format++;
        if (*format == '%' || (sign == '$' && *format == '$')) {
            out.Put(*format++);
        } else if (sign == '$' && *format == '(') {
            ++format;
            if (StartsNumber(*format))
                PutLiteralNumber(out, format);
            else
                PutToken(out, format);
        } else if (!PutSeparator(out, format)) {
            Conversion conversion;
            if (ReadConversion(format, conversion))
                PutConversion(out, conversion, sign == '$', arguments);
            else
                out.Put(sign);
        }
    }
    va_end(arguments);
    return out.Finish();
}

LONG FormatText(LPSTR out, LONG size, LPCSTR format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const LONG length = FormatTextV(out, size, format, arguments);
    va_end(arguments);
    return length;
}

std::string Formatted(LPCSTR format, ...) {
    char text[QVPRINTF_ROOM];
    va_list arguments;
    va_start(arguments, format);
    const LONG length = FormatTextV(text, sizeof text, format, arguments);
    va_end(arguments);
    return {text, static_cast<std::size_t>(length)};
}

LONG ResolveTokens(LPSTR buffer, LONG size, LPCSTR text) {
    if (size <= 0) return 0;
    Output out(buffer, size);
    while (const char* token = std::strstr(text, "$(")) {
        out.Put({text, static_cast<std::size_t>(token - text)});
        text = token + 2;
        PutToken(out, text);
    }
    out.Put(text);
    return out.Finish();
}

LONG QvVPrintF(LPSTR out, LPCSTR format, va_list arguments) {
    return FormatTextV(out, QVPRINTF_ROOM, format, arguments);
}

LONG QvPrintF(LPSTR out, LPCSTR format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const LONG length = FormatTextV(out, QVPRINTF_ROOM, format, arguments);
    va_end(arguments);
    return length;
}

LONG QvComposeStr(LPSTR out, LONG size, LPCSTR format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const DWORD length = FormatMessage(FORMAT_MESSAGE_FROM_STRING, format, 0, 0, out, size, &arguments);
    va_end(arguments);
    return static_cast<LONG>(length);
}

void CreateTokenList() { tokenList = new (std::nothrow) TokenList; }

void DestroyTokenList() {
    delete tokenList;
    tokenList = nullptr;
}

BOOL QvPrintF_AddToken(LPCSTR name, LPCSTR value) {
    if (!tokenList) return FALSE;
    std::lock_guard guard(tokenList->lock);
    if (TokenList::Token* token = tokenList->Find(name))
        *token = {name, value};
    else
        tokenList->tokens.push_back({name, value});
    return TRUE;
}

BOOL QvPrintF_DeleteToken(LPCSTR name) {
    if (!tokenList) return FALSE;
    std::lock_guard guard(tokenList->lock);
    const TokenList::Token* token = tokenList->Find(name);
    if (!token) return FALSE;
    tokenList->tokens.erase(tokenList->tokens.begin() + (token - tokenList->tokens.data()));
    return TRUE;
}
