/*
 * Derives the display rate from the time between successive calls of `countFrame`.
 */
#include "application/cameras/display_rate.h"

#include <numeric>

namespace Ostrel {

void DisplayRate::countFrame() {
    constexpr std::size_t intervals = 30;
    if (m_sinceLast.isValid())
        m_intervals.push_back(double(m_sinceLast.nsecsElapsed()) / 1e9);
    m_sinceLast.start();
    if (m_intervals.size() > intervals)
        m_intervals.pop_front();
    // 30 intervals need 31 frames. At 40 ms each they add up to 1.2 s, so the rate is 25. The 1e-9
    // prevents a division by zero.
    if (m_intervals.size() == intervals)
        m_rate = intervals / std::accumulate(m_intervals.begin(), m_intervals.end(), 1e-9);
}

void DisplayRate::reset() {
    *this = {};
}

} // namespace Ostrel
