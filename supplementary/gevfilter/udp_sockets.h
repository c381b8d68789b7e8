#pragma once

#include <chrono>
#include <cstdint>
#include <tuple>
#include <vector>

#include <sys/types.h>

/// Who listens for UDP on this computer: what comes for somebody is nobody else's.
class UdpSockets {
public:
    /// As the system lists them now.
    void read();
    /// Unless that was done a moment ago.
    void refresh();

    /// Whether datagrams for this place are that user's. The address in network order.
    bool has(uid_t user, std::uint32_t address, std::uint16_t port) const;

private:
    /// User, port, address; address 0: all of this computer's.
    using Socket = std::tuple<uid_t, std::uint16_t, std::uint32_t>;

    /// Sorted
    std::vector<Socket> m_sockets;
    std::chrono::steady_clock::time_point m_lastRead;
};
