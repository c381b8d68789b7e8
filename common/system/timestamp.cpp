#include "common/system/timestamp.h"

#include "common/system/raise.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <ctime>
#include <locale>
#include <optional>
#include <sstream>
#include <stdexcept>

namespace Common {
namespace {

using std::chrono::sys_days;
using std::chrono::year_month_day;

constexpr std::uint64_t secondTicks = Timestamp::ticksPerSecond;
constexpr std::uint64_t dayTicks = 86'400 * secondTicks;

constexpr sys_days firstDay{std::chrono::year(1601) / 1 / 1};
constexpr sys_days lastDay{std::chrono::year(9999) / 12 / 31};

/// Returns nothing for times after the last day.
std::optional<DateTime> breakDown(std::int64_t signedTicks) {
    const auto ticks = static_cast<std::uint64_t>(signedTicks);
    const sys_days date = firstDay + std::chrono::days(ticks / dayTicks);
    if (date > lastDay)
        return std::nullopt;

    const year_month_day calendar(date);
    const auto secondOfDay = static_cast<std::int32_t>(ticks % dayTicks / secondTicks);
    const auto microseconds = static_cast<std::int32_t>(ticks % secondTicks / 10);
    DateTime time;
    time.second = secondOfDay % 60;
    time.minute = secondOfDay / 60 % 60;
    time.hour = secondOfDay / 3600;
    time.day = static_cast<std::int32_t>(static_cast<unsigned>(calendar.day()));
    time.month = static_cast<std::int32_t>(static_cast<unsigned>(calendar.month())) - 1;
    time.yearsSince1900 = static_cast<int>(calendar.year()) - 1900;
    time.dayOfWeek = static_cast<std::int32_t>(std::chrono::weekday(date).c_encoding());
    time.dayOfYear = static_cast<std::int32_t>((date - sys_days(calendar.year() / 1 / 1)).count());
    time.milliseconds = microseconds / 1000;
    time.microseconds = microseconds % 1000;
    return time;
}

std::string dateText(const DateTime& time) {
    char text[32];
    std::snprintf(text, sizeof text, "%04d-%02d-%02d ", time.yearsSince1900 + 1900, time.month + 1, time.day);
    return text;
}

std::string dayOfYearText(const DateTime& time) {
    return "Day " + std::to_string(time.dayOfYear + 1) + " - ";
}

/// Returns the day as formatted by `dayText`, followed by the time of day. Returns an empty string after the
/// last day.
Bastra::String format(Timestamp timestamp, unsigned precision, std::string (*dayText)(const DateTime&)) {
    if (!breakDown(timestamp.ticks())) // otherwise, rounding the last ticks would overflow to 0
        return {};
    const auto time = breakDown(timestamp.roundedTicks(std::min(precision, 6u)));
    if (!time)
        return {};
    char clock[64];
    std::snprintf(clock, sizeof clock, "%02d:%02d:%02d.%03d%03d", time->hour, time->minute, time->second,
                  time->milliseconds, time->microseconds);
    std::string text = clock;
    const auto point = text.find('.');
    text.resize(precision == 0 ? point : point + 1 + precision, '0');
    return dayText(*time) + text;
}

DateTime checkedBreakDown(std::int64_t ticks) {
    if (const auto time = breakDown(ticks))
        return *time;
    throw std::out_of_range("The time lies after the year 9999");
}

std::int64_t localBias(Timestamp time) {
    return time.localBiasMinutes() * 60 * Timestamp::ticksPerSecond;
}

} // namespace

void DateTime::roundToMilliseconds() {
    const bool up = microseconds >= 500;
    microseconds = 0;
    if (!up || ++milliseconds < 1000)
        return;
    milliseconds = 0;
    if (++second < 60)
        return;
    second = 0;
    if (++minute < 60)
        return;
    minute = 0;
    if (++hour < 24)
        return;
    // Don't change the date.
    hour = 23;
    minute = 59;
    second = 59;
    milliseconds = 999;
}

Timestamp Timestamp::now() {
    timespec time{};
    clock_gettime(CLOCK_REALTIME, &time);
    return Timestamp(unixEpoch + time.tv_sec * ticksPerSecond + time.tv_nsec / 100);
}

std::int32_t Timestamp::localBiasMinutes() const {
    tzset(); // without this, `localtime_r` would always use the time zone of its first call
    const std::time_t seconds = (m_ticks - unixEpoch) / ticksPerSecond;
    std::tm local{};
    localtime_r(&seconds, &local);
    return static_cast<std::int32_t>(-local.tm_gmtoff / 60);
}

std::int64_t Timestamp::roundedTicks(unsigned precision) const {
    if (precision > 6)
        raise("Invalid timestamp precision was specified. The range is 0 to 6 inclusive");
    std::uint64_t step = 1;
    for (unsigned digit = precision; digit < 6; ++digit)
        step *= 10;
    const auto ticks = static_cast<std::uint64_t>(m_ticks);
    const std::uint64_t rounded = ticks % secondTicks / 10 + step / 2;
    return static_cast<std::int64_t>((ticks / secondTicks * 1'000'000 + rounded - rounded % step) * 10);
}

Bastra::String Timestamp::toUtcString(unsigned precision) const {
    return format(*this, precision, dateText);
}
Bastra::String Timestamp::toLocalString(unsigned precision) const {
    return format(*this - localBias(*this), precision, dateText);
}
Bastra::String Timestamp::toUtcDayOfYearString(unsigned precision) const {
    return format(*this, precision, dayOfYearText);
}

Bastra::String Timestamp::toJulianDateString(unsigned decimals) const {
    constexpr double julianDateOfTick0 = 2'305'813.5;
    std::ostringstream stream;
    stream.imbue(std::locale::classic());
    stream.precision(decimals);
    stream << std::fixed
           << static_cast<double>(static_cast<std::uint64_t>(m_ticks)) / dayTicks + julianDateOfTick0;
    return stream.str();
}

DateTime Timestamp::toUtcDateTime() const {
    return checkedBreakDown(m_ticks);
}
DateTime Timestamp::toLocalDateTime() const {
    return checkedBreakDown(m_ticks - localBias(*this));
}

Timestamp Timestamp::fromUtcDateTime(const DateTime& time) {
    const std::int64_t year = std::int64_t{time.yearsSince1900} + 1900;
    const bool inRange =
        year >= 1400 && year <= 9999 && time.month >= 0 && time.month < 12 && time.day >= 1 && time.day <= 31;
    const year_month_day date(std::chrono::year(static_cast<int>(inRange ? year : 0)),
                              std::chrono::month(static_cast<unsigned>(time.month) + 1),
                              std::chrono::day(static_cast<unsigned>(time.day)));
    if (!inRange || !date.ok())
        raise("Invalid time specified!");

    const std::int64_t seconds = sys_days(date).time_since_epoch().count() * std::int64_t{86'400} +
                                 std::int64_t{time.hour} * 3'600 + std::int64_t{time.minute} * 60 +
                                 time.second;
    return Timestamp(unixEpoch + seconds * ticksPerSecond + std::int64_t{time.milliseconds} * 10'000 +
                     std::int64_t{time.microseconds} * 10);
}

Timestamp Timestamp::fromLocalDateTime(const DateTime& time) {
    const Timestamp local = fromUtcDateTime(time);
    // The bias depends on the UTC time, which isn't known yet. Near a clock change, the first guess can be
    // wrong.
    const Timestamp guess = local + localBias(local);
    return local + localBias(guess);
}

} // namespace Common
