#include "supplementary/gevfilter/adapter.h"

#include <algorithm>
#include <system_error>
#include <utility>

#include <ifaddrs.h>
#include <linux/if_packet.h>
#include <net/if.h>
#include <net/if_arp.h>
#include <sys/socket.h>

namespace {

std::string toUtf16(const char* ascii) {
    std::string result;
    for (; *ascii; ++ascii)
        result.append({*ascii, '\0'});
    return result;
}

} // namespace

std::vector<AdapterDescription> AdapterDescription::all() {
    std::vector<AdapterDescription> result;
    ifaddrs* first = nullptr;
    if (getifaddrs(&first) != 0)
        return result;
    const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> list(first, freeifaddrs);
    for (const ifaddrs* each = first; each; each = each->ifa_next) {
        if (!each->ifa_addr || each->ifa_addr->sa_family != AF_PACKET)
            continue;
        const auto& address = *reinterpret_cast<const sockaddr_ll*>(each->ifa_addr);
        if (address.sll_hatype == ARPHRD_ETHER && address.sll_halen > 0)
            result.push_back({toUtf16(each->ifa_name),
                              std::string(reinterpret_cast<const char*>(address.sll_addr), address.sll_halen),
                              address.sll_ifindex});
    }
    std::ranges::sort(result, std::greater(), &AdapterDescription::index);
    return result;
}

void Adapter::setRing(std::uint32_t number, std::shared_ptr<Ring> ring) {
    if (!ring)
        removeEntries(number);
    m_rings[number] = std::move(ring);
}

void Adapter::freeRingsOf(pid_t owner) {
    for (std::uint32_t number = 0; number < m_rings.size(); ++number)
        if (m_rings[number] && m_rings[number]->owner().pid == owner)
            setRing(number, nullptr);
}

void Adapter::addEntry(SocketEntry entry) {
    if (m_entries.size() == PacketFilter::maxEntriesPerInstance)
        return;
    // Earlier datagrams may have been meant for another user.
    entry.first = m_socket ? m_socket->next() : 0;
    std::vector<SocketEntry> entries = m_entries;
    entries.push_back(entry);
    if (m_socket)
        m_socket->setEntries(entries);
    else
        m_socket.emplace(m_index, entries);
    m_entries = std::move(entries);
}

void Adapter::removeEntries(std::uint32_t ring) {
    if (std::erase_if(m_entries, [&](const SocketEntry& entry) { return entry.ring == ring; }) == 0)
        return;
    if (m_entries.empty()) {
        m_socket.reset();
        return;
    }
    try {
        m_socket->setEntries(m_entries);
    } catch (const std::system_error&) {
        // The kernel continues to use the previous entries. Packets that match only a removed entry are
        // ignored.
    }
}

std::size_t Adapter::entriesOf(uid_t user) const {
    return std::size_t(std::ranges::count_if(
        m_entries, [&](const SocketEntry& entry) { return m_rings[entry.ring]->owner().uid == user; }));
}

void Adapter::receive(const UdpSockets& sockets) {
    // Check whether an entry's socket still has its port after all these datagrams have arrived. If so, it
    // also had the port when they arrived.
    std::vector<std::optional<bool>> hasSocket(m_entries.size());
    m_socket->receive([&](const PacketSocket::Datagram& datagram) {
        for (std::size_t i = 0; i < m_entries.size(); ++i) {
            SocketEntry& entry = m_entries[i];
            if (!datagram.matches(entry))
                continue;
            Ring& ring = *m_rings[entry.ring];
            if (!hasSocket[i])
                hasSocket[i] = sockets.has(ring.owner().uid, entry, m_index);
            if (*hasSocket[i])
                ring.store(datagram.payload);
        }
    });
}

bool Adapter::recover() {
    // Reading the error clears it.
    int error = 0;
    socklen_t size = sizeof error;
    getsockopt(handle(), SOL_SOCKET, SO_ERROR, &error, &size);
    char name[IF_NAMESIZE];
    return if_indextoname(unsigned(m_index), name) != nullptr;
}
