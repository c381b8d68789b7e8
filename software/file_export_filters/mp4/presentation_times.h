#pragma once

#include "common/system/timestamp.h"

#include <cstdint>
#include <deque>

struct AVPacket;

namespace Mp4 {

/// Determines when each picture of a video is shown if the frame rate in the settings is 0. The pictures are
/// then shown as they were taken, but without pauses.
class PresentationTimes {
public:
    /// The packets get times in units of 1 / `partsPerSecond` seconds. Where the clock is of no use, the
    /// video continues at `usualRate`, in pictures per second.
    PresentationTimes(int partsPerSecond, double usualRate)
        : m_partsPerSecond(partsPerSecond), m_usual(Common::Timestamp::ticksPerSecond / usualRate) {}

    /// Adds the next picture for the encoder.
    void add(Common::Timestamp taken);
    bool isEmpty() const { return m_count == 0; }
    /// Must be called for each packet in turn. Replaces its times, which are still the numbers of pictures.
    void setTimes(AVPacket& packet, bool isEncoderAtItsEnd);

private:
    std::int64_t parts(double ticks) const;
    std::int64_t timeOf(std::int64_t picture) const;

    const int m_partsPerSecond;
    // Distances from one picture to the next, in ticks: the usual one, the last one between pictures with
    // different times, and the one that the video uses for these.
    const double m_usual;
    double m_last = 0, m_step = 0;
    double m_time = 0; ///< time of the latest picture in the video, by the clock
    Common::Timestamp m_taken;

    std::int64_t m_count = 0, m_packets = 0;
    /// Times of the latest pictures, as far back as the encoder may still refer to them.
    std::deque<std::int64_t> m_times;
};

} // namespace Mp4
