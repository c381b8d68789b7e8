/*
 * Turns timestamps into text or date fields in the time format that the user has chosen. The
 * overload with `settings` doesn't need the application object, while the others read the current
 * settings from it.
 */
#include "application/engine/settings.h"

#include <algorithm>

namespace Ostrel {

QString Application::timestampToString(const Common::Timestamp& timestamp) {
    return timestampToString(timestamp, theApplication->settings());
}

QString Application::timestampToString(const Common::Timestamp& timestamp, const Settings& settings) {
    // A default-constructed timestamp stands for no time at all.
    if (timestamp == Common::Timestamp())
        return "N/A";
    // A Julian date has the time of day in its decimals, so it may have more of them.
    const int maxDigits = settings.TimeStringFormat == Settings::JulianDate ? 10 : 6;
    // A precision of 8 gives 6 digits in UTC but 8 in a Julian date, and -1 gives 0.
    const auto digits = static_cast<unsigned>(std::clamp(settings.TimestampPrecision, 0, maxDigits));
    switch (settings.TimeStringFormat) {
    case Settings::Utc:
        return timestamp.toUtcString(digits).c_str();
    case Settings::LocalTime:
        return timestamp.toLocalString(digits).c_str();
    case Settings::JulianDate:
        return timestamp.toJulianDateString(digits).c_str();
    case Settings::UtcDayOfYear:
        return timestamp.toUtcDayOfYearString(digits).c_str();
    }
    return {};
}

Common::DateTime Application::timestampFields(const Common::Timestamp& timestamp) {
    switch (theApplication->settings().TimeStringFormat) {
    case Settings::Utc:
    case Settings::UtcDayOfYear:
        return timestamp.toUtcDateTime();
    case Settings::LocalTime:
    case Settings::JulianDate:
        return timestamp.toLocalDateTime();
    }
    // Reached only if the format is none of the above. No calendar has a day 0, so the result
    // can't be mistaken for a date.
    return {.day = 0, .daylightSaving = 0};
}

} // namespace Ostrel
