#pragma once

#include "interfaces/packet_filter.h"
#include "supplementary/gevfilter/packet_socket.h"
#include "supplementary/gevfilter/ring.h"
#include "supplementary/gevfilter/udp_sockets.h"

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

/// An Ethernet adapter of this computer.
struct AdapterDescription {
    /// In UTF-16, as clients expect it.
    std::string name;
    std::string hardwareAddress;
    int index;

    /// Returns all Ethernet adapters, the newest first.
    static std::vector<AdapterDescription> all();
};

/// Receives the packets of one adapter and stores them in rings. Listens to the adapter only while there are
/// entries.
class Adapter {
public:
    using Rings = std::array<std::shared_ptr<Ring>, PacketFilter::ringCount>;

    explicit Adapter(int index) : m_index(index) {}

    int index() const { return m_index; }
    const Rings& rings() const { return m_rings; }
    void setRing(std::uint32_t number, std::shared_ptr<Ring> ring);
    void freeRingsOf(pid_t owner);

    /// Ignores the entry if there are too many. Throws `std::system_error` if the adapter's packets can't be
    /// received.
    void addEntry(SocketEntry entry);
    void removeEntries(std::uint32_t ring);
    std::size_t entriesOf(uid_t user) const;

    /// Returns a file descriptor that is readable when packets have arrived, or -1 while there are no
    /// entries.
    int handle() const { return m_socket ? m_socket->handle() : -1; }
    void receive(const UdpSockets& sockets);
    /// Must be called after an error. Returns false if the adapter no longer exists.
    bool recover();

private:
    const int m_index;
    Rings m_rings;
    /// The ring of each entry exists.
    std::vector<SocketEntry> m_entries;
    std::optional<PacketSocket> m_socket;
};
