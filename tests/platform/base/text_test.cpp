#include "platform/base/text.h"

#include <gtest/gtest.h>
#include <sys/mman.h>

#include <algorithm>
#include <string>
#include <vector>

#include "platform/base/locale.h"

namespace {

using namespace std::string_literals;

std::string Format(const char* format, auto... arguments) {
    std::string text(2000, '#');
    text.resize(static_cast<std::size_t>(FormatBounded(text.data(), text.size(), format, arguments...)));
    return text;
}

int SignOf(int value) { return (value > 0) - (value < 0); }

}  // namespace

TEST(Characters, StepsAgreeInBothDirections) {
    // Characters of one to four bytes, and bytes that belong to none: a stray one, a cut one, an overlong one.
    const std::string text = "aß€\U0001F600\x84z\xE2\x82,\xC0\x80\xFF"s;
    const std::vector<int> lengths{1, 2, 3, 4, 1, 1, 1, 1, 1, 1, 1, 1};
    std::vector<const char*> stops{text.c_str()};
    for (const int length : lengths) {
        int decoded;
        DecodeCharacter(stops.back(), &decoded);
        EXPECT_EQ(decoded, length);
        stops.push_back(stops.back() + length);
    }
    EXPECT_EQ(stops.back(), text.c_str() + text.size());
    for (std::size_t i = stops.size() - 1; i > 0; --i) EXPECT_EQ(CharPrev(stops[0], stops[i]), stops[i - 1]) << i;
    EXPECT_EQ(CharPrev(stops[0], stops[0]), stops[0]);
}

TEST(Characters, CopiesNeverTearOne) {
    const std::string text = "aß€\U0001F600z";
    const std::string kept[] = {"",   "a", "a", "aß", "aß", "aß", "aß€", "aß€", "aß€", "aß€", "aß€\U0001F600",
                                text, text};
    for (std::size_t room = 0; room < std::size(kept); ++room) {
        std::string out(room + 1, '#');
        EXPECT_EQ(std::string(lstrcpyn(out.data(), text.c_str(), static_cast<int>(room) + 1)), kept[room]) << room;
        EXPECT_EQ(CutAtCharacter(text, room), kept[room].size());
        EXPECT_EQ(FormatBounded(out.data(), room + 1, "%s", text.c_str()), 11);
        EXPECT_EQ(std::string(out.c_str()), kept[room]);
    }
    WCHAR wide[3];
    EXPECT_EQ(std::u16string(lstrcpynW(wide, u"a\U0001F600", 3)), u"a");
}

TEST(Order, IsWhatPeopleExpect) {
    SetUserLocale(0x407);
    const std::vector<std::string> sorted{"", " x", "1", "10", "2", "a", "A", "ä", "Ä", "ab", "Ab", "b", "côte", "Zug"};
    for (std::size_t i = 0; i < sorted.size(); ++i)
        for (std::size_t j = 0; j < sorted.size(); ++j)
            EXPECT_EQ(SignOf(lstrcmp(sorted[i].c_str(), sorted[j].c_str())), SignOf(int(i) - int(j)))
                << sorted[i] << " / " << sorted[j];
    const struct {
        const char *a, *b;
        int order;
    } cases[] = {{"README", "readme", 0}, {"ÄRGER", "ärger", 0}, {"b", "C", -1}, {"B", "a", 1},
                 {"Ärger", "Arger", 1},   {"Ａ", "a", 1},        {"ſ", "S", 0},  {"a\u0301b", "ác", -1}};
    for (const auto& [a, b, order] : cases) {
        EXPECT_EQ(lstrcmpi(a, b), order) << a << " / " << b;
        EXPECT_EQ(lstrcmpi(b, a), -order) << a << " / " << b;
    }
    SetUserLocale(0x40A);
    EXPECT_LT(lstrcmpi("nz", "ña"), 0) << "a letter of its own in Spanish";
    SetUserLocale(0);
}

TEST(Order, IsTotal) {
    // Short texts over characters that collators treat in special ways: ignorable ones, accents, variants of width.
    const std::string characters[] = {"a", "A", "b", "-", "\x01", "\u0301", "á", "ａ", "\xE9", "ß", "s"};
    std::vector<std::string> texts{""};
    for (const std::string& first : characters) {
        texts.push_back(first);
        for (const std::string& second : characters) texts.push_back(first + second);
    }
    for (const auto compare : {lstrcmp, lstrcmpi}) {
        std::vector<std::string> sorted = texts;
        std::sort(sorted.begin(), sorted.end(),
                  [&](const auto& a, const auto& b) { return compare(a.c_str(), b.c_str()) < 0; });
        for (std::size_t i = 0; i < sorted.size(); ++i)
            for (std::size_t j = i; j < sorted.size(); ++j) {
                const int order = compare(sorted[i].c_str(), sorted[j].c_str());
                const bool equal = compare == lstrcmp ? sorted[i] == sorted[j] : EqualNoCase(sorted[i], sorted[j]);
                ASSERT_EQ(order, equal ? 0 : -1) << testing::PrintToString(sorted[i]) << " / " << sorted[j];
                ASSERT_EQ(compare(sorted[j].c_str(), sorted[i].c_str()), -order);
                ASSERT_EQ(EqualNoCase(sorted[i], sorted[j]), FoldCase(sorted[i]) == FoldCase(sorted[j]));
            }
    }
}

TEST(Order, ReadsNothingBehindTheLastPage) {
    constexpr std::size_t PageSize = 64 * 1024;  // whole pages on ARM machines as well
    auto* pages =
        static_cast<char*>(mmap(nullptr, 2 * PageSize, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANON, -1, 0));
    mprotect(pages + PageSize, PageSize, PROT_NONE);
    const std::string text = "A name that is longer than one block.wav";
    for (std::size_t length = 0; length <= text.size(); ++length) {
        char* atEnd = pages + PageSize - length - 1;
        lstrcpy(atEnd, text.substr(0, length).c_str());
        EXPECT_EQ(lstrcmpi(atEnd, text.substr(0, length).c_str()), 0);
        EXPECT_EQ(lstrcmpi((text + "x").c_str(), atEnd), 1);
    }
    munmap(pages, 2 * PageSize);
}

TEST(Conversion, MarksHalfPairs) { EXPECT_EQ(FromWide(u"a\xD83Dz"), "a\uFFFDz"); }

TEST(Conversion, ReadsWhatIsNoUtf8AsWesternAsAWhole) {
    EXPECT_EQ(TextFromOutside("Stück €"), "Stück €");
    EXPECT_EQ(TextFromOutside("St\xFC"s + "ck \x80 \x81 \xC3\xBC"), "Stück € \u0081 Ã¼");
    EXPECT_EQ(ToWide("\xFC\x80"), u"ü€");
}

TEST(Conversion, KnowsTheCodePages) {
    const struct {
        LCID locale;
        const char *oem, *text;
    } cases[] = {{0x409, "\x9B\x81\\", "¢ü\\"}, {0x407, "\x9B\x81\\", "øü\\"}, {0x411, "\x93\xFA\x96{\\", "日本\\"}};
    for (const auto& [locale, oem, text] : cases) {
        SetUserLocale(locale);
        EXPECT_EQ(TextFromOem(oem), text);
        EXPECT_EQ(GetACP(), locale == 0x411 ? 932u : 1252u);
    }
    SetUserLocale(0);
}

TEST(Format, HasTheProgramsWidths) {
    EXPECT_EQ(Format("%ld|%lu|%.08lX|%04hX", -1, 4'000'000'000u, 0xABCu, 0x12345), "-1|4000000000|00000ABC|2345");
    EXPECT_EQ(Format("%I64d|%I64X|%lld|%d", -5'000'000'000ll, ~0ull, 1ll << 40, 7),
              "-5000000000|FFFFFFFFFFFFFFFF|1099511627776|7");
    EXPECT_EQ(Format("%+05d|%-5u|%#x|%*d|%c%%", 42, 7u, 255, -4, 9, 'x'), "+0042|7    |0xff|9   |x%");
    EXPECT_EQ(Format("%6s|%-6s|%.4s|%s", "€", "ab", "a€€", "tail"), "   €|ab    |a€|tail");
    EXPECT_EQ(Format("100% sure, %"), "100% sure, %") << "no conversion";
    EXPECT_EQ(Format("%.2f|%g|%e", 2.5, 0.1, 1e100), "2.50|0.1|1.000000e+100");
    EXPECT_EQ(Format("%f", 1e300).size(), 308u);
    EXPECT_EQ(Format("%.1000f", 1.0).size(), 1002u);
    const std::string large(5000, 'x');
    char small[4];
    EXPECT_EQ(FormatBounded(small, sizeof small, "%s", large.c_str()), 5000);
    EXPECT_EQ(std::string(small), "xxx");
}

TEST(Format, ScansWithTheProgramsWidths) {
    struct {
        LONG first = 0, guard = 0x5A5A5A5A;
        LONGLONG large = 0;
        double number = 0;
        char word[4]{}, rest[8]{};
    } read;
    EXPECT_EQ(ScanText("ff -5000000000 2.5 abcdef%]", "%lx %I64d %lf %3s%[^]]", &read.first, &read.large, &read.number,
                       read.word, read.rest),
              5);
    EXPECT_EQ(read.first, 255);
    EXPECT_EQ(read.guard, 0x5A5A5A5A);
    EXPECT_EQ(read.large, -5'000'000'000);
    EXPECT_EQ(read.number, 2.5);
    EXPECT_STREQ(read.word, "abc");
    EXPECT_STREQ(read.rest, "def%");
}

TEST(Format, PutsInsertsInPlace) {
    const auto compose = [](char* out, DWORD size, const char* format, ...) {
        va_list arguments;
        va_start(arguments, format);
        const DWORD length = FormatMessage(FORMAT_MESSAGE_FROM_STRING, format, 0, 0, out, size, &arguments);
        va_end(arguments);
        return length;
    };
    char out[32];
    EXPECT_EQ(compose(out, sizeof out, "%2 before %1, 100%%%n", "one", "two"), 22u);
    EXPECT_STREQ(out, "two before one, 100%\r\n");
    EXPECT_EQ(compose(out, 4, "%1", "four"), 0u);
}
