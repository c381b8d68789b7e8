#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <set>
#include <utility>

namespace Rtp {

/// Distinguishes the packets of a stream from those of an older stream. If an older stream wasn't ended, many
/// cameras continue to send it to the same port for up to some minutes.
class SenderFilter {
public:
    using Clock = std::chrono::steady_clock;
    /// Identifies a sender by the SSRC in its packets and the port from which they come.
    struct Sender {
        std::uint32_t ssrc;
        int port;
        bool operator==(const Sender&) const = default;
    };

    /// `ssrc` and `port` are what the camera has announced for the stream. `previousSsrcs` contains the SSRCs
    /// of packets that arrived before the stream began.
    SenderFilter(std::optional<std::uint32_t> ssrc, int port, std::set<std::uint32_t> previousSsrcs)
        : m_ssrc(ssrc), m_port(port), m_previousSsrcs(std::move(previousSsrcs)) {}

    /// Returns true if packets from this sender belong to the stream.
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
