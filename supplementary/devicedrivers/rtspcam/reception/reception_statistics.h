#pragma once

#include "supplementary/devicedrivers/rtspcam/reception/rtp_packet.h"

#include <QByteArray>

#include <optional>

namespace Rtp {

/// Counts the packets of a stream, to report to the camera how many arrived. Some cameras end a stream if
/// they get no reports.
class ReceptionStatistics {
public:
    void add(const Packet& packet);
    /// Returns an RTCP packet with a receiver report (RFC 3550, section 6.4.2). At least one packet must have
    /// been added before.
    QByteArray makeReport();

private:
    /// The SSRC of the packets that are counted. When it changes, all counts start again.
    std::optional<std::uint32_t> m_ssrc;
    /// The highest packet number so far. It has 32 bits, so unlike the numbers in the packets, it doesn't
    /// start again at 0.
    std::uint32_t m_highestSequenceNumber = 0;
    /// Negative if more packets arrived twice than were lost.
    std::int64_t m_lost = 0;
    /// Both counts at the time of the previous report.
    std::uint32_t m_reportedSequenceNumber = 0;
    std::int64_t m_reportedLost = 0;
};

} // namespace Rtp
