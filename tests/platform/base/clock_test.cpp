#include "platform/base/clock.h"

#include <gtest/gtest.h>

#include <climits>
#include <cstdlib>

namespace {

/// The time zone of a test, by its rules, so that no zone files are needed.
class TimeZone {
public:
    explicit TimeZone(const char* rules) {
        if (const char* old = getenv("TZ")) old_ = old;
        setenv("TZ", rules, 1);
    }
    ~TimeZone() { old_.empty() ? unsetenv("TZ") : setenv("TZ", old_.c_str(), 1); }

private:
    std::string old_;
};

FILETIME At(WORD year, WORD month, WORD day, WORD hour, WORD minute = 0, WORD second = 0) {
    const SYSTEMTIME time{year, month, 0, day, hour, minute, second, 0};
    FILETIME result{};
    EXPECT_TRUE(SystemTimeToFileTime(&time, &result));
    return result;
}

TEST(Clock, LocalTimeGoesByTheRulesOfItsDate) {
    const TimeZone zone("CET-1CEST,M3.5.0,M10.5.0/3");
    const struct {
        FILETIME utc, local;
        bool isUnique;
    } cases[] = {
        {At(2001, 1, 15, 12), At(2001, 1, 15, 13), true},
        {At(2001, 7, 15, 12), At(2001, 7, 15, 14), true},
        {At(2001, 10, 28, 0, 30), At(2001, 10, 28, 2, 30), true},   // the first of two
        {At(2001, 10, 28, 1, 30), At(2001, 10, 28, 2, 30), false},  // the second
        {At(2001, 10, 28, 2, 30), At(2001, 10, 28, 3, 30), true},
        {At(2001, 3, 25, 1, 0), At(2001, 3, 25, 3, 0), true},
        {At(1960, 1, 1, 0), At(1960, 1, 1, 1), true},
    };
    for (const auto& item : cases) {
        FILETIME local, utc;
        EXPECT_TRUE(FileTimeToLocalFileTime(&item.utc, &local));
        EXPECT_EQ(FileTimeValue(local), FileTimeValue(item.local)) << &item - cases;
        EXPECT_TRUE(LocalFileTimeToFileTime(&item.local, &utc));
        if (item.isUnique) {
            EXPECT_EQ(FileTimeValue(utc), FileTimeValue(item.utc)) << &item - cases;
        }
    }
}

TEST(Clock, LocalTimeFollowsTheUserToAnotherZone) {
    const struct {
        const char* rules;
        WORD hour;
    } cases[] = {{"CET-1", 13}, {"JST-9", 21}};
    for (const auto& [rules, hour] : cases) {
        const TimeZone zone(rules);
        const FILETIME noon = At(2001, 1, 15, 12);
        FILETIME local;
        FileTimeToLocalFileTime(&noon, &local);
        EXPECT_EQ(FileTimeValue(local), FileTimeValue(At(2001, 1, 15, hour))) << rules;
    }
}

TEST(Clock, DatesAndDosTimes) {
    SYSTEMTIME time;
    const FILETIME moment = FileTimeOfValue(FileTimeValue(At(2000, 2, 29, 23, 59, 59)) + 9'999'999);
    ASSERT_TRUE(FileTimeToSystemTime(&moment, &time));
    EXPECT_EQ(time.wDayOfWeek, 2);
    EXPECT_EQ(time.wMilliseconds, 999);
    WORD date, clock;
    ASSERT_TRUE(FileTimeToDosDateTime(&moment, &date, &clock));
    FILETIME back;
    ASSERT_TRUE(DosDateTimeToFileTime(date, clock, &back));
    EXPECT_EQ(CompareFileTime(&back, &moment), -1);
    EXPECT_EQ(FileTimeValue(back), FileTimeValue(At(2000, 2, 29, 23, 59, 58)));
    const FILETIME old = At(1979, 12, 31, 23);
    EXPECT_FALSE(FileTimeToDosDateTime(&old, &date, &clock));
    EXPECT_FALSE(DosDateTimeToFileTime(0, 0, &back)) << "day and month 0";
    const SYSTEMTIME never{2001, 2, 0, 29, 0, 0, 0, 0};
    EXPECT_FALSE(SystemTimeToFileTime(&never, &back));
}

TEST(Clock, AFrozenClockMovesOnlyWhenItIsTold) {
    const TimeZone zone("CET-1CEST,M3.5.0,M10.5.0/3");
    const SYSTEMTIME noon{2001, 7, 0, 15, 12, 0, 0, 0};
    FreezeClock(noon);
    const DWORD tick = GetTickCount();
    Sleep(5);
    EXPECT_EQ(GetTickCount(), tick);
    AdvanceClock(61'500);
    EXPECT_EQ(GetTickCount() - tick, 61'500u);
    SYSTEMTIME now;
    GetLocalTime(&now);
    EXPECT_EQ(now.wHour * 10000 + now.wMinute * 100 + now.wSecond, 120101);
    EXPECT_EQ(now.wMilliseconds, 500);
    ReleaseClock();
    GetLocalTime(&now);
    EXPECT_GT(now.wYear, 2001);
}

TEST(Clock, MulDivRoundsAndRefuses) {
    const struct {
        int number, numerator, denominator, result;
    } cases[] = {
        {7, 1, 2, 4},
        {-7, 1, 2, -4},
        {7, 1, -2, -4},
        {5, 1, 3, 2},
        {4, 1, 3, 1},
        {1, 1, 0, -1},
        {INT_MAX, 2, 1, -1},
        {INT_MAX, INT_MAX, INT_MAX, INT_MAX},
        {INT_MIN, 1, 1, INT_MIN},
        {INT_MIN, 1, -1, -1},
        {INT_MIN, INT_MIN, INT_MIN, INT_MIN},
        {0, -5, 3, 0},
    };
    for (const auto& item : cases)
        EXPECT_EQ(MulDiv(item.number, item.numerator, item.denominator), item.result)
            << item.number << " * " << item.numerator << " / " << item.denominator;
}

}  // namespace
