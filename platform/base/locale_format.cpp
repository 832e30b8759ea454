#include <algorithm>
#include <memory_resource>
#include <string>
#include <string_view>

#include "platform/base/clock.h"
#include "platform/base/locale_table.h"
#include "platform/base/native.h"
#include "platform/base/text.h"
#include "platform/base/text_output.h"

namespace {

constexpr UINT SignThenNumber = 1;
constexpr UINT MostDecimals = 1074;  // that the exact text of a double can have

int RefuseArguments(LPSTR out, int size) {
    if (size > 0) *out = '\0';
    return Fail(ERROR_INVALID_PARAMETER);
}

TextOutput Output(LPSTR out, int size) { return {out, static_cast<std::size_t>(std::max(size, 0))}; }

std::string_view TakeDigits(std::string_view& text) {
    const std::string_view digits = text.substr(0, text.find_first_not_of("0123456789"));
    text.remove_prefix(digits.size());
    return digits;
}

/// The parts of -?digits[.digits].
struct PlainNumber {
    bool negative = false;
    std::string_view whole, fraction;

    /// False for any other text.
    bool Parse(std::string_view text) {
        negative = text.starts_with('-');
        if (negative) text.remove_prefix(1);
        whole = TakeDigits(text);
        if (text.starts_with('.')) {
            text.remove_prefix(1);
            fraction = TakeDigits(text);
            if (fraction.empty()) return false;
        }
        return !whole.empty() && text.empty();
    }
};

/// Adds one to the last digit. The first digit is a 0 that takes the last carry.
void Raise(std::pmr::string& digits) {
    auto digit = digits.rbegin();
    for (; *digit == '9'; ++digit) *digit = '0';
    ++*digit;
}

std::size_t CountOfSame(std::string_view picture) {
    return std::min(picture.find_first_not_of(picture.front()), picture.size());
}

void AppendPadded(TextOutput& out, int number, std::size_t digits) {
    if (digits > 1 && number < 10) out.Append('0');
    out.Append(std::to_string(number));
}

void AppendPart(TextOutput& out, char kind, std::size_t count, const LocaleRecord& locale, const SYSTEMTIME& when) {
    switch (kind) {
        case 'd':
            return count == 4 ? out.Append(locale.days[when.wDayOfWeek]) : AppendPadded(out, when.wDay, count);
        case 'M':
            return count == 4 ? out.Append(locale.months[when.wMonth - 1]) : AppendPadded(out, when.wMonth, count);
        case 'y':
            return out.Append(std::to_string(when.wYear));
        case 'H':
            return AppendPadded(out, when.wHour, count);
        case 'h':
            return AppendPadded(out, (when.wHour + 11) % 12 + 1, count);
        case 'm':
            return AppendPadded(out, when.wMinute, count);
        case 's':
            return AppendPadded(out, when.wSecond, count);
        case 't':
            return out.Append(when.wHour < 12 ? "AM" : "PM");
        default:
            return out.Fill(count, kind);
    }
}

int FormatPicture(std::string_view picture, const LocaleRecord& locale, const SYSTEMTIME& when, LPSTR out, int size) {
    TextOutput text = Output(out, size);
    while (!picture.empty()) {
        std::size_t length;
        if (picture.front() == '\'') {
            length = picture.find('\'', 1) + 1;
            text.Append(picture.substr(1, length - 2));
        } else {
            length = CountOfSame(picture);
            AppendPart(text, picture.front(), length, locale, when);
        }
        picture.remove_prefix(length);
    }
    return text.FinishWhole();
}

SYSTEMTIME Now() {
    SYSTEMTIME now;
    GetLocalTime(&now);
    return now;
}

/// Finds the true day of the week. False when there is no such date.
bool CompleteDate(SYSTEMTIME* date) {
    FILETIME time;
    return SystemTimeToFileTime(date, &time) && FileTimeToSystemTime(&time, date);
}

}  // namespace

int GetNumberFormat(LCID id, DWORD, LPCSTR value, const NUMBERFMT* format, LPSTR out, int size) {
    PlainNumber number;
    if (!FindLocale(id) || !value || !number.Parse(value) || !format || format->NumDigits > MostDecimals ||
        format->NegativeOrder != SignThenNumber)
        return RefuseArguments(out, size);

    std::byte room[256];  // numbers of usual length need no heap
    std::pmr::monotonic_buffer_resource memory(room, sizeof room);
    std::pmr::string digits(&memory);
    const std::size_t decimals = format->NumDigits;
    digits.reserve(1 + number.whole.size() + decimals);
    digits += '0';
    digits += number.whole;
    digits += number.fraction.substr(0, decimals);
    digits.resize(1 + number.whole.size() + decimals, '0');
    if (number.fraction.size() > decimals && number.fraction[decimals] >= '5') Raise(digits);

    const std::size_t firstDigit = digits.find_first_not_of('0');
    const std::size_t pointAt = digits.size() - decimals;
    const std::size_t start = std::min(firstDigit, pointAt);
    TextOutput text = Output(out, size);
    if (number.negative && firstDigit != digits.npos) text.Append('-');
    if (start == pointAt && (format->LeadingZero || decimals == 0)) text.Append('0');
    for (std::size_t i = start; i < pointAt; ++i) {
        if (i > start && format->Grouping > 0 && (pointAt - i) % format->Grouping == 0)
            text.Append(format->lpThousandSep);
        text.Append(digits[i]);
    }
    if (decimals > 0) {
        text.Append(format->lpDecimalSep);
        text.Append(std::string_view(digits).substr(pointAt));
    }
    return text.FinishWhole();
}

int GetDateFormat(LCID id, DWORD flags, const SYSTEMTIME* date, LPCSTR format, LPSTR out, int size) {
    const LocaleRecord* locale = FindLocale(id);
    SYSTEMTIME when = date ? *date : Now();
    if (!locale || format || !CompleteDate(&when)) return RefuseArguments(out, size);
    return FormatPicture(flags & DATE_LONGDATE ? locale->longDate : locale->shortDate, *locale, when, out, size);
}

int GetTimeFormat(LCID id, DWORD flags, const SYSTEMTIME* time, LPCSTR format, LPSTR out, int size) {
    const LocaleRecord* locale = FindLocale(id);
    const SYSTEMTIME when = time ? *time : Now();
    if (!locale || format || when.wHour > 23 || when.wMinute > 59 || when.wSecond > 59)
        return RefuseArguments(out, size);
    return FormatPicture(flags & TIME_NOSECONDS ? locale->timeWithoutSeconds : locale->time, *locale, when, out, size);
}
