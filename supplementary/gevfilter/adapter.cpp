#include "supplementary/gevfilter/adapter.h"

#include <algorithm>
#include <iterator>
#include <system_error>
#include <utility>

#include <ifaddrs.h>
#include <linux/if_packet.h>
#include <net/if.h>
#include <net/if_arp.h>
#include <sys/socket.h>

using PacketFilter::FilterEntry;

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

void Adapter::addEntry(const FilterEntry& entry) {
    if (m_entries.size() == PacketFilter::entriesPerInstance)
        return;
    std::vector<FilterEntry> entries = m_entries;
    entries.push_back(entry);
    if (m_socket)
        m_socket->setEntries(entries);
    else
        m_socket.emplace(m_index, entries);
    m_entries = std::move(entries);
    m_lastLook = {};
}

void Adapter::removeEntries(std::uint32_t ring) {
    if (std::erase_if(m_entries, [&](const FilterEntry& entry) { return entry.ring == ring; }) == 0)
        return;
    m_lastLook = {};
    if (m_entries.empty()) {
        m_socket.reset();
        return;
    }
    try {
        m_socket->setEntries(m_entries);
    } catch (const std::system_error&) {
        // The kernel keeps the earlier ones: what comes in for them is ignored.
    }
}

std::size_t Adapter::entriesOf(uid_t user) const {
    return std::size_t(std::ranges::count_if(
        m_entries, [&](const FilterEntry& entry) { return m_rings[entry.ring]->owner().uid == user; }));
}

void Adapter::receive(const UdpSockets& sockets) {
    // A port may be somebody else's by now.
    constexpr std::chrono::milliseconds longestTrust{250};
    if (const auto now = std::chrono::steady_clock::now(); now - m_lastLook >= longestTrust) {
        m_heard.clear();
        std::ranges::copy_if(m_entries, std::back_inserter(m_heard), [&](const FilterEntry& entry) {
            return sockets.has(m_rings[entry.ring]->owner().uid, entry, m_index);
        });
        m_lastLook = now;
    }
    m_socket->receive([&](const PacketSocket::Datagram& datagram) {
        for (const FilterEntry& entry : m_heard)
            if (datagram.matches(entry))
                m_rings[entry.ring]->store(datagram.payload);
    });
}

bool Adapter::recover() {
    // Asked for, it is forgotten.
    int error = 0;
    socklen_t size = sizeof error;
    getsockopt(handle(), SOL_SOCKET, SO_ERROR, &error, &size);
    char name[IF_NAMESIZE];
    return if_indextoname(unsigned(m_index), name) != nullptr;
}
