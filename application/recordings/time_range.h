#pragma once

#include "common/system/timestamp.h"

#include <algorithm>

namespace Ostrel {

/// A range of time, as a strip of pixels shows it, and the ranges that zooming and panning show next.
/// `recordingRange` is the range of the whole recording, which they never leave.
struct TimeRange {
    Common::Timestamp start;
    Common::Timestamp stop;

    bool operator==(const TimeRange&) const = default;
    std::int64_t length() const { return stop - start; }
    bool contains(Common::Timestamp time) const { return time >= start && time <= stop; }
    Common::Timestamp clamped(Common::Timestamp time) const { return std::clamp(time, start, stop); }
    bool overlaps(const TimeRange& other) const { return other.start <= stop && other.stop >= start; }

    /// `position` counts from the strip's left edge; a position beside the strip stands for its nearest end.
    Common::Timestamp timeAt(int position, int width) const;
    /// The middle, where the range has no length.
    double positionOf(Common::Timestamp time, int width) const;

    // With the current time a tenth from the left

    TimeRange zoomedIn(const TimeRange& recordingRange, Common::Timestamp current) const;
    TimeRange zoomedOut(const TimeRange& recordingRange, Common::Timestamp current) const;

    /// By its own length.
    TimeRange pannedBack(const TimeRange& recordingRange) const;
    TimeRange pannedForward(const TimeRange& recordingRange) const;
    /// As long as this one, with the time in it: turns the page when it isn't.
    TimeRange pannedTo(const TimeRange& recordingRange, Common::Timestamp time) const;

private:
    TimeRange startingAt(const TimeRange& recordingRange, Common::Timestamp first, std::int64_t length) const;
};

} // namespace Ostrel
