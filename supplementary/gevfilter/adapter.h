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
    /// In UTF-16, as clients know it.
    std::string name;
    std::string hardwareAddress;
    int index;

    /// Those there are, the newest first.
    static std::vector<AdapterDescription> all();
};

/// What is gathered of an adapter's packets. It only listens while there are entries.
class Adapter {
public:
    using Rings = std::array<std::shared_ptr<Ring>, PacketFilter::ringCount>;

    explicit Adapter(int index) : m_index(index) {}

    int index() const { return m_index; }
    const Rings& rings() const { return m_rings; }
    void setRing(std::uint32_t number, std::shared_ptr<Ring> ring);
    void freeRingsOf(pid_t owner);

    /// One too many is ignored. Raises `std::system_error`: the adapter can't be listened to.
    void addEntry(SocketEntry entry);
    void removeEntries(std::uint32_t ring);
    std::size_t entriesOf(uid_t user) const;

    /// Readable when there is something to receive; -1: it doesn't listen.
    int handle() const { return m_socket ? m_socket->handle() : -1; }
    void receive(const UdpSockets& sockets);
    /// After an error. False: the adapter is gone.
    bool recover();

private:
    const int m_index;
    Rings m_rings;
    /// Each one's ring is there.
    std::vector<SocketEntry> m_entries;
    std::optional<PacketSocket> m_socket;
};
