/*
 * Checks how timestamps, date fields and time spans are rounded, formatted and converted between
 * UTC and local time. Many inputs come from afternoon(), which adds ticks to one fixed moment, and
 * results are compared with literal text or tick counts. Conversions to fields are also run
 * backwards, to show what survives the round trip. The LocalTime tests change the TZ variable of
 * the whole process, so their fixture clears it afterwards.
 */
#include "common/system/general_exception.h"
#include "common/system/time_span.h"
#include "common/system/timestamp.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <stdexcept>

namespace Common {
namespace {

constexpr std::int64_t hour = 3'600 * Timestamp::ticksPerSecond;

/// Returns 2024-03-15 13:05:09 UTC plus this number of ticks.
Timestamp afternoon(std::int64_t ticks) {
    // Ticks count from 1601-01-01, with 10'000'000 to the second, so afternoon(5'000'000) is
    // 13:05:09.5.
    return Timestamp(133'549'815'090'000'000 + ticks);
}

class LocalTime : public testing::Test {
protected:
    void TearDown() override {
        // A zone left in the environment would reach later tests in this process. The tzset call
        // must come second, so that the C library replaces the zone it has cached.
        unsetenv("TZ");
        tzset();
    }
};

} // namespace

TEST(Timestamp, RoundsHalfUpToTheRequestedPrecision) {
    // With three digits, 1'234'999 ticks stay at .123 and 1'235'000 become .124. A carry can run
    // through the whole date, from 59.9996 seconds on 31 December to midnight on 1 January. Six
    // digits are cut rather than rounded: 1'234'567 ticks give .123456.
    const struct {
        Timestamp time;
        unsigned precision;
        const char* text;
    } cases[] = {
        {afternoon(1'234'567), 3, "2024-03-15 13:05:09.123"},
        {afternoon(1'234'567), 0, "2024-03-15 13:05:09"},
        {afternoon(1'234'567), 6, "2024-03-15 13:05:09.123456"},
        {afternoon(1'234'999), 3, "2024-03-15 13:05:09.123"},
        {afternoon(1'235'000), 3, "2024-03-15 13:05:09.124"},
        {afternoon(5'000'000), 0, "2024-03-15 13:05:10"},
        {afternoon(9'996'000), 3, "2024-03-15 13:05:10.000"},
        {Timestamp(133'485'407'999'996'000), 3, "2024-01-01 00:00:00.000"},
        {Timestamp(133'485'407'999'996'000), 8, "2023-12-31 23:59:59.99960000"},
        {Timestamp(0), 0, "1601-01-01 00:00:00"},
        {Timestamp(-1), 0, ""},
    };
    for (const auto& each : cases)
        EXPECT_STREQ(each.time.toUtcString(each.precision).c_str(), each.text);
    // The text accepts eight digits, but rounding ticks to seven is refused.
    EXPECT_THROW(Timestamp(0).roundedTicks(7), GeneralException);
}

TEST(Timestamp, FormatsDayOfYearAndJulianDate) {
    EXPECT_STREQ(Timestamp(133'485'407'999'996'000).toUtcDayOfYearString(1).c_str(), "Day 1 - 00:00:00.0");
    // The day number counts from 1 here: 31 + 29 + 15 = 75 in a leap year.
    EXPECT_STREQ(afternoon(0).toUtcDayOfYearString(0).c_str(), "Day 75 - 13:05:09");
    // Julian days begin at noon, so midnight falls on .5.
    EXPECT_STREQ(Timestamp(0).toJulianDateString(1).c_str(), "2305813.5");
    EXPECT_STREQ(Timestamp(Timestamp::unixEpoch).toJulianDateString(3).c_str(), "2440587.500");
}

TEST(Timestamp, ConvertsToUtcDateFieldsAndBack) {
    // The month and the day of the year count from 0 in these fields, so 15 March is month 2 and
    // day 74. Weekdays start with Sunday as 0.
    const DateTime time = afternoon(1'234'567).toUtcDateTime();
    EXPECT_EQ(time.yearsSince1900, 124);
    EXPECT_EQ(time.month, 2);
    EXPECT_EQ(time.day, 15);
    EXPECT_EQ(time.dayOfWeek, 5);
    EXPECT_EQ(time.dayOfYear, 74);
    EXPECT_EQ(time.milliseconds, 123);
    EXPECT_EQ(time.microseconds, 456);
    // The fields end at microseconds, so the last 7 of the 1'234'567 ticks are lost.
    EXPECT_EQ(Timestamp::fromUtcDateTime(time), afternoon(1'234'560));
    // The same time gives an empty text when formatted, but throws here.
    EXPECT_THROW(Timestamp(-1).toUtcDateTime(), std::out_of_range);
}

TEST(Timestamp, RejectsInvalidDatesButAcceptsExcessHours) {
    const auto at = [](int year, int month, int day, int hours) {
        return Timestamp::fromUtcDateTime(
            {.hour = hours, .day = day, .month = month - 1, .yearsSince1900 = year - 1900});
    };
    EXPECT_EQ(at(1970, 1, 1, 0).ticks(), Timestamp::unixEpoch);
    EXPECT_EQ(at(1970, 1, 1, 25), at(1970, 1, 2, 1));
    EXPECT_THROW(at(2024, 2, 30, 0), GeneralException);
    EXPECT_THROW(at(1399, 1, 1, 0), GeneralException);
    // Cut to 8 bits, the month index 256 and the day 257 would become 0 and 1 and pass as valid.
    EXPECT_THROW(at(2024, 257, 1, 0), GeneralException);
    EXPECT_THROW(at(2024, 1, 257, 0), GeneralException);
}

TEST_F(LocalTime, ConvertsToUtcAndBack) {
    const Timestamp time = afternoon(0);
    // POSIX zones count westwards, so XYZ-5:30 is east of UTC and 13:05 becomes 18:35. The bias is
    // the number of minutes to add to local time to get UTC. XYZ8 must stay last, because the
    // check after the loop depends on it.
    for (const auto& [zone, bias, text] : {std::tuple("XYZ-5:30", -330, "2024-03-15 18:35:09"),
                                           std::tuple("XYZ8", 480, "2024-03-15 05:05:09")}) {
        // No tzset call follows, so the conversions must pick up the new zone themselves.
        setenv("TZ", zone, 1);
        EXPECT_EQ(time.localBiasMinutes(), bias);
        EXPECT_STREQ(time.toLocalString(0).c_str(), text);
        EXPECT_EQ(Timestamp::fromLocalDateTime(time.toLocalDateTime()), time);
    }
    // West of UTC, the first tick is before the beginning of the calendar.
    EXPECT_TRUE(Timestamp(0).toLocalString(0).empty());
}

TEST_F(LocalTime, AppliesDaylightSavingTimeOnlyToSummerDates) {
    const auto utc = [](int month, int day, int hours, int minute) {
        return Timestamp::fromUtcDateTime(
            {.minute = minute, .hour = hours, .day = day, .month = month - 1, .yearsSince1900 = 126});
    };
    // When clocks go back, one local hour occurs twice and can't be converted back unambiguously.
    // The autumn cases therefore stop a minute before that hour and resume right after it: 01:59
    // and 03:00 for CET, 00:59 and 02:00 for EST.
    const struct {
        const char* zone;
        Timestamp time;
        const char* text;
    } cases[] = {
        {"CET-1CEST,M3.5.0,M10.5.0/3", utc(7, 15, 9, 59), "2026-07-15 11:59:00"},
        {"CET-1CEST,M3.5.0,M10.5.0/3", utc(1, 15, 10, 59), "2026-01-15 11:59:00"},
        // Just before and after clock changes.
        {"CET-1CEST,M3.5.0,M10.5.0/3", utc(3, 29, 0, 59), "2026-03-29 01:59:00"},
        {"CET-1CEST,M3.5.0,M10.5.0/3", utc(3, 29, 1, 0), "2026-03-29 03:00:00"},
        {"CET-1CEST,M3.5.0,M10.5.0/3", utc(10, 24, 23, 59), "2026-10-25 01:59:00"},
        {"CET-1CEST,M3.5.0,M10.5.0/3", utc(10, 25, 2, 0), "2026-10-25 03:00:00"},
        {"EST5EDT,M3.2.0,M11.1.0", utc(3, 8, 6, 59), "2026-03-08 01:59:00"},
        {"EST5EDT,M3.2.0,M11.1.0", utc(3, 8, 7, 0), "2026-03-08 03:00:00"},
        {"EST5EDT,M3.2.0,M11.1.0", utc(11, 1, 4, 59), "2026-11-01 00:59:00"},
        {"EST5EDT,M3.2.0,M11.1.0", utc(11, 1, 7, 0), "2026-11-01 02:00:00"},
    };
    for (const auto& each : cases) {
        setenv("TZ", each.zone, 1);
        EXPECT_STREQ(each.time.toLocalString(0).c_str(), each.text);
        EXPECT_EQ(Timestamp::fromLocalDateTime(each.time.toLocalDateTime()), each.time) << each.text;
    }
}

TEST(DateTime, RoundingNeverChangesTheDate) {
    DateTime time{.second = 59, .minute = 59, .hour = 22, .day = 7, .milliseconds = 999, .microseconds = 700};
    time.roundToMilliseconds();
    EXPECT_EQ(time.hour, 23);
    EXPECT_EQ(time.minute + time.second + time.milliseconds + time.microseconds, 0);

    // Rounding up would carry into 8 March or its like, so the last millisecond of the day is kept
    // and only the microseconds are dropped.
    time = {.second = 59, .minute = 59, .hour = 23, .day = 7, .milliseconds = 999, .microseconds = 700};
    time.roundToMilliseconds();
    EXPECT_EQ(time.day, 7);
    EXPECT_EQ(time.hour, 23);
    EXPECT_EQ(time.minute, 59);
    EXPECT_EQ(time.second, 59);
    EXPECT_EQ(time.milliseconds, 999);
    EXPECT_EQ(time.microseconds, 0);
}

TEST(TimeSpan, IsFormattedWithOrWithoutDays) {
    const auto span = [](std::int64_t ticks) { return TimeSpan(afternoon(0), afternoon(ticks)); };
    // Rounding comes before the split into units: 48 hours less 0.4 seconds is 2d 00:00:00 without
    // decimals, but 1d 23:59:59.6 with one. The day part is left out when it is zero, the sign is
    // not printed, and a precision of 9 yields six decimals.
    const struct {
        TimeSpan span;
        unsigned precision;
        const char* withDays;
        const char* withoutDays;
    } cases[] = {
        {span(48 * hour - 4'000'000), 0, "2d 00:00:00", "48:00:00"},
        {span(48 * hour - 4'000'000), 1, "1d 23:59:59.6", "47:59:59.6"},
        {span(37'232'500'000), 2, "01:02:03.25", "01:02:03.25"},
        {span(-49 * hour), 0, "2d 01:00:00", "49:00:00"},
        {span(9'999'995), 9, "00:00:01.000000", "00:00:01.000000"},
        {TimeSpan::fromSeconds(90'061), 0, "1d 01:01:01", "25:01:01"},
    };
    for (const auto& each : cases) {
        EXPECT_STREQ(each.span.toString(each.precision, true).c_str(), each.withDays);
        EXPECT_STREQ(each.span.toString(each.precision, false).c_str(), each.withoutDays);
    }
    EXPECT_TRUE(span(-1).negative);
    // The length is a magnitude; the direction is only in the negative flag.
    EXPECT_DOUBLE_EQ(span(-15'000'000).totalSeconds, 1.5);
}

} // namespace Common
