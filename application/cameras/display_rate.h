#pragma once

#include <QElapsedTimer>

#include <deque>

namespace Ostrel {

/// Measures how many frames per second a window shows, averaged over the last 30 intervals.
class DisplayRate {
public:
    void countFrame();
    void reset();
    /// Returns 0 until enough frames have been counted.
    double framesPerSecond() const { return m_rate; }

private:
    QElapsedTimer m_sinceLast;
    /// Times between frames, in seconds.
    std::deque<double> m_intervals;
    double m_rate = 0;
};

} // namespace Ostrel
