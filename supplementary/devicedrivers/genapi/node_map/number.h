#pragma once

#include <cmath>
#include <cstdint>
#include <limits>

namespace GenApi {

/// An integer or a floating-point number, for passing values between nodes.
class Number {
public:
    Number(std::int64_t value) : m_isWhole(true), m_whole(value) {}
    Number(double value) : m_isWhole(false), m_real(value) {}

    bool isWhole() const { return m_isWhole; }
    /// Returns the rounded number. If it doesn't fit, returns the closest possible integer.
    std::int64_t whole() const {
        if (m_isWhole)
            return m_whole;
        if (std::isnan(m_real))
            return 0;
        constexpr double limit = 0x1p63;
        return m_real >= limit    ? std::numeric_limits<std::int64_t>::max()
               : m_real <= -limit ? std::numeric_limits<std::int64_t>::min()
                                  : std::llround(m_real);
    }
    double real() const { return m_isWhole ? double(m_whole) : m_real; }

    friend bool operator<(Number left, Number right) {
        return left.m_isWhole && right.m_isWhole ? left.m_whole < right.m_whole : left.real() < right.real();
    }

private:
    bool m_isWhole;
    union {
        std::int64_t m_whole;
        double m_real;
    };
};

} // namespace GenApi
