#include <gtest/gtest.h>

#include <memory>
#include <stdexcept>
#include <string>

#include "kernel/runtime/errors.h"
#include "kernel/runtime/kernel_state.h"
#include "kernel/runtime/numtext.h"
#include "kernel/runtime/postext.h"
#include "kernel/runtime/printf.h"
#include "kernel/runtime/strings.h"
#include "platform/base/locale.h"
#include "platform/base/sync.h"
#include "platform/base/text.h"
#include "platform/base/thread.h"

namespace {

constexpr LCID English = 0x409;
constexpr LCID German = 0x407;
constexpr LCID French = 0x40C;

class Texts : public testing::Test {
protected:
    void SetUp() override { Speak(English); }
    void TearDown() override { Speak(English); }
    static void Speak(LCID locale) {
        SetUserLocale(locale);
        QvLang_GetInternationals(nullptr, 0);
    }
    template <typename... Arguments>
    static std::string Format(const char* format, Arguments... arguments) {
        char out[QVPRINTF_ROOM] = "";
        const LONG length = QvPrintF(out, format, arguments...);
        EXPECT_EQ(length, lstrlen(out));
        return out;
    }
};

std::string Double(double value, LONG decimals, BOOL group = FALSE) {
    char out[64];
    QvDoubleToText(out, value, decimals, group);
    return out;
}

}  // namespace

TEST_F(Texts, NumbersInTheUsersLocale) {
    EXPECT_EQ(Format("$d and %d", 1234567, 1234567), "1,234,567 and 1234567");
    EXPECT_EQ(Format("$d", INT32_MIN), "-2,147,483,648");
    EXPECT_EQ(Format("$.2z $.0z", 12345, 12345), "123.45 12,345");
    EXPECT_EQ(Format("%08lX %04hX $I64d", 0xBEEF, 0xABCD, 12345678901LL), "0000BEEF ABCD 12,345,678,901");
    EXPECT_EQ(Format("$(1234.5)$(12"), "1,234.5$(12");
    Speak(German);
    EXPECT_EQ(Format("%.1f $.2f", 2.5, 1234.5), "2,5 1.234,50");
    EXPECT_EQ(Format("$-9.2f|$-6d|$6d", 1234.5, 1234, 1234), "1.234,50  |1.234  |  1.234");
    EXPECT_EQ(Format("%d$*%d", 1, 5), "1,5");
}

TEST_F(Texts, OnlyRealConversionsTakeArguments) {
    EXPECT_EQ(Format("100% sure, %d", 7), "100% sure, 7");
    EXPECT_EQ(Format("%o %d", 7), "%o 7");
    EXPECT_EQ(Format("$$ %% $% %"), "$ % % %");
    EXPECT_EQ(Format("%!:%!x"), ":x");
    EXPECT_EQ(Format("%-5s|%5s|%.3s", "ab", "cd",
                     "gr\xC3\xB6\xC3\x9F"
                     "e"),
              "ab   |   cd|gr");
    const std::string longText(3000, 'x');
    EXPECT_EQ(Format("%s", longText.c_str()).size(), QVPRINTF_ROOM - 1);
    EXPECT_GT(Format("%f", 1e300).size(), 300u);
}

TEST_F(Texts, Tokens) {
    EXPECT_TRUE(QvPrintF_AddToken("AppName", "Old"));
    EXPECT_TRUE(QvPrintF_AddToken("appname", "Tarvex"));
    EXPECT_EQ(Format("Start $(APPNAME), %s", "now"), "Start Tarvex, now");
    EXPECT_TRUE(QvPrintF_DeleteToken("AppName"));
    EXPECT_FALSE(QvPrintF_DeleteToken("AppName"));
    EXPECT_EQ(Format("$(AppName) $(open"), "$(AppName) $(open");
}

TEST_F(Texts, GroupingLeavesWhatStandsInFront) {
    const std::pair<const char*, const char*> cases[] = {
        {"1234567", "1,234,567"}, {"007", "007"}, {"0", "0"}, {"   -1234", "   -1,234"}, {"0012345", "0012,345"}};
    for (const auto& [text, expected] : cases) {
        char out[64];
        EXPECT_EQ(QvFormatNumber(text, out, sizeof out), lstrlen(expected));
        EXPECT_STREQ(out, expected);
    }
}

TEST_F(Texts, DoublesRoundHalvesAway) {
    EXPECT_EQ(Double(2.25, 1), "2.3");
    EXPECT_EQ(Double(-2.5, 0), "-3");
    EXPECT_EQ(Double(1234.5678, 3, TRUE), "1,234.568");
    EXPECT_EQ(Double(-0.004, 2), "0.00");
    EXPECT_EQ(Double(0.125, 2), "0.12");
    EXPECT_EQ(Double(2.345, 2), "2.34");
    EXPECT_EQ(Double(1.5, 12), "1.500000000");
    EXPECT_EQ(Double(1e300, 2).substr(0, 4), "1.00");
}

TEST_F(Texts, NumbersAreReadAsPeopleTypeThem) {
    LPCSTR end = nullptr;
    EXPECT_EQ(QvTextToDWordToken("  1,024 KB", &end), 1024u);
    EXPECT_STREQ(end, " KB");
    EXPECT_EQ(QvTextToLongToken("(1,234)", nullptr), -1234);
    EXPECT_EQ(QvTextToDoubleToken("1e3 x", &end), 1.0);
    EXPECT_STREQ(end, " x");
    EXPECT_EQ(QvTextToDoubleTokenEx("abc", 5, 0, 3, &end), 3.0);
    EXPECT_EQ(QvTextToDWordTokenEx("12", 0, 20, 30, nullptr), 20u);
    EXPECT_EQ(QvHexToDWordToken("0X1f", nullptr), 31u);
    EXPECT_EQ(QvHexToDWordToken("fffffffff", nullptr), 0xFFFFFFFFu);
    const std::string digits(70, '9');
    QvTextToLongToken(digits.c_str(), &end);
    EXPECT_EQ(end, digits.c_str() + 70);
    Speak(German);
    EXPECT_EQ(QvTextToDoubleToken("-1.234,5", nullptr), -1234.5);
    for (const char* rate : {"23.976", "23,976"})
        EXPECT_EQ(QvTextToDoubleToken(WithOwnDecimals(rate).c_str(), nullptr), 23.976);
}

TEST_F(Texts, ThousandsAreReadInTheWaysOfAllLanguages) {
    const std::pair<const char*, double> typed[] = {{"7.5", 7.5},          {"7,5", 7.5},        {"1,000", 1000},
                                                    {"1.000", 1000},       {"1,000.5", 1000.5}, {"1.000,5", 1000.5},
                                                    {"1.234.567", 1234567}};
    for (const LCID language : {English, German}) {
        Speak(language);
        for (const auto& [text, number] : typed)
            EXPECT_EQ(QvTextToDoubleToken(WithOwnDecimals(WithoutThousands(text)).c_str(), nullptr), number)
                << text << " in " << language;
    }
}

TEST_F(Texts, TimeCodesDropTheirLabels) {
    const auto step = [](_smpteval value, bool forward) {
        (forward ? QVSMPTE_IncrementByFrame : QVSMPTE_DeccrementByFrame)(&value, 0);
        return std::to_string(value.minutes) + ":" + std::to_string(value.seconds) + ";" + std::to_string(value.frames);
    };
    EXPECT_EQ(step({QVSMPTE_2997DROP, 0, 0, 59, 29, 0}, true), "1:0;2");
    EXPECT_EQ(step({QVSMPTE_2997DROP, 0, 9, 59, 29, 0}, true), "10:0;0");
    EXPECT_EQ(step({QVSMPTE_2997DROP, 0, 1, 0, 2, 0}, false), "0:59;29");
    EXPECT_EQ(step({QVSMPTE_2997DROP, 0, 1, 0, 0, 0}, true), "1:0;2") << "typed, but no label of this minute";
    // Every frame of a day has a label of its own and finds back to its number.
    for (DWORD frame = 0; frame < 2589408; frame += 599) {
        _smpteval value{QVSMPTE_2997DROP, 0, 0, 0, 0, 0};
        QVSMPTE_FrameCountToSMPTE(&value, frame);
        ASSERT_EQ(QVSMPTE_SMPTEToFrameCount(&value), frame);
        const LONGLONG time = QVSMPTE_SMPTEToNanos(&value);
        QVSMPTE_NanoToSMPTE(time, &value);
        ASSERT_EQ(QVSMPTE_SMPTEToFrameCount(&value), frame);
    }
    _smpteval zero{QVSMPTE_30, 0, 0, 0, 0, 0};
    const _smpteval one{QVSMPTE_30, 0, 0, 0, 1, 0};
    QVSMPTE_SubtractSMPTE(&zero, &one);
    EXPECT_EQ(zero.hours * 100 + zero.frames, 2329u);
}

TEST_F(Texts, TypedTimeCodesFillFromTheRight) {
    const auto read = [](const char* text) {
        _smpteval value{QVSMPTE_30, 0, 0, 0, 0, 0};
        const LONG rest = QVSMPTE_TextToSMPTE(text, &value);
        return std::to_string(value.hours) + ":" + std::to_string(value.minutes) + ":" + std::to_string(value.seconds) +
               ":" + std::to_string(value.frames) + (rest ? "+" : "");
    };
    EXPECT_EQ(read("1:2:3:4"), "1:2:3:4");
    EXPECT_EQ(read("10:"), "0:0:10:0");
    EXPECT_EQ(read("1234"), "0:0:13:4");
    EXPECT_EQ(read("99"), "0:0:3:9");
    EXPECT_EQ(read("1:2:3:4:5"), "1:2:3:4+");
    Speak(French);
    EXPECT_EQ(read("1 2 3 4"), "1:2:3:4");
}

TEST_F(Texts, PositionsBothWays) {
    _qvposfmt format{QVPOS_TIME, 44100, 24, 120, 0, 0, 4, 480};
    const auto show = [&format](LONG type, LONGLONG time, BOOL withoutFraction = FALSE) {
        char out[128];
        format.type = type;
        const LONG length = QvNanoTimeToText(out, &format, time, withoutFraction);
        EXPECT_EQ(length, lstrlen(out));
        return std::string(out);
    };
    EXPECT_EQ(show(QVPOS_TIME, 36610000000), "01:01:01.000");
    EXPECT_EQ(show(QVPOS_TIME, -36610000000, TRUE), "-01:01:01");
    EXPECT_EQ(show(QVPOS_MEASURES, 5000000), "1.2.000");
    EXPECT_EQ(show(QVPOS_MICROSECONDS, 15), "2");
    EXPECT_EQ(show(QVPOS_FEET16, 100000000), "15+0");
    EXPECT_EQ(show(QVPOS_SECONDS, 19999999, TRUE), "1");
    EXPECT_EQ(show(QVPOS_SMPTE2997DROP, 600000000), "00:00:59;28");
    format.frameRate = format.tempo = 0;
    for (LONG type = 0; type <= QVPOS_FEET16; ++type) show(type, 12345678);

    const auto read = [&format](LONG type, const char* text) {
        format.type = type;
        return QvTextToNanoTimeToken(text, &format, FALSE, nullptr) / 10000;
    };
    EXPECT_EQ(read(QVPOS_TIME, "1:02:03"), 62030);
    EXPECT_EQ(read(QVPOS_TIME, "1:02:03.5"), 3723500);
    EXPECT_EQ(read(QVPOS_TIME, "5"), 5000);
    EXPECT_EQ(read(QVPOS_TIME, "-.5"), -500);
    EXPECT_EQ(read(QVPOS_SMPTE30, "00:00:01:00"), 1000);
    format.frameRate = 24;
    format.tempo = 120;
    for (const LCID language : {English, German, French}) {
        Speak(language);
        for (const LONG type : {QVPOS_MEASURES, QVPOS_MEASURES0, QVPOS_FEET16, QVPOS_FEET40, QVPOS_SECONDS})
            for (const LONGLONG time : {LONGLONG{37230000000}, LONGLONG{-50000000000000}})
                EXPECT_NEAR(read(type, show(type, time).c_str()), time / 10000, 50) << show(type, time);
    }
    EXPECT_EQ(read(QVPOS_MEASURES, "2.3.0x"), 3000) << "a separator at the end is no group";
    EXPECT_EQ(read(QVPOS_MEASURES, "2.3.0.7"), 3000) << "what was typed too much is no thousands";
    format.type = QVPOS_SECONDS;
    EXPECT_EQ(QvTextToNanoTimeTokenEx("abc", &format, FALSE, 5, 0, 100, nullptr), 5);
    // Whatever a file says of its rates, and however long the format is, the text fits with its sign.
    for (const double rate : {1e-300, 1e300}) {
        format.frameRate = format.tempo = rate;
        for (LONG type = 0; type <= QVPOS_FEET16; ++type) show(type, INT64_MIN), read(type, "-99999999:59:59");
    }
    const auto room = std::make_unique<char[]>(128);
    QvNanoTimeToTextFormat(room.get(), &format, -1, std::string(200, 'x').c_str(), 0);
    EXPECT_EQ(lstrlen(room.get()), 127);
    format.ticksPerBeat = 480;
    char out[64];
    QvTicksToText(out, &format, -1, 1, FALSE, 1);
    EXPECT_STREQ(out, "-1.4.479");
    EXPECT_EQ(QvTextToTicks(out, &format, 1, 1), -1);
}

TEST_F(Texts, KernelStringsComeById) {
    EXPECT_EQ(QvGetString2(KernelLanguage(), 4315), KernelStrings[315]);
    EXPECT_STREQ(QvGetString2(KernelLanguage(), 9999), "QvGetString2(uId=9999, ERROR)");
    EXPECT_EQ(QvLang_AddStringTable(KernelLanguage(), KernelStrings, 2, 4355), E_INVALIDARG);
    char out[5];
    QvLoadString2(KernelLanguage(), 4310, out, sizeof out);
    EXPECT_STREQ(out, "%s d");
    EXPECT_STREQ(QvGetLabeledStringFixed(-35, 1, -600, "dB"), "-3.5dB");
    EXPECT_STREQ(QvGetLabeledStringFixed(-600, 1, -600, "dB"), "-Inf.");
}

TEST_F(Texts, RingSlotsStayInsideTheRing) {
    const std::string longText(20000, 'x');
    EXPECT_LT(std::string(QvGetPrintFromWideString(KernelLanguage(), ToWide(longText).c_str())).size(), 8192u);
    EXPECT_EQ(QvGetStringBuffer(KernelLanguage(), 9000), nullptr);
    for (int i = 0; i < 50; ++i) memset(QvGetStringBuffer(KernelLanguage(), 3000), 1, 3000);
}

TEST_F(Texts, ErrorsSayWhatHappened) {
    QvPrintF_AddToken("AppName", "Tarvex");
    EXPECT_STREQ(QvErrorHandler_GetErrorMessage(QVOPERATION(0), QV_E_EXCEPTION, nullptr),
                 "An error occurred during the current operation.\n\nAn Exception has occurred.");
    EXPECT_STREQ(QvErrorHandler_GetErrorMessage(QVOPERATION(5), QV_E_BUFFERSIZE, "100%s.tvs"),
                 "An error occurred while loading the project file 100%s.tvs.\n\nError 0x8004e03c (message missing)");
    EXPECT_NE(std::string(QvErrorHandler_GetErrorMessage(QVOPERATION(26), QV_E_NORESOURCE, nullptr))
                  .find("re-install Tarvex"),
              std::string::npos);
    EXPECT_EQ(QvErrorHandler_TranslateWin32Error(3), QV_E_NOTFOUND);
    EXPECT_EQ(QvErrorHandler_TranslateWin32Error(99999), E_FAIL);

    QvErrorHandler_DetailsInit();
    EXPECT_EQ(QvErrorHandler_DetailsAddString(QV_E_READ, "line %d", 1), S_OK);
    const auto add = [](void*) -> DWORD { return QvErrorHandler_DetailsAddString(S_OK, "other") == E_FAIL; };
    const UniqueHandle thread(CreateThread(nullptr, 0, add, nullptr, 0, nullptr));
    WaitForSingleObject(thread.get(), INFINITE);
    DWORD refused = 0;
    GetExitCodeThread(thread.get(), &refused);
    EXPECT_TRUE(refused);
    EXPECT_EQ(QvErrorHandler_GetLastError(), QV_E_READ);
    QvErrorHandler_DetailsInit();
}

TEST(ErrorDetails, SurviveThreadsThatFailAtOnce) {
    const auto fail = [](void*) -> DWORD {
        for (int i = 0; i < 2000; ++i) {
            QvErrorHandler_DetailsAddString(QV_E_READ, "too long to be kept without memory of its own: %d", i);
            TakeErrorDetails();
        }
        return 0;
    };
    UniqueHandle threads[4];
    for (UniqueHandle& thread : threads) thread.reset(CreateThread(nullptr, 0, fail, nullptr, 0, nullptr));
    for (const UniqueHandle& thread : threads) WaitForSingleObject(thread.get(), INFINITE);
    EXPECT_EQ(QvErrorHandler_GetLastError(), S_OK);
}

TEST(CrashReport, NamesTheFaultAndWhoCalled) {
    static char text[4096];
    const auto report = [](const FaultRecord& fault, void*) {
        QvErrorHandler_DumpExceptionRecord(text, sizeof text, "Worker", &fault, 0);
        return FaultAnswer::Take;
    };
    const auto holds = [](const char* part) { return std::string(text).find(part) != std::string::npos; };

    // The frames of the fault reach further than the copied piece of the stack.
    const auto readNothing = [] {
        volatile char room[12000] = "";
        return *reinterpret_cast<volatile int*>(0x1234) + room[0];
    };
    guarded("Test", readNothing, 0, report);
    EXPECT_TRUE(holds("(access violation) READ:0x1234")) << text;
    EXPECT_TRUE(holds("Thread: Worker")) << text;
    EXPECT_TRUE(holds("- - -")) << text;
    EXPECT_FALSE(holds(" + 0 (")) << text;  // the list of modules, taken for return addresses

    guarded(
        "Test", []() -> int { throw std::runtime_error("no such preset"); }, 0, report);
    EXPECT_TRUE(holds("(no such preset)")) << text;
}
