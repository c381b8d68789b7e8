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

/// A point in time, in ticks of 100 ns since 1601-01-01 00:00:00 UTC. 0 means that there is no time yet.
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
    /// Returns UTC minus local time in minutes, at the time of this timestamp. The result is different in
    /// summer and winter.
    std::int32_t localBiasMinutes() const;

    /// Returns the ticks, rounded half up to `precision` digits of the second. Throws if `precision` is
    /// greater than 6.
    std::int64_t roundedTicks(unsigned precision) const;

    // Except for `toJulianDateString`, these functions return an empty string for times after the year 9999.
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
