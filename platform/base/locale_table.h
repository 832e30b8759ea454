#pragma once

#include <span>
#include <string>

#include "platform/base/locale.h"

/// What a language's users expect. Dates and times are pictures: d, M, y, H, h, m, s and t stand for their parts,
/// texts in quotes for themselves.
struct LocaleRecord {
    LCID id;
    const char* languageCode;  ///< as the environment names it, with the country where that makes a difference
    UINT ansiCodePage, oemCodePage;
    const char* hexId;
    const char *abbreviation, *fullName, *nativeName, *englishName;
    const char *countryCode, *country, *englishCountry;
    const char *decimal, *thousand, *list, *measure;
    const char *shortDate, *longDate, *time, *timeWithoutSeconds;
    const char* days[7];  ///< from Sunday
    const char* months[12];
};

constexpr std::size_t LocaleCount = 16;
/// That of C and POSIX comes first, that of unknown languages last.
std::span<const LocaleRecord, LocaleCount> AllLocales();
const LocaleRecord& UserLocale();
/// Its language and country, also when the table has no row for them.
std::string LocaleOfEnvironment();
/// NULL for an id that the table doesn't hold.
const LocaleRecord* FindLocale(LCID id);
