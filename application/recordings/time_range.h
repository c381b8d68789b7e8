#pragma once

#include "common/system/timestamp.h"

#include <algorithm>

namespace Ostrel {

/// A range of time, shown as a strip of pixels, and the ranges that are shown next after zooming and panning.
/// `recordingRange` is the range of the entire recording. The results never extend beyond it.
struct TimeRange {
    Common::Timestamp start;
    Common::Timestamp stop;

    bool operator==(const TimeRange&) const = default;
    std::int64_t length() const { return stop - start; }
    bool contains(Common::Timestamp time) const { return time >= start && time <= stop; }
    Common::Timestamp clamped(Common::Timestamp time) const { return std::clamp(time, start, stop); }
    bool overlaps(const TimeRange& other) const { return other.start <= stop && other.stop >= start; }

    /// `position` is in pixels from the left edge of the strip. Positions outside the strip return the
    /// nearest end.
    Common::Timestamp timeAt(int position, int width) const;
    /// Returns the middle of the strip if the range is empty.
    double positionOf(Common::Timestamp time, int width) const;

    // These place the current time at a tenth of the strip's width.

    TimeRange zoomedIn(const TimeRange& recordingRange, Common::Timestamp current) const;
    TimeRange zoomedOut(const TimeRange& recordingRange, Common::Timestamp current) const;

    /// These move the range by its own length.
    TimeRange pannedBack(const TimeRange& recordingRange) const;
    TimeRange pannedForward(const TimeRange& recordingRange) const;
    /// Returns this range if it contains `time`, otherwise a range of the same length that does.
    TimeRange pannedTo(const TimeRange& recordingRange, Common::Timestamp time) const;

private:
    TimeRange startingAt(const TimeRange& recordingRange, Common::Timestamp first, std::int64_t length) const;
};

} // namespace Ostrel
