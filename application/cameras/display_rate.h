#pragma once

#include <QElapsedTimer>

#include <deque>

namespace Ostrel {

/// How many frames a second a window shows, over the last 30 intervals between them.
class DisplayRate {
public:
    void countFrame();
    void reset();
    /// 0 until there are enough.
    double framesPerSecond() const { return m_rate; }

private:
    QElapsedTimer m_sinceLast;
    /// In seconds.
    std::deque<double> m_intervals;
    double m_rate = 0;
};

} // namespace Ostrel
