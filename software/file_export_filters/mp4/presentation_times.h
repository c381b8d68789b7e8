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
    /// In parts of a second. Where the clock tells nothing, the film goes on at its usual rate.
    PresentationTimes(int partsPerSecond, double usualRate)
        : m_partsPerSecond(partsPerSecond), m_usual(Common::Timestamp::ticksPerSecond / usualRate) {}

    /// The next picture that goes to the encoder.
    void add(Common::Timestamp taken);
    bool isEmpty() const { return m_count == 0; }
    /// For each packet in its turn, whose times are still numbers of pictures.
    void setTimes(AVPacket& packet, bool isEncoderAtItsEnd);

private:
    std::int64_t parts(double ticks) const;
    std::int64_t timeOf(std::int64_t picture) const;

    const int m_partsPerSecond;
    // In ticks, from one picture to the next: as they usually come, as the last ones came whose times
    // differ, and as the film shows those.
    const double m_usual;
    double m_last = 0, m_step = 0;
    double m_time = 0; ///< of the latest picture in the film, by the clock
    Common::Timestamp m_taken;

    std::int64_t m_count = 0, m_packets = 0;
    /// Of the latest pictures, those that the encoder may still speak of.
    std::deque<std::int64_t> m_times;
};

} // namespace Mp4
