#pragma once

#include <cstdarg>
#include <string>
#include <string_view>

#include "platform/base/types.h"

// The ANSI code page is UTF-8. Texts are stepped through and cut by whole characters only.

constexpr UINT CP_ACP = 0;
constexpr UINT CP_OEMCP = 1;
constexpr UINT CP_UTF8 = 65001;
constexpr DWORD MB_PRECOMPOSED = 1;
constexpr DWORD WC_COMPOSITECHECK = 0x200;

/// 1252 for every locale but the East Asian ones. It says nothing about how texts are encoded.
UINT GetACP();

// Stepping. CharNext stays on the terminator, CharPrev on the start.
char* CharPrev(const char* start, const char* current);
/// The character at the start of a text and its length in bytes; an invalid byte counts as one character, U+FFFD.
char32_t DecodeCharacter(const char* text, int* length = nullptr);
std::size_t EncodeCharacter(char32_t character, char* out);
/// Not the no-break spaces: they stand inside numbers and belong to them.
bool IsSpaceCharacter(char32_t character);
constexpr bool IsDigitCharacter(char32_t character) { return character >= '0' && character <= '9'; }
const char* SkipSpace(const char* text);
/// Every digit of another script, as keyboards and input methods for it type them, as the one from '0' to '9'.
std::string WithPlainDigits(std::string_view text);
char32_t UpperCaseCharacter(char32_t character);
char32_t LowerCaseCharacter(char32_t character);

/// The longest start of the text that has at most `limit` bytes and ends between characters.
std::size_t CutAtCharacter(std::string_view text, std::size_t limit);

int lstrlen(LPCSTR text);
/// Copies at most size - 1 bytes, whole characters, and always terminates.
LPSTR lstrcpyn(LPSTR out, LPCSTR text, int size);
LPWSTR lstrcpynW(LPWSTR out, LPCWSTR text, int size);
LPSTR lstrcpy(LPSTR out, LPCSTR text);
LPSTR lstrcat(LPSTR out, LPCSTR text);
// Linguistic order. Only identical texts are equal for lstrcmp, only texts that differ in case for lstrcmpi.
int lstrcmp(LPCSTR a, LPCSTR b);
int lstrcmpi(LPCSTR a, LPCSTR b);
/// Equal without case, by Unicode's simple folding: what keys, classes, extensions and names go by.
bool EqualNoCase(std::string_view a, std::string_view b);
/// The form under which EqualNoCase texts are identical.
std::string FoldCase(std::string_view text);

std::u16string ToWide(std::string_view text);
std::string FromWide(std::u16string_view text);

bool IsValidUtf8(std::string_view text);
/// Bytes from outside: valid UTF-8 as it is, anything else read as Windows-1252 as a whole.
std::string TextFromOutside(std::string_view bytes);
/// All of a text file, without the byte-order mark that some programs begin it with.
std::string TextOfFile(std::string_view bytes);
/// From the OEM code page of the user's locale (437, 850 or 932).
std::string TextFromOem(std::string_view bytes);

/// At most 1024 bytes with the terminator.
int wsprintf(LPSTR out, LPCSTR format, ...) __attribute__((format(printf, 2, 3)));
/// The C library's formatter with the program's widths: `l` 32, `h` 16, `I64` 64 bits, and a point in every number.
/// Cuts at whole characters, terminates, and gives the length of the full result.
int FormatBounded(char* out, std::size_t size, const char* format, ...);
int FormatBoundedV(char* out, std::size_t size, const char* format, va_list arguments);
/// sscanf with the program's widths.
int ScanText(const char* text, const char* format, ...);

constexpr DWORD FORMAT_MESSAGE_FROM_STRING = 0x0400;
/// Puts the texts of `arguments` in place of %1 to %99; %n is a line end, %% a percent sign. The length, or 0 when
/// the room is too small.
DWORD FormatMessage(DWORD flags, const void* source, DWORD message, DWORD language, LPSTR out, DWORD size,
                    va_list* arguments);
