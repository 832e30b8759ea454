#pragma once

#include <string>

#include "platform/base/types.h"

// Numbers as people write them at home, both ways.

extern "C" {
LONG QvFormatNumber(LPCSTR number, LPSTR out, LONG size);
LONG QvFormatDecimalNumber(LPCSTR number, LPSTR out, LONG size);
LONG QvFormatGroupDecimalNumber(LPCSTR number, LPSTR out, LONG size, LONG decimals);
LONG QvLongToText(LONG value, LPSTR out, BOOL group);
LONG QvDWordToText(DWORD value, LPSTR out, BOOL group);
LONG QvLongLongToText(LONGLONG value, LPSTR out, BOOL group);
LONG QvDWordLongToText(DWORD low, DWORD high, LPSTR out, BOOL group);
LONG QvDoubleToText(LPSTR out, double value, LONG decimals, BOOL group);
void QvFourCCToString(DWORD code, LPSTR out);

DWORD QvTextToDWordToken(LPCSTR text, LPCSTR* end);
ULONGLONG QvTextToDWordLongToken(LPCSTR text, LPCSTR* end);
LONG QvTextToLongToken(LPCSTR text, LPCSTR* end);
LONGLONG QvTextToLongLongToken(LPCSTR text, LPCSTR* end);
double QvTextToDoubleToken(LPCSTR text, LPCSTR* end);
DWORD QvHexToDWordToken(LPCSTR text, LPCSTR* end);
ULONGLONG QvHexToDWordLongToken(LPCSTR text, LPCSTR* end);

DWORD QvTextToDWordTokenEx(LPCSTR text, DWORD fallback, DWORD minimum, DWORD maximum, LPCSTR* end);
LONG QvTextToLongTokenEx(LPCSTR text, LONG fallback, LONG minimum, LONG maximum, LPCSTR* end);
DWORD QvHexToDWordTokenEx(LPCSTR text, DWORD fallback, DWORD minimum, DWORD maximum, LPCSTR* end);
ULONGLONG QvTextToDWordLongTokenEx(LPCSTR text, ULONGLONG fallback, ULONGLONG minimum, ULONGLONG maximum, LPCSTR* end);
LONGLONG QvTextToLongLongTokenEx(LPCSTR text, LONGLONG fallback, LONGLONG minimum, LONGLONG maximum, LPCSTR* end);
ULONGLONG QvHexToDWordLongTokenEx(LPCSTR text, ULONGLONG fallback, ULONGLONG minimum, ULONGLONG maximum, LPCSTR* end);
double QvTextToDoubleTokenEx(LPCSTR text, double fallback, double minimum, double maximum, LPCSTR* end);

// Level texts such as "-3.5dB", from the kernel's ring buffer.
LPCSTR QvGetLabeledStringFixed(LONG value, LONG decimals, LONG floor, LPCSTR label);
LPCSTR QvGetLabeledStringFloat(float value, LONG decimals, float floor, LPCSTR label);
}

/// Without its decimals. What no integer can hold becomes the nearest one that there is, and no number becomes 0.
LONGLONG WholePart(double value);
/// For fields whose numbers are too small for thousands: people type '.' or ',' for the decimals there, whatever their
/// language. Both become the user's own separator.
std::string WithOwnDecimals(const std::string& text);
/// For larger numbers: there '.' and ',' part thousands where three digits follow, and begin the decimals elsewhere.
std::string WithoutThousands(const std::string& text);
