#include "supplementary/devicedrivers/rtspcam/reception/sender_filter.h"

namespace Rtp {

bool SenderFilter::accepts(const Sender& sender, Clock::time_point now) {
    // Some cameras don't send their stream as announced. Accept such packets if no better ones arrive within
    // this time.
    constexpr std::chrono::seconds senderTimeout(1);
    if (sender != m_chosen) {
        if (rank(sender) <= m_rank && now - m_lastTime < senderTimeout)
            return false;
        m_chosen = sender;
        m_rank = rank(sender);
    }
    m_lastTime = now;
    return true;
}

int SenderFilter::rank(const Sender& sender) const {
    const bool isAgreedPort = sender.port == m_port;
    if (sender.ssrc == m_ssrc)
        return 2 + isAgreedPort;
    return m_previousSsrcs.count(sender.ssrc) > 0 ? -1 : isAgreedPort;
}

} // namespace Rtp
