#include "platform/base/locale.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <string>
#include <string_view>

#include "platform/base/locale_table.h"
#include "platform/base/native.h"
#include "platform/base/text.h"
#include "platform/base/text_output.h"

namespace {

constexpr LCID Spanish = 0x40A;
constexpr LCID SpanishModernSort = 0xC0A;  // answers alike

const LocaleRecord& FromEnvironment() {
    const std::string name = LocaleOfEnvironment();
    if (name.empty() || name == "C" || name == "POSIX" || name == "en") return AllLocales().front();
    const std::string language = name.substr(0, name.find('_'));
    for (const LocaleRecord& locale : AllLocales())
        if (name == locale.languageCode || language == locale.languageCode) return locale;
    return AllLocales().back();
}

std::atomic<const LocaleRecord*> userLocale = nullptr;
std::atomic<LANGID> interfaceLanguage = 0;

const char* Text(const LocaleRecord& locale, LCTYPE type) {
    switch (type) {
        case LOCALE_ILANGUAGE:
            return locale.hexId;
        case LOCALE_SLANGUAGE:
            return locale.fullName;
        case LOCALE_SABBREVLANGNAME:
            return locale.abbreviation;
        case LOCALE_SNATIVELANGNAME:
            return locale.nativeName;
        case LOCALE_SENGLANGUAGE:
            return locale.englishName;
        case LOCALE_ICOUNTRY:
            return locale.countryCode;
        case LOCALE_SCOUNTRY:
            return locale.country;
        case LOCALE_SENGCOUNTRY:
            return locale.englishCountry;
        case LOCALE_SLIST:
            return locale.list;
        case LOCALE_IMEASURE:
            return locale.measure;
        case LOCALE_SDECIMAL:
            return locale.decimal;
        case LOCALE_STHOUSAND:
            return locale.thousand;
        case LOCALE_SGROUPING:
            return "3;0";
        case LOCALE_IDIGITS:
            return "2";
        case LOCALE_ILZERO:
            return "1";
        case LOCALE_STIME:
            return ":";
        case LOCALE_SNEGATIVESIGN:
            return "-";
        default:
            return nullptr;
    }
}

}  // namespace

std::string LocaleOfEnvironment() {
    for (const char* variable : {"LC_ALL", "LC_NUMERIC", "LANG"})
        if (const char* value = std::getenv(variable); value && *value)
            return std::string(value, std::strcspn(value, ".@"));
    return {};
}

const LocaleRecord& UserLocale() {
    const LocaleRecord* locale = userLocale.load(std::memory_order_relaxed);
    if (!locale) userLocale = locale = &FromEnvironment();
    return *locale;
}

const LocaleRecord* FindLocale(LCID id) {
    if (id == 0 || id == LOCALE_USER_DEFAULT) return &UserLocale();
    if (id == LOCALE_SYSTEM_DEFAULT) return &FromEnvironment();
    if (id == SpanishModernSort) id = Spanish;
    for (const LocaleRecord& locale : AllLocales())
        if (locale.id == id) return &locale;
    return nullptr;
}

LCID GetUserDefaultLCID() { return UserLocale().id; }

LCID GetSystemDefaultLCID() { return FromEnvironment().id; }

LANGID GetUserDefaultLangID() { return LANGIDFROMLCID(GetUserDefaultLCID()); }

LANGID GetInterfaceLanguage() {
    const LANGID language = interfaceLanguage;
    return language ? language : GetUserDefaultLangID();
}

void SetInterfaceLanguage(LANGID language) { interfaceLanguage = language; }

void SetUserLocale(LCID locale) { userLocale = locale ? FindLocale(locale) : nullptr; }

UINT GetACP() { return UserLocale().ansiCodePage; }

int GetLocaleInfo(LCID id, LCTYPE type, LPSTR out, int size) {
    const LocaleRecord* locale = FindLocale(id);
    const char* text = locale ? Text(*locale, type) : nullptr;
    if (!text) {
        if (size > 0) *out = '\0';
        return Fail(ERROR_INVALID_PARAMETER);
    }
    TextOutput answer(out, static_cast<std::size_t>(std::max(size, 0)));
    answer.Append(text);
    return answer.FinishWhole();
}

BOOL IsValidLocale(LCID id, DWORD) { return id != 0 && FindLocale(id) != nullptr; }

BOOL EnumSystemLocales(BOOL (*callback)(LPSTR), DWORD) {
    for (const LocaleRecord& locale : AllLocales()) {
        char digits[9];
        FormatBounded(digits, sizeof digits, "%08X", locale.id);
        if (!callback(digits)) break;
    }
    return TRUE;
}
