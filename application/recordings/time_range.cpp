/*
 * Converts between pixels and times on a strip and computes the range to show after zooming or
 * panning. Nothing here changes the range it is called on. New ranges go through `startingAt`,
 * except where the whole recording or the unchanged range is returned, so the limits of the
 * recording are enforced in one place.
 */
#include "application/recordings/time_range.h"

#include <cmath>

namespace Ostrel {

namespace {

/// One microsecond. Zooming in further would show nothing new, and the user couldn't zoom out again.
constexpr std::int64_t minLength = 10;

} // namespace

Common::Timestamp TimeRange::timeAt(int position, int width) const {
    if (position <= 0 || width <= 0)
        return start;
    if (position >= width)
        return stop;
    // Rounding up puts the result at or to the right of the pixel: with 10 units over 4 pixels,
    // position 1 gives 3, which `positionOf` maps to 1.2. Rounding down would give 2 and 0.8.
    return start + std::int64_t(std::ceil(double(position) * double(length()) / width));
}

double TimeRange::positionOf(Common::Timestamp time, int width) const {
    return length() == 0 ? width / 2.0 : width * (double(time - start) / double(length()));
}

TimeRange TimeRange::zoomedIn(const TimeRange& recordingRange, Common::Timestamp current) const {
    const std::int64_t half = std::max(length() / 2, minLength);
    return startingAt(recordingRange, current - half / 10, half);
}

TimeRange TimeRange::zoomedOut(const TimeRange& recordingRange, Common::Timestamp current) const {
    const std::int64_t twice = std::max(length(), minLength) * 2;
    // Shows the whole recording once the new range would cover slightly more than half of it: for
    // a range of 100, up to a recording length of 397.
    return double(recordingRange.length()) < 1.99 * double(twice)
               ? recordingRange
               : startingAt(recordingRange, current - twice / 10, twice);
}

TimeRange TimeRange::pannedBack(const TimeRange& recordingRange) const {
    return startingAt(recordingRange, start - length(), length());
}

TimeRange TimeRange::pannedForward(const TimeRange& recordingRange) const {
    return startingAt(recordingRange, stop, length());
}

TimeRange TimeRange::pannedTo(const TimeRange& recordingRange, Common::Timestamp time) const {
    if (contains(time))
        return *this;
    return startingAt(recordingRange, time > stop ? time : time - length(), length());
}

/// Returns a range that is moved or shortened if necessary to fit into the recording.
TimeRange TimeRange::startingAt(const TimeRange& recordingRange, Common::Timestamp first,
                                std::int64_t length) const {
    // Shorten first, because `std::clamp` needs a lower bound that isn't above the upper one.
    length = std::min(length, recordingRange.length());
    first = std::clamp(first, recordingRange.start, recordingRange.stop - length);
    return {first, first + length};
}

} // namespace Ostrel
