#include "supplementary/gevfilter/udp_sockets.h"

#include <algorithm>
#include <cstdio>
#include <fstream>
#include <string>

using std::chrono::steady_clock;

void UdpSockets::read() {
    m_sockets.clear();
    std::ifstream list("/proc/net/udp");
    for (std::string line; std::getline(list, line);) {
        unsigned address, port, user;
        // Place, local address, remote address, state, queues, timer, repetitions, user
        if (std::sscanf(line.c_str(), "%*u: %x:%x %*x:%*x %*x %*x:%*x %*x:%*x %*x %u", &address, &port,
                        &user) == 3)
            m_sockets.emplace_back(user, std::uint16_t(port), address);
    }
    std::ranges::sort(m_sockets);
    m_lastRead = steady_clock::now();
}

void UdpSockets::refresh() {
    constexpr std::chrono::milliseconds shortestAge{250};
    if (steady_clock::now() - m_lastRead >= shortestAge)
        read();
}

bool UdpSockets::has(uid_t user, std::uint32_t address, std::uint16_t port) const {
    return std::ranges::binary_search(m_sockets, Socket(user, port, address)) ||
           std::ranges::binary_search(m_sockets, Socket(user, port, 0));
}
