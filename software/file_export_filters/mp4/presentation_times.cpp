#include "software/file_export_filters/mp4/presentation_times.h"

#include <algorithm>
#include <cmath>
#include <utility>

extern "C" {
#include <libavcodec/packet.h>
}

namespace Mp4 {

std::int64_t PresentationTimes::parts(double ticks) const {
    return std::llround(ticks * m_partsPerSecond / Common::Timestamp::ticksPerSecond);
}

void PresentationTimes::add(Common::Timestamp taken) {
    const double distance = double(taken - std::exchange(m_taken, taken));
    if (m_count++ == 0) {
        m_times.push_back(0);
        return;
    }
    std::int64_t time;
    if (distance == 0 && m_step > 0) {
        // The clock has a low resolution, so several pictures have the same time. Distribute them up to the
        // next step.
        time = m_times.back() + (parts(m_time + m_step) - m_times.back()) / 2;
    } else {
        constexpr double second = Common::Timestamp::ticksPerSecond, hour = 3600 * second;
        const double maxStep = std::clamp(5 * std::max(m_usual, m_last), second, hour);
        // True after pauses, if the clock was set back, and if it has never moved.
        const bool isUnknown = distance > maxStep || distance <= 0;
        const double step = isUnknown ? m_usual : distance;
        m_time += step;
        time = parts(m_time);
        if (distance > 0) {
            m_last = distance;
            m_step = step;
        }
    }
    m_times.push_back(std::max(time, m_times.back() + 1));
}

std::int64_t PresentationTimes::timeOf(std::int64_t picture) const {
    // Encoders also use numbers before the first picture.
    return picture < 0 ? picture : m_times.at(m_times.size() - std::size_t(m_count - picture));
}

void PresentationTimes::setTimes(AVPacket& packet, bool isEncoderAtItsEnd) {
    const bool isLast = ++m_packets == m_count && isEncoderAtItsEnd;
    while (m_count - std::int64_t(m_times.size()) < packet.dts)
        m_times.pop_front();
    packet.pts = timeOf(packet.pts);
    packet.dts = timeOf(packet.dts);
    packet.duration = parts(m_usual); // otherwise, players omit the last one
    if (!isLast)
        return;
    // This packet ends the video, even if its picture is shown before others.
    packet.dts = packet.pts;
    packet.duration += m_times.back() - packet.pts;
}

} // namespace Mp4
