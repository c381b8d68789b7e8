#pragma once

#include "common/bastra/string.h"

#include <boost/optional.hpp>

#include <compare>
#include <cstdint>

namespace Common {

/// A time broken down into calendar fields, in UTC or in local time. The first nine are
/// those of `std::tm`, in its order and meaning.
struct DateTime {
    std::int32_t second = 0;
    std::int32_t minute = 0;
    std::int32_t hour = 0;
    std::int32_t day = 1;
    std::int32_t month = 0;
    std::int32_t yearsSince1900 = 0;
    std::int32_t dayOfWeek = 0;
    std::int32_t dayOfYear = 0;
    std::int32_t daylightSaving = -1;
    std::int32_t milliseconds = 0;
    std::int32_t microseconds = 0;

    void roundToMilliseconds();
};

/// The one time point of the system: 100-nanosecond ticks since 1601-01-01 00:00:00 UTC.
/// 0 stands for "no time yet".
class Timestamp {
public:
    static constexpr std::int64_t ticksPerSecond = 10'000'000;
    static constexpr std::int64_t unixEpoch = 116'444'736'000'000'000;

    constexpr Timestamp() = default;
    constexpr explicit Timestamp(std::int64_t ticks) : m_ticks(ticks) {}
    constexpr std::int64_t ticks() const { return m_ticks; }

    constexpr auto operator<=>(const Timestamp&) const = default;
    constexpr std::int64_t operator-(Timestamp other) const { return m_ticks - other.m_ticks; }
    constexpr Timestamp operator+(std::int64_t ticks) const { return Timestamp(m_ticks + ticks); }
    constexpr Timestamp operator-(std::int64_t ticks) const { return Timestamp(m_ticks - ticks); }

    static Timestamp now();
    /// UTC = local time + bias, as in force at this time: in summer another one than in winter.
    std::int32_t localBiasMinutes() const;

    /// Rounded half up to so many digits of the second (0 to 6, else it raises).
    std::int64_t roundedTicks(unsigned precision) const;

    // Empty for times after the year 9999.
    Bastra::String toUtcString(unsigned precision) const;
    Bastra::String toLocalString(unsigned precision) const;
    Bastra::String toUtcDayOfYearString(unsigned precision) const;
    Bastra::String toJulianDateString(unsigned decimals) const;

    DateTime toUtcDateTime() const;
    DateTime toLocalDateTime() const;
    static Timestamp fromUtcDateTime(const DateTime& time);
    static Timestamp fromLocalDateTime(const DateTime& time);

private:
    std::int64_t m_ticks = 0;
};

using OptTimestamp = boost::optional<Timestamp>;

} // namespace Common
