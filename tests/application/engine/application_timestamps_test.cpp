/*
 * Checks how Application writes a timestamp in the configured format and which hour it gives for
 * the time fields. Each row changes the settings and converts the same moment, midnight UTC at the
 * start of 2020. The time zone is set for the whole process, so it is reset at the end.
 */
#include "application/engine/settings.h"
#include "tests/application/engine/running_application.h"
#include "tests/print_qt.h"

#include <gtest/gtest.h>

#include <ctime>

using namespace Ostrel;
using Format = Application::Settings::TimeFormat;

namespace {

TEST(ApplicationTimestamps, AreFormattedAsConfigured) {
    qputenv("TZ", "XXX-02:00"); // two hours before UTC
    const RunningApplication application;
    const Common::Timestamp time(132223104000000000);
    // Julian dates go with the local hour, 2. They keep ten decimals, whereas times of day stop at
    // six, and a precision of -1 means no fraction. The unknown format 7 gives an empty text but
    // still the UTC hour.
    const struct {
        unsigned format;
        int precision;
        const char* text;
        int hour;
    } cases[] = {
        {Format::Utc, 3, "2020-01-01 00:00:00.000", 0},
        {Format::LocalTime, 0, "2020-01-01 02:00:00", 2},
        {Format::JulianDate, 3, "2458849.500", 2},
        {Format::JulianDate, 10, "2458849.5000000000", 2},
        {Format::UtcDayOfYear, 3, "Day 1 - 00:00:00.000", 0},
        {Format::Utc, 10, "2020-01-01 00:00:00.000000", 0},
        {Format::Utc, -1, "2020-01-01 00:00:00", 0},
        {7, 3, "", 0},
    };
    for (const auto& [format, precision, text, hour] : cases) {
        Application::Settings settings = application->settings();
        settings.TimeStringFormat = format;
        settings.TimestampPrecision = precision;
        application->setSettings(settings);
        EXPECT_EQ(Application::timestampToString(time), text);
        EXPECT_EQ(Application::timestampToString({}), "N/A");
        EXPECT_EQ(Application::timestampFields(time).hour, hour) << text;
    }
    qunsetenv("TZ");
}

} // namespace
