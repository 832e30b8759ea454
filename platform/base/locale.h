#pragma once

#include "platform/base/types.h"

// One table of locales. No separator in it is ever empty.

using LCTYPE = DWORD;

constexpr LCID LOCALE_SYSTEM_DEFAULT = 0x0800;
constexpr LCID LOCALE_USER_DEFAULT = 0x0400;

constexpr LCTYPE LOCALE_ILANGUAGE = 0x0001;
constexpr LCTYPE LOCALE_SLANGUAGE = 0x0002;
constexpr LCTYPE LOCALE_SABBREVLANGNAME = 0x0003;
constexpr LCTYPE LOCALE_SNATIVELANGNAME = 0x0004;
constexpr LCTYPE LOCALE_ICOUNTRY = 0x0005;
constexpr LCTYPE LOCALE_SCOUNTRY = 0x0006;
constexpr LCTYPE LOCALE_SLIST = 0x000C;
constexpr LCTYPE LOCALE_IMEASURE = 0x000D;
constexpr LCTYPE LOCALE_SDECIMAL = 0x000E;
constexpr LCTYPE LOCALE_STHOUSAND = 0x000F;
constexpr LCTYPE LOCALE_SGROUPING = 0x0010;
constexpr LCTYPE LOCALE_IDIGITS = 0x0011;
constexpr LCTYPE LOCALE_ILZERO = 0x0012;
constexpr LCTYPE LOCALE_STIME = 0x001E;
constexpr LCTYPE LOCALE_SNEGATIVESIGN = 0x0051;
constexpr LCTYPE LOCALE_SENGLANGUAGE = 0x1001;
constexpr LCTYPE LOCALE_SENGCOUNTRY = 0x1002;

constexpr WORD LANG_NEUTRAL = 0x00;
constexpr WORD LANG_GERMAN = 0x07;
constexpr WORD LANG_ENGLISH = 0x09;
constexpr WORD LANG_SPANISH = 0x0A;
constexpr WORD LANG_FRENCH = 0x0C;
constexpr WORD LANG_ITALIAN = 0x10;
constexpr WORD LANG_JAPANESE = 0x11;
constexpr WORD SUBLANG_DEFAULT = 0x01;
constexpr LANGID MAKELANGID(WORD primary, WORD sub) { return static_cast<LANGID>(sub << 10 | primary); }
constexpr WORD PRIMARYLANGID(LANGID language) { return language & 0x3FF; }
constexpr LANGID LANGIDFROMLCID(LCID locale) { return static_cast<LANGID>(locale); }

LCID GetUserDefaultLCID();
LCID GetSystemDefaultLCID();
LANGID GetUserDefaultLangID();
/// The language of the layer's own texts: that of the program, which may not speak the user's. 0, as at first, stands
/// for the user's.
LANGID GetInterfaceLanguage();
void SetInterfaceLanguage(LANGID language);
/// What the environment says holds until this is called; 0 goes back to the environment.
void SetUserLocale(LCID locale);

/// The count of bytes with the terminator; 0 for an unknown locale or type, or when the room is too small.
int GetLocaleInfo(LCID locale, LCTYPE type, LPSTR out, int size);

constexpr DWORD LCID_INSTALLED = 1;
constexpr DWORD LCID_SUPPORTED = 2;
BOOL IsValidLocale(LCID locale, DWORD flags);
/// Calls back with 8 hexadecimal digits for each locale until the answer is FALSE.
BOOL EnumSystemLocales(BOOL (*callback)(LPSTR), DWORD flags);

struct NUMBERFMT {
    UINT NumDigits;
    UINT LeadingZero;
    UINT Grouping;
    LPCSTR lpDecimalSep;
    LPCSTR lpThousandSep;
    UINT NegativeOrder;
};
/// Takes only -?digits[.digits]; anything else, or too little room, gives 0.
int GetNumberFormat(LCID locale, DWORD flags, LPCSTR value, const NUMBERFMT* format, LPSTR out, int size);

// The familiar forms of the locale; `format` is NULL. Without a moment they take the present one.
constexpr DWORD DATE_SHORTDATE = 1;
constexpr DWORD DATE_LONGDATE = 2;
constexpr DWORD TIME_NOSECONDS = 2;
int GetDateFormat(LCID locale, DWORD flags, const SYSTEMTIME* date, LPCSTR format, LPSTR out, int size);
int GetTimeFormat(LCID locale, DWORD flags, const SYSTEMTIME* time, LPCSTR format, LPSTR out, int size);
