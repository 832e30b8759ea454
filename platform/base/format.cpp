#include <locale.h>

#include <algorithm>
#include <cctype>
#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

#include "platform/base/native.h"
#include "platform/base/text.h"
#include "platform/base/text_output.h"

namespace {

constexpr int LargestWidth = 0xFFFF;

/// While it lives, the C library writes and reads numbers with a point, whatever the libraries around us have set.
class PlainNumbers {
public:
    PlainNumbers() : previous_(uselocale(Plain())) {}
    ~PlainNumbers() { uselocale(previous_); }
    PlainNumbers(const PlainNumbers&) = delete;
    PlainNumbers& operator=(const PlainNumbers&) = delete;

private:
    static locale_t Plain() {
        static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
        return plain;
    }
    locale_t previous_;
};

enum class Width { Byte, Short, Int, Long64 };

/// Takes the length sign at the start of `format`.
Width TakeWidth(const char*& format) {
    const struct {
        std::string_view sign;
        Width width;
    } signs[] = {{"I64", Width::Long64}, {"I32", Width::Int}, {"ll", Width::Long64}, {"l", Width::Int},
                 {"hh", Width::Byte},    {"h", Width::Short}, {"z", Width::Long64}};
    for (const auto& [sign, width] : signs) {
        if (std::strncmp(format, sign.data(), sign.size()) != 0) continue;
        format += sign.size();
        return width;
    }
    return Width::Int;
}

/// A copy that functions can hand on, since a plain va_list is an array.
struct Arguments {
    explicit Arguments(va_list source) { va_copy(list, source); }
    ~Arguments() { va_end(list); }
    Arguments(const Arguments&) = delete;
    Arguments& operator=(const Arguments&) = delete;
    va_list list;
};

struct Conversion {
    char flags[6]{};
    std::size_t width = 0;
    int precision = -1;
    Width size = Width::Int;
    char type = '\0';

    bool HasFlag(char flag) const { return std::strchr(flags, flag) != nullptr; }
    void AddFlag(char flag) {
        if (!HasFlag(flag)) flags[std::strlen(flags)] = flag;
    }
};

int TakeNumber(const char*& format, Arguments& arguments) {
    if (*format == '*') {
        ++format;
        return std::clamp(va_arg(arguments.list, int), -LargestWidth, LargestWidth);
    }
    int number = 0;
    for (; IsDigitCharacter(static_cast<BYTE>(*format)); ++format)
        number = std::min(number * 10 + (*format - '0'), LargestWidth);
    return number;
}

/// Reads what stands behind a percent sign.
Conversion TakeConversion(const char*& format, Arguments& arguments) {
    Conversion conversion;
    // A blank is no flag: "100% sure" holds no conversion.
    for (; *format && std::strchr("-+#0", *format); ++format) conversion.AddFlag(*format);
    const int width = TakeNumber(format, arguments);
    if (width < 0) conversion.AddFlag('-');
    conversion.width = static_cast<std::size_t>(std::abs(width));
    if (*format == '.') conversion.precision = TakeNumber(++format, arguments);
    conversion.size = TakeWidth(format);
    if (*format) conversion.type = *format++;
    return conversion;
}

/// Lets the C library write one number.
template <typename Number>
void AppendNumber(TextOutput& out, const Conversion& conversion, Number value) {
    char format[16];
    std::snprintf(format, sizeof format, "%%%s*.*%c", conversion.flags, conversion.type);
    const int width = static_cast<int>(conversion.width);
    const PlainNumbers plain;
    char text[400];  // holds the largest double with the usual six decimals
    const int length = std::snprintf(text, sizeof text, format, width, conversion.precision, value);
    if (length < static_cast<int>(sizeof text))
        return out.Append({text, static_cast<std::size_t>(std::max(length, 0))});
    std::string whole(static_cast<std::size_t>(length), '\0');
    std::snprintf(whole.data(), whole.size() + 1, format, width, conversion.precision, value);
    out.Append(whole);
}

/// Fills up with blanks to the conversion's width.
void AppendAligned(TextOutput& out, const Conversion& conversion, std::string_view prefix, std::size_t zeros,
                   std::string_view text) {
    const std::size_t length = prefix.size() + zeros + text.size();
    const std::size_t blanks = conversion.width > length ? conversion.width - length : 0;
    if (!conversion.HasFlag('-')) out.Fill(blanks, ' ');
    out.Append(prefix);
    out.Fill(zeros, '0');
    out.Append(text);
    if (conversion.HasFlag('-')) out.Fill(blanks, ' ');
}

std::size_t ZerosInFront(const Conversion& conversion, std::size_t prefix, std::size_t digits) {
    std::size_t wanted = digits;
    if (conversion.precision >= 0)
        wanted = static_cast<std::size_t>(conversion.precision);
    else if (conversion.HasFlag('0') && !conversion.HasFlag('-') && conversion.width > prefix)
        wanted = conversion.width - prefix;
    return wanted > digits ? wanted - digits : 0;
}

void AppendInteger(TextOutput& out, const Conversion& conversion, std::string_view sign, unsigned long long magnitude) {
    const bool isHex = conversion.type == 'x' || conversion.type == 'X';
    char digits[24];
    char* const end = std::to_chars(digits, std::end(digits), magnitude,
                                    isHex                    ? 16
                                    : conversion.type == 'o' ? 8
                                                             : 10)
                          .ptr;
    if (conversion.type == 'X')
        for (char* digit = digits; digit < end; ++digit) *digit = static_cast<char>(std::toupper(*digit));
    if (isHex && magnitude && conversion.HasFlag('#')) sign = conversion.type == 'x' ? "0x" : "0X";
    const std::string_view number(digits, end);
    AppendAligned(out, conversion, sign, ZerosInFront(conversion, sign.size(), number.size()), number);
}

void AppendSigned(TextOutput& out, const Conversion& conversion, long long value) {
    const auto bits = static_cast<unsigned long long>(value);
    if (value < 0) return AppendInteger(out, conversion, "-", 0 - bits);
    AppendInteger(out, conversion, conversion.HasFlag('+') ? "+" : "", bits);
}

long long TakeSigned(Width size, Arguments& arguments) {
    if (size == Width::Long64) return va_arg(arguments.list, long long);
    const int value = va_arg(arguments.list, int);
    if (size == Width::Short) return static_cast<SHORT>(value);
    return size == Width::Byte ? static_cast<signed char>(value) : value;
}

unsigned long long TakeUnsigned(Width size, Arguments& arguments) {
    if (size == Width::Long64) return va_arg(arguments.list, unsigned long long);
    const unsigned value = va_arg(arguments.list, unsigned);
    if (size == Width::Short) return static_cast<WORD>(value);
    return size == Width::Byte ? static_cast<BYTE>(value) : value;
}

void AppendText(TextOutput& out, const Conversion& conversion, const char* text) {
    if (!text) text = "(null)";
    std::string_view shown;
    if (conversion.precision < 0) {
        shown = text;
    } else {
        // The text may end without a terminator behind its precision; a character that lies across it is left out.
        std::size_t length = strnlen(text, static_cast<std::size_t>(conversion.precision));
        if (length == static_cast<std::size_t>(conversion.precision)) U8_TRUNCATE_IF_INCOMPLETE(text, 0, length);
        shown = {text, length};
    }
    AppendAligned(out, conversion, "", 0, shown);
}

}  // namespace

int FormatBoundedV(char* buffer, std::size_t size, const char* format, va_list source) {
    TextOutput out(buffer, size);
    Arguments arguments(source);
    while (*format) {
        const char* sign = strchrnul(format, '%');
        out.Append({format, sign});
        if (!*sign) break;
        format = sign + 1;
        const Conversion conversion = TakeConversion(format, arguments);
        switch (conversion.type) {
            case 'd':
            case 'i':
                AppendSigned(out, conversion, TakeSigned(conversion.size, arguments));
                break;
            case 'u':
            case 'x':
            case 'X':
            case 'o':
                AppendInteger(out, conversion, "", TakeUnsigned(conversion.size, arguments));
                break;
            case 'e':
            case 'E':
            case 'f':
            case 'F':
            case 'g':
            case 'G':
                AppendNumber(out, conversion, va_arg(arguments.list, double));
                break;
            case 'c': {
                const char character[] = {static_cast<char>(va_arg(arguments.list, int)), '\0'};
                AppendText(out, conversion, character);
                break;
            }
            case 's':
                AppendText(out, conversion, va_arg(arguments.list, const char*));
                break;
            case 'p':
                AppendNumber(out, conversion, va_arg(arguments.list, void*));
                break;
            case '%':
                out.Append('%');
                break;
            default:  // no conversion: the sign stands for itself
                out.Append('%');
                format = sign + 1;
        }
    }
    return static_cast<int>(std::min<std::size_t>(out.Finish(), INT32_MAX));
}

int FormatBounded(char* out, std::size_t size, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int length = FormatBoundedV(out, size, format, arguments);
    va_end(arguments);
    return length;
}

int wsprintf(LPSTR out, LPCSTR format, ...) {
    constexpr int Room = 1024;
    va_list arguments;
    va_start(arguments, format);
    const int length = FormatBoundedV(out, Room, format, arguments);
    va_end(arguments);
    return length < Room ? length : lstrlen(out);
}

int ScanText(const char* text, const char* format, ...) {
    std::string native;
    while (*format) {
        native += *format;
        if (*format++ != '%') continue;
        while (*format == '*' || IsDigitCharacter(static_cast<BYTE>(*format))) native += *format++;
        const char* const lengthSign = format;
        const Width size = TakeWidth(format);
        if (*format && std::strchr("eEfFgG", *format))
            native.append(lengthSign, format);  // `l` makes a double of a float here
        else
            native += size == Width::Long64 ? "ll" : size == Width::Short ? "h" : size == Width::Byte ? "hh" : "";
        if (*format) native += *format++;
        if (native.back() != '[') continue;
        // A set of characters may hold percent signs, and a bracket in its first place.
        if (*format == '^') native += *format++;
        if (*format == ']') native += *format++;
        while (*format && *format != ']') native += *format++;
    }
    va_list arguments;
    va_start(arguments, format);
    const PlainNumbers plain;
    const int count = std::vsscanf(text, native.c_str(), arguments);
    va_end(arguments);
    return count;
}

DWORD FormatMessage(DWORD flags, const void* source, DWORD, DWORD, LPSTR out, DWORD size, va_list* arguments) {
    if (!(flags & FORMAT_MESSAGE_FROM_STRING) || !source || size == 0) return Fail(ERROR_INVALID_PARAMETER);
    const char* inserts[99];
    int known = 0;
    TextOutput result(out, size);
    for (const char* text = static_cast<const char*>(source); *text; ++text) {
        if (*text != '%' || !text[1]) {
            result.Append(*text);
            continue;
        }
        ++text;
        if (*text < '1' || *text > '9') {
            result.Append(*text == 'n' ? std::string_view("\r\n") : std::string_view(text, 1));
            continue;
        }
        int number = *text - '0';
        if (IsDigitCharacter(static_cast<BYTE>(text[1]))) number = number * 10 + *++text - '0';
        while (known < number) inserts[known++] = va_arg(*arguments, const char*);
        if (inserts[number - 1]) result.Append(inserts[number - 1]);
    }
    const int length = result.FinishWhole();
    return length > 0 ? static_cast<DWORD>(length - 1) : 0;
}
