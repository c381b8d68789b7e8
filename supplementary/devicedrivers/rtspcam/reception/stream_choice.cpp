#include "supplementary/devicedrivers/rtspcam/reception/stream_choice.h"

namespace Rtp {

bool StreamChoice::accepts(const Sender& sender, Clock::time_point now) {
    // Some cameras send otherwise than they say: then whatever comes is better than nothing.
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

int StreamChoice::rank(const Sender& sender) const {
    const bool isAgreedPort = sender.port == m_port;
    if (sender.ssrc == m_ssrc)
        return 2 + isAgreedPort;
    return m_previousSsrcs.count(sender.ssrc) > 0 ? -1 : isAgreedPort;
}

} // namespace Rtp
