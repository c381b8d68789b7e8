#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <set>
#include <utility>

namespace Rtp {

/// Distinguishes the packets of a stream from those of an older stream. Many cameras continue to send an
/// older stream to the same port for up to some minutes if nobody has ended it.
class SenderFilter {
public:
    using Clock = std::chrono::steady_clock;
    /// The number in the packets and the port from which they come.
    struct Sender {
        std::uint32_t ssrc;
        int port;
        bool operator==(const Sender&) const = default;
    };

    /// What the camera has said of the stream, and the sources that were heard before it began.
    SenderFilter(std::optional<std::uint32_t> ssrc, int port, std::set<std::uint32_t> previousSsrcs)
        : m_ssrc(ssrc), m_port(port), m_previousSsrcs(std::move(previousSsrcs)) {}

    /// Whether a packet of this sender belongs to the stream.
    bool accepts(const Sender& sender, Clock::time_point now);

private:
    int rank(const Sender& sender) const;

    const std::optional<std::uint32_t> m_ssrc;
    const int m_port;
    const std::set<std::uint32_t> m_previousSsrcs;
    std::optional<Sender> m_chosen;
    int m_rank = -1;
    Clock::time_point m_lastTime = Clock::now();
};

} // namespace Rtp
