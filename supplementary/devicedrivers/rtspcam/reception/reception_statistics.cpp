#include "supplementary/devicedrivers/rtspcam/reception/reception_statistics.h"

#include <QDataStream>

#include <algorithm>

namespace Rtp {

void ReceptionStatistics::add(const Packet& packet) {
    if (packet.ssrc != m_ssrc) {
        *this = {};
        m_ssrc = packet.ssrc;
        m_highestSequenceNumber = m_reportedSequenceNumber = packet.sequenceNumber - 1u;
    }
    const auto advance = static_cast<std::int16_t>(packet.sequenceNumber - m_highestSequenceNumber);
    if (advance > 0) {
        m_highestSequenceNumber += advance;
        m_lost += advance - 1;
    } else {
        // This packet was overtaken by later ones and counted as lost, or it has arrived twice.
        --m_lost;
    }
}

QByteArray ReceptionStatistics::makeReport() {
    const std::int64_t newlySent = m_highestSequenceNumber - m_reportedSequenceNumber;
    const std::int64_t newlyLost = std::max<std::int64_t>(m_lost - m_reportedLost, 0);
    const auto lostPer256 = quint32(256 * newlyLost / std::max<std::int64_t>(newlySent, 1));
    const auto lost = quint32(std::clamp<std::int64_t>(m_lost, 0, 0x7FFFFF));
    m_reportedSequenceNumber = m_highestSequenceNumber;
    m_reportedLost = m_lost;

    // The report has two parts. Each begins with its type and size.
    constexpr quint32 receiverReport = 0x81C90007, sourceDescription = 0x81CA0004, notMeasured = 0;
    constexpr char name[] = "\x01\x08Ventrock\0";
    const quint32 receiver = *m_ssrc + 1; // any number that isn't the camera's
    QByteArray report;
    QDataStream stream(&report, QIODevice::WriteOnly);
    stream << receiverReport << receiver << *m_ssrc << (lostPer256 << 24 | lost) << m_highestSequenceNumber;
    // The jitter, and two times that refer to the camera's own reports.
    stream << notMeasured << notMeasured << notMeasured;
    // The standard requires each report to name its sender.
    stream << sourceDescription << receiver;
    stream.writeRawData(name, sizeof name);
    return report;
}

} // namespace Rtp
