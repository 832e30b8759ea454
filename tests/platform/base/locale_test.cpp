#include "platform/base/locale.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <string>
#include <vector>

#include "platform/base/text.h"

namespace {

constexpr LCID English = 0x409, British = 0x809, German = 0x407, French = 0x40C, Spanish = 0x40A, Italian = 0x410,
               Japanese = 0x411;

std::string Info(LCID locale, LCTYPE type) {
    char text[64];
    const int count = GetLocaleInfo(locale, type, text, sizeof text);
    return count > 0 ? std::string(text, static_cast<std::size_t>(count) - 1) : "(none)";
}

/// Sets variables of the environment and puts them back.
class Environment {
public:
    explicit Environment(const std::vector<std::pair<const char*, const char*>>& values) {
        for (const char* name : Names) {
            const char* old = std::getenv(name);
            old_.emplace_back(old ? old : "");
            unsetenv(name);
        }
        for (const auto& [name, value] : values) setenv(name, value, 1);
        SetUserLocale(0);
    }
    ~Environment() {
        for (std::size_t i = 0; i < old_.size(); ++i) setenv(Names[i], old_[i].c_str(), 1);
        SetUserLocale(0);
    }

private:
    static constexpr const char* Names[] = {"LC_ALL", "LC_NUMERIC", "LANG"};
    std::vector<std::string> old_;
};

}  // namespace

TEST(Locale, ComesFromTheEnvironment) {
    const struct {
        std::vector<std::pair<const char*, const char*>> environment;
        LCID locale;
    } cases[] = {{{}, English},
                 {{{"LANG", "C.UTF-8"}}, English},
                 {{{"LC_ALL", "POSIX"}, {"LANG", "de_DE"}}, English},
                 {{{"LANG", "de_AT.UTF-8"}}, German},
                 {{{"LC_ALL", ""}, {"LC_NUMERIC", "ja_JP.UTF-8"}, {"LANG", "it_IT"}}, Japanese},
                 {{{"LANG", "fr"}}, French},
                 {{{"LANG", "en_US.UTF-8"}}, English},
                 {{{"LANG", "en_GB.UTF-8"}}, British}};
    for (const auto& [environment, locale] : cases) {
        const Environment set(environment);
        EXPECT_EQ(GetUserDefaultLCID(), locale);
        SetUserLocale(Italian);
        EXPECT_EQ(GetUserDefaultLCID(), Italian);
        EXPECT_EQ(Info(LOCALE_USER_DEFAULT, LOCALE_SABBREVLANGNAME), "ITA");
    }
}

TEST(Locale, OrdersNamesAlsoWithoutFormatsOfItsOwn) {
    const Environment set(std::vector<std::pair<const char*, const char*>>{{"LANG", "cs_CZ.UTF-8"}});
    const char* const sorted[] = {"cesta", "čáp", "hora", "Chata", "chyba", "řeka"};
    for (std::size_t i = 1; i < std::size(sorted); ++i) EXPECT_LT(lstrcmpi(sorted[i - 1], sorted[i]), 0) << sorted[i];
}

TEST(Locale, TellsWhatUsersExpect) {
    EXPECT_EQ(Info(German, LOCALE_SDECIMAL) + Info(German, LOCALE_STHOUSAND) + Info(German, LOCALE_SLIST), ",.;");
    EXPECT_EQ(Info(English, LOCALE_SDECIMAL) + Info(English, LOCALE_STHOUSAND) + Info(English, LOCALE_SLIST), ".,,");
    EXPECT_EQ(Info(French, LOCALE_STHOUSAND), "\u00A0");
    EXPECT_EQ(Info(Japanese, LOCALE_SNATIVELANGNAME), "日本語");
    EXPECT_EQ(Info(0xC0A, LOCALE_SABBREVLANGNAME), Info(Spanish, LOCALE_SABBREVLANGNAME));
    EXPECT_EQ(Info(0x813, LOCALE_SDECIMAL), "(none)");
    char small[3];
    EXPECT_EQ(GetLocaleInfo(German, LOCALE_SABBREVLANGNAME, nullptr, 0), 4);
    EXPECT_EQ(GetLocaleInfo(German, LOCALE_SABBREVLANGNAME, small, sizeof small), 0);
}

TEST(Locale, HasNoEmptyText) {
    static int count;
    count = 0;
    EnumSystemLocales(
        [](LPSTR digits) -> BOOL {
            const auto locale = static_cast<LCID>(std::strtoul(digits, nullptr, 16));
            EXPECT_EQ(std::string(digits).size(), 8u);
            EXPECT_TRUE(IsValidLocale(locale, LCID_INSTALLED));
            for (const LCTYPE type :
                 {LOCALE_ILANGUAGE, LOCALE_SLANGUAGE, LOCALE_SABBREVLANGNAME, LOCALE_SNATIVELANGNAME, LOCALE_ICOUNTRY,
                  LOCALE_SCOUNTRY, LOCALE_SLIST, LOCALE_IMEASURE, LOCALE_SDECIMAL, LOCALE_STHOUSAND, LOCALE_SGROUPING,
                  LOCALE_IDIGITS, LOCALE_ILZERO, LOCALE_STIME, LOCALE_SNEGATIVESIGN, LOCALE_SENGLANGUAGE,
                  LOCALE_SENGCOUNTRY})
                EXPECT_GT(GetLocaleInfo(locale, type, nullptr, 0), 1) << locale << " " << type;
            return ++count > 0;
        },
        LCID_INSTALLED);
    EXPECT_GE(count, 7);
    EXPECT_FALSE(IsValidLocale(0x813, LCID_INSTALLED));
}

TEST(NumberFormat, GroupsAndRounds) {
    const struct {
        const char* value;
        UINT digits, grouping;
        const char* text;
    } cases[] = {
        {"1234567", 0, 3, "1.234.567"},
        {"-1234.565", 2, 3, "-1.234,57"},
        {"-999.995", 2, 3, "-1.000,00"},
        {"123.4", 3, 0, "123,400"},
        {"0.5", 1, 3, "0,5"},
        {"0", 0, 3, "0"},
        {"-0.04", 1, 3, "0,0"},
        {"0012", 0, 3, "12"},
        {"123456789012345678901234567890", 0, 3, "123.456.789.012.345.678.901.234.567.890"},
        {"", 0, 3, nullptr},
        {"1.", 0, 3, nullptr},
        {".5", 0, 3, nullptr},
        {"+1", 0, 3, nullptr},
        {"1e3", 0, 3, nullptr},
        {"1,5", 0, 3, nullptr},
    };
    for (const auto& [value, digits, grouping, text] : cases) {
        const NUMBERFMT format{digits, 1, grouping, ",", ".", 1};
        char out[64];
        const int count = GetNumberFormat(LOCALE_USER_DEFAULT, 0, value, &format, out, sizeof out);
        EXPECT_EQ(count, text ? static_cast<int>(std::string(text).size()) + 1 : 0) << value;
        EXPECT_STREQ(out, text ? text : "") << value;
        EXPECT_EQ(GetNumberFormat(LOCALE_USER_DEFAULT, 0, value, &format, out, std::max(count - 1, 1)), 0) << value;
    }
}

TEST(DateFormat, IsTheFamiliarOne) {
    const SYSTEMTIME when{2024, 2, 0, 29, 0, 5, 9, 0};  // a Thursday, whatever the record says
    const struct {
        LCID locale;
        const char *shortDate, *longDate, *time, *timeWithoutSeconds;
    } cases[] = {
        {English, "2/29/2024", "Thursday, February 29, 2024", "12:05:09 AM", "12:05 AM"},
        {British, "29/02/2024", "29 February 2024", "00:05:09", "00:05"},
        {German, "29.02.2024", "Donnerstag, 29. Februar 2024", "00:05:09", "00:05"},
        {French, "29/02/2024", "jeudi 29 février 2024", "00:05:09", "00:05"},
        {Spanish, "29/02/2024", "jueves, 29 de febrero de 2024", "0:05:09", "0:05"},
        {Italian, "29/02/2024", "giovedì 29 febbraio 2024", "00:05:09", "00:05"},
        {Japanese, "2024/02/29", "2024年2月29日", "0:05:09", "0:05"},
    };
    for (const auto& [locale, shortDate, longDate, time, timeWithoutSeconds] : cases) {
        char out[64];
        GetDateFormat(locale, DATE_SHORTDATE, &when, nullptr, out, sizeof out);
        EXPECT_STREQ(out, shortDate);
        GetDateFormat(locale, DATE_LONGDATE, &when, nullptr, out, sizeof out);
        EXPECT_STREQ(out, longDate);
        GetTimeFormat(locale, 0, &when, nullptr, out, sizeof out);
        EXPECT_STREQ(out, time);
        GetTimeFormat(locale, TIME_NOSECONDS, &when, nullptr, out, sizeof out);
        EXPECT_STREQ(out, timeWithoutSeconds);
    }
    char out[64];
    for (const char* language : {"nl_NL.UTF-8", "sv_SE", "en_DK.UTF-8"}) {
        const Environment set(std::vector<std::pair<const char*, const char*>>{{"LANG", language}});
        GetDateFormat(LOCALE_USER_DEFAULT, DATE_SHORTDATE, &when, nullptr, out, sizeof out);
        EXPECT_STREQ(out, "2024-02-29") << language;
    }
    const SYSTEMTIME never{2023, 2, 0, 29, 0, 0, 0, 0};
    EXPECT_EQ(GetDateFormat(English, DATE_SHORTDATE, &never, nullptr, out, sizeof out), 0);
}
