#include "application/recordings/time_range.h"

#include <cmath>

namespace Ostrel {

namespace {

/// A microsecond: zooming in further would show nothing, and zooming out not lead back.
constexpr std::int64_t shortest = 10;

} // namespace

Common::Timestamp TimeRange::timeAt(int place, int width) const {
    if (place <= 0 || width <= 0)
        return start;
    if (place >= width)
        return stop;
    return start + std::int64_t(std::ceil(double(place) * double(length()) / width));
}

double TimeRange::placeOf(Common::Timestamp time, int width) const {
    return length() == 0 ? width / 2.0 : width * (double(time - start) / double(length()));
}

TimeRange TimeRange::zoomedIn(const TimeRange& whole, Common::Timestamp current) const {
    const std::int64_t half = std::max(length() / 2, shortest);
    return startingAt(whole, current - half / 10, half);
}

TimeRange TimeRange::zoomedOut(const TimeRange& whole, Common::Timestamp current) const {
    const std::int64_t twice = std::max(length(), shortest) * 2;
    return double(whole.length()) < 1.99 * double(twice) ? whole
                                                         : startingAt(whole, current - twice / 10, twice);
}

TimeRange TimeRange::pannedBack(const TimeRange& whole) const {
    return startingAt(whole, start - length(), length());
}

TimeRange TimeRange::pannedForward(const TimeRange& whole) const {
    return startingAt(whole, stop, length());
}

TimeRange TimeRange::turnedTo(const TimeRange& whole, Common::Timestamp time) const {
    if (contains(time))
        return *this;
    return startingAt(whole, time > stop ? time : time - length(), length());
}

/// Moved, or cut, to lie within the whole.
TimeRange TimeRange::startingAt(const TimeRange& whole, Common::Timestamp first, std::int64_t length) const {
    length = std::min(length, whole.length());
    first = std::clamp(first, whole.start, whole.stop - length);
    return {first, first + length};
}

} // namespace Ostrel
