#include "kernel/runtime/numtext.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <string>

#include "kernel/runtime/kernel_state.h"
#include "kernel/runtime/printf.h"
#include "kernel/runtime/strings.h"
#include "platform/base/locale.h"
#include "platform/base/text.h"

namespace {

constexpr LONG NumberRoom = 64;  ///< what every caller's buffer holds for a number
constexpr LONG LongestToken = 63;

const char* SkipToken(const char* text) {
    int length = 0;
    while (*text && !IsSpaceCharacter(DecodeCharacter(text, &length))) text += length;
    return text;
}

/// An empty separator matches nowhere, or parsing would never end.
bool StartsWith(const char* text, const char* separator, LONG length) {
    return length > 0 && std::strncmp(text, separator, static_cast<std::size_t>(length)) == 0;
}

// ---- Formatting

UINT CountDecimals(const char* number) {
    const char* point = std::strrchr(number, '.');
    return point ? static_cast<UINT>(std::strlen(point + 1)) : 0;
}

/// Everything in front of the number's first digit that counts, leading zeros included, stays as it stands.
LONG PrefixLength(const char* text) {
    const char* p = text;
    while (*p && *p != '-' && *p != '.' && !(IsDigitCharacter(*p) && (*p != '0' || p[1] == '.'))) ++p;
    return static_cast<LONG>(p - text);
}

LONG FormatLocalized(LPCSTR number, LPSTR out, LONG size, UINT decimals, UINT grouping, LPCSTR decimalSeparator) {
    if (size <= 0) return 0;
    const QVINTERNATIONALS& user = Internationals();
    const LONG prefix = std::min(PrefixLength(number), size - 1);
    std::memcpy(out, number, static_cast<std::size_t>(prefix));
    out[prefix] = 0;
    if (!number[prefix]) return prefix;

    const NUMBERFMT format{decimals, static_cast<UINT>(user.leadingZero), grouping, decimalSeparator, user.thousands,
                           1};
    char* rest = out + prefix;
    if (!GetNumberFormat(LOCALE_USER_DEFAULT, 0, number + prefix, &format, rest, size - prefix)) {
        lstrcpyn(rest, number + prefix, size - prefix);
        return lstrlen(out);
    }
    if (StartsWith(rest, user.negativeSign, user.negativeSignLength)) {
        *rest = '-';
        std::memmove(rest + 1, rest + user.negativeSignLength, std::strlen(rest + user.negativeSignLength) + 1);
    }
    return lstrlen(out);
}

/// Every cell of a list passes here, so whole numbers are grouped without the general formatter.
template <typename Integer>
LONG IntegerToText(Integer value, LPSTR out, BOOL group) {
    const QVINTERNATIONALS& user = Internationals();
    char plain[NumberRoom]{};
    const char* end = std::to_chars(plain, plain + sizeof plain, value).ptr;
    const std::ptrdiff_t groupSize = group && user.grouping > 0 ? user.grouping : end - plain;
    const char* next = plain;
    char* p = out;
    if (*next == '-') *p++ = *next++;
    while (next < end) {
        *p++ = *next++;
        const std::ptrdiff_t left = end - next;
        if (left > 0 && left % groupSize == 0) p = std::copy_n(user.thousands, user.thousandsLength, p);
    }
    *p = 0;
    return static_cast<LONG>(p - out);
}

// ---- Parsing

template <typename Unsigned>
Unsigned ParseDecimal(LPCSTR text, LPCSTR* end) {
    const QVINTERNATIONALS& user = Internationals();
    Unsigned value = 0;
    for (text = SkipSpace(text); *text;) {
        if (StartsWith(text, user.thousands, user.thousandsLength)) {
            text += user.thousandsLength;
        } else if (IsDigitCharacter(*text)) {
            value = value * 10 + static_cast<Unsigned>(*text++ - '0');
        } else {
            break;
        }
    }
    if (end) *end = text;
    return value;
}

int HexDigit(char c) {
    if (IsDigitCharacter(c)) return c - '0';
    if (c >= 'A' && c <= 'F') return c - 'A' + 10;
    if (c >= 'a' && c <= 'f') return c - 'a' + 10;
    return -1;
}

template <typename Unsigned>
Unsigned ParseHex(LPCSTR text, LPCSTR* end) {
    text = SkipSpace(text);
    if (text[0] == '0' && (text[1] == 'x' || text[1] == 'X')) text += 2;
    Unsigned value = 0;
    for (int digit; (digit = HexDigit(*text)) >= 0; ++text) value = value << 4 | static_cast<Unsigned>(digit);
    if (end) *end = text;
    return value;
}

/// A token as plain number text: sign, digits and a '.'.
struct PlainNumber {
    char text[LongestToken + 2];
    const char* tokenStart;
    const char* tokenEnd;
    bool hasDigits;
};

PlainNumber Normalise(LPCSTR text) {
    const QVINTERNATIONALS& user = Internationals();
    PlainNumber number{};
    number.tokenStart = SkipSpace(text);
    number.tokenEnd = SkipToken(number.tokenStart);
    const std::string token(number.tokenStart,
                            std::min<std::size_t>(number.tokenEnd - number.tokenStart, LongestToken));

    const char* p = token.c_str();
    char* out = number.text;
    const bool inBrackets = *p == '(';
    if (inBrackets) ++p;
    const bool hasMinus = StartsWith(p, user.minus, user.minusLength);
    if (hasMinus) p += user.minusLength;
    if (inBrackets || hasMinus) *out++ = '-';
    while (*p) {
        if (StartsWith(p, user.thousands, user.thousandsLength)) {
            p += user.thousandsLength;
        } else if (StartsWith(p, user.decimal, user.decimalLength)) {
            *out++ = '.';
            p += user.decimalLength;
        } else if (IsDigitCharacter(*p)) {
            *out++ = *p++;
            number.hasDigits = true;
        } else {
            break;
        }
    }
    *out = 0;
    return number;
}

template <typename Signed>
Signed ParseSigned(LPCSTR text, LPCSTR* end) {
    const PlainNumber number = Normalise(text);
    if (end) *end = number.tokenEnd;
    return static_cast<Signed>(std::clamp<LONGLONG>(std::strtoll(number.text, nullptr, 10),
                                                    std::numeric_limits<Signed>::min(),
                                                    std::numeric_limits<Signed>::max()));
}

bool StoppedInsideText(LPCSTR end) { return *end && !IsSpaceCharacter(DecodeCharacter(end)); }

template <typename Value>
Value Limit(Value value, Value minimum, Value maximum) {
    // Written so that a value that is no number gives the minimum.
    if (!(value >= minimum)) return minimum;
    return value > maximum ? maximum : value;
}

template <typename Value>
Value ParseUnsignedOr(Value (*parse)(LPCSTR, LPCSTR*), LPCSTR text, Value fallback, Value minimum, Value maximum,
                      LPCSTR* end) {
    LPCSTR stop = text;
    Value value = parse(text, &stop);
    if (value == 0 && StoppedInsideText(stop)) value = fallback;
    if (end) *end = stop;
    return Limit(value, minimum, maximum);
}

template <typename Value>
Value ParseSignedOr(Value (*parse)(LPCSTR, LPCSTR*), LPCSTR text, Value fallback, Value minimum, Value maximum,
                    LPCSTR* end) {
    LPCSTR stop = text;
    Value value = parse(text, &stop);
    if (value == 0 && !Normalise(text).hasDigits) value = fallback;
    if (end) *end = stop;
    return Limit(value, minimum, maximum);
}

// ---- Labelled levels

constexpr LONG LabelRoom = 24;
constexpr UINT StringError = 4290;
constexpr UINT StringMinusInfinity = 4291;

template <typename Value>
LPCSTR LabelledText(Value value, LONG decimals, char conversion, LPCSTR label) {
    LPSTR out = QvGetStringBuffer(KernelLanguage(), LabelRoom);
    if (!out) return KernelText(StringError);
    LONG length = 0;
    if (decimals <= 0) {
        length = FormatText(out, LabelRoom, "$I64d", WholePart(value));
    } else {
        char format[] = "$.Xz";
        format[2] = static_cast<char>('0' + std::min<LONG>(decimals, 9));
        format[3] = conversion;
        length = FormatText(out, LabelRoom, format, value);
    }
    if (label) lstrcpyn(out + length, label, LabelRoom - length);
    return out;
}

}  // namespace

LONG QvFormatNumber(LPCSTR number, LPSTR out, LONG size) {
    return FormatLocalized(number, out, size, 0, static_cast<UINT>(Internationals().grouping), "");
}

LONG QvFormatDecimalNumber(LPCSTR number, LPSTR out, LONG size) {
    return FormatLocalized(number, out, size, CountDecimals(number), 0, Internationals().decimal);
}

LONG QvFormatGroupDecimalNumber(LPCSTR number, LPSTR out, LONG size, LONG decimals) {
    return FormatLocalized(number, out, size, decimals < 0 ? CountDecimals(number) : static_cast<UINT>(decimals),
                           static_cast<UINT>(Internationals().grouping), Internationals().decimal);
}

LONG QvLongToText(LONG value, LPSTR out, BOOL group) { return IntegerToText(value, out, group); }
LONG QvDWordToText(DWORD value, LPSTR out, BOOL group) { return IntegerToText(value, out, group); }
LONG QvLongLongToText(LONGLONG value, LPSTR out, BOOL group) { return IntegerToText(value, out, group); }

LONG QvDWordLongToText(DWORD low, DWORD high, LPSTR out, BOOL group) {
    return IntegerToText(static_cast<ULONGLONG>(high) << 32 | low, out, group);
}

LONG QvDoubleToText(LPSTR out, double value, LONG decimals, BOOL group) {
    // Single precision on purpose: an exact half at two decimals rounds down.
    static constexpr float Units[] = {1.0f, 0.1f, 0.01f, 0.001f, 1e-4f, 1e-5f, 1e-6f, 1e-7f, 1e-8f, 1e-9f};
    static constexpr ULONGLONG Powers[] = {1, 10, 100, 1000, 10000, 100000, 1000000, 10000000, 100000000, 1000000000};
    decimals = std::clamp<LONG>(decimals, 0, 9);
    const double rounded = std::fabs(value) + 0.5 * static_cast<double>(Units[decimals]);
    char plain[NumberRoom];
    if (!(rounded < 9223372036854775808.0)) {
        if (FormatBounded(plain, sizeof plain, "%.*f", decimals, value) >= NumberRoom)
            FormatBounded(plain, sizeof plain, "%.*e", decimals, value);
        if (!std::isfinite(value)) return lstrlen(lstrcpy(out, plain));
    } else {
        const auto whole = static_cast<ULONGLONG>(rounded);
        const auto fraction =
            static_cast<ULONGLONG>((rounded - static_cast<double>(whole)) * static_cast<double>(Powers[decimals]));
        char* p = plain;
        if (value < 0 && (whole || fraction)) *p++ = '-';
        p = std::to_chars(p, plain + sizeof plain, whole).ptr;
        if (decimals > 0) {
            char* point = p;
            p = std::to_chars(p, plain + sizeof plain, fraction + Powers[decimals]).ptr;
            *point = '.';
        }
        *p = 0;
    }
    return group ? QvFormatGroupDecimalNumber(plain, out, NumberRoom, decimals) : lstrlen(lstrcpy(out, plain));
}

void QvFourCCToString(DWORD code, LPSTR out) {
    for (int i = 0; i < 4; ++i, code >>= 8) {
        const BYTE c = LOBYTE(code);
        out[i] = c >= 32 && c <= 126 ? static_cast<char>(c) : '.';
    }
    out[4] = 0;
}

DWORD QvTextToDWordToken(LPCSTR text, LPCSTR* end) { return ParseDecimal<DWORD>(text, end); }
ULONGLONG QvTextToDWordLongToken(LPCSTR text, LPCSTR* end) { return ParseDecimal<ULONGLONG>(text, end); }
LONG QvTextToLongToken(LPCSTR text, LPCSTR* end) { return ParseSigned<LONG>(text, end); }
LONGLONG QvTextToLongLongToken(LPCSTR text, LPCSTR* end) { return ParseSigned<LONGLONG>(text, end); }
DWORD QvHexToDWordToken(LPCSTR text, LPCSTR* end) { return ParseHex<DWORD>(text, end); }
ULONGLONG QvHexToDWordLongToken(LPCSTR text, LPCSTR* end) { return ParseHex<ULONGLONG>(text, end); }

double QvTextToDoubleToken(LPCSTR text, LPCSTR* end) {
    const PlainNumber number = Normalise(text);
    if (end) *end = number.hasDigits ? number.tokenEnd : number.tokenStart;
    const char* digits = number.text + (number.text[0] == '-');
    double value = 0;
    std::from_chars(digits, digits + std::strlen(digits), value);
    return digits == number.text ? value : -value;
}

DWORD QvTextToDWordTokenEx(LPCSTR text, DWORD fallback, DWORD minimum, DWORD maximum, LPCSTR* end) {
    return ParseUnsignedOr(QvTextToDWordToken, text, fallback, minimum, maximum, end);
}

LONG QvTextToLongTokenEx(LPCSTR text, LONG fallback, LONG minimum, LONG maximum, LPCSTR* end) {
    return ParseSignedOr(QvTextToLongToken, text, fallback, minimum, maximum, end);
}

DWORD QvHexToDWordTokenEx(LPCSTR text, DWORD fallback, DWORD minimum, DWORD maximum, LPCSTR* end) {
    return ParseUnsignedOr(QvHexToDWordToken, text, fallback, minimum, maximum, end);
}

ULONGLONG QvTextToDWordLongTokenEx(LPCSTR text, ULONGLONG fallback, ULONGLONG minimum, ULONGLONG maximum, LPCSTR* end) {
    return ParseUnsignedOr(QvTextToDWordLongToken, text, fallback, minimum, maximum, end);
}

LONGLONG QvTextToLongLongTokenEx(LPCSTR text, LONGLONG fallback, LONGLONG minimum, LONGLONG maximum, LPCSTR* end) {
    return ParseSignedOr(QvTextToLongLongToken, text, fallback, minimum, maximum, end);
}

ULONGLONG QvHexToDWordLongTokenEx(LPCSTR text, ULONGLONG fallback, ULONGLONG minimum, ULONGLONG maximum, LPCSTR* end) {
    return ParseUnsignedOr(QvHexToDWordLongToken, text, fallback, minimum, maximum, end);
}

double QvTextToDoubleTokenEx(LPCSTR text, double fallback, double minimum, double maximum, LPCSTR* end) {
    return ParseSignedOr(QvTextToDoubleToken, text, fallback, minimum, maximum, end);
}

LONGLONG WholePart(double value) {
    if (std::isnan(value)) return 0;
    if (std::fabs(value) < 0x1p63) return static_cast<LONGLONG>(value);
    return value < 0 ? INT64_MIN : INT64_MAX;
}

LPCSTR QvGetLabeledStringFixed(LONG value, LONG decimals, LONG floor, LPCSTR label) {
    if (floor != 0 && value <= floor) return KernelText(StringMinusInfinity);
    return LabelledText(value, decimals, 'z', label);
}

LPCSTR QvGetLabeledStringFloat(float value, LONG decimals, float floor, LPCSTR label) {
    if (floor != 0 && value <= floor) return KernelText(StringMinusInfinity);
    return LabelledText(static_cast<double>(value), decimals, 'f', label);
}

std::string WithOwnDecimals(const std::string& text) {
    std::string own;
    for (const char character : WithPlainDigits(text)) {
        if (character == '.' || character == ',')
            own += Internationals().decimal;
        else
            own += character;
    }
    return own;
}

std::string WithoutThousands(const std::string& text) {
    std::string plain;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const std::size_t digits = std::min(text.find_first_not_of("0123456789", i + 1), text.size()) - i - 1;
        const bool partsThousands = (text[i] == '.' || text[i] == ',') && digits == 3;
        if (!partsThousands) plain += text[i];
    }
    return plain;
}
