/*
 * Answers the packet filter's protocol on a local socket, with one thread that accepts connections
 * and one more for each connection. A request is three 32-bit words (code, input size, room for
 * output) followed by the input; the reply is a result word, a size and the output. Rings are
 * plain byte queues: `store` appends packets with a size prefix and `Read` removes bytes from the
 * front. `m_mutex` guards the shared state, and `m_changed` wakes a connection that is blocked in
 * `Wait`.
 */
#include "tests/supplementary/devicedrivers/genicam/gige/packet_filter_peer.h"
#include "tests/supplementary/gevfilter/service/filter_socket.h"

#include <algorithm>
#include <cstring>

#include <sys/socket.h>
#include <unistd.h>

using namespace PacketFilter;

PacketFilterPeer::PacketFilterPeer(std::vector<Adapter> adapters)
    : m_adapters(std::move(adapters)), m_socket(openFilterSocket()) {
    // Started in the body, when all members exist, because the thread uses them at once.
    m_thread = std::thread([this] { accept(); });
}

PacketFilterPeer::~PacketFilterPeer() {
    // Makes the blocked `accept` fail. Once that thread has been joined, no connection or thread
    // is added any more, so the lists can be walked without the lock below.
    shutdown(m_socket, SHUT_RDWR);
    m_thread.join();
    close(m_socket);
    unlink(socketPath);
    {
        // The lock must be released before the threads are joined, as they need it to finish their
        // requests. Shutting down ends `recv`, `m_isEnding` ends `Wait`, and `resume` ends a
        // simulated hang.
        const std::lock_guard lock(m_mutex);
        m_isEnding = true;
        for (const int connection : m_connections)
            shutdown(connection, SHUT_RDWR);
        m_changed.notify_all();
    }
    resume();
    for (std::thread& thread : m_threads)
        thread.join();
    // Closed only after the joins, so that no thread uses a descriptor number that the system has
    // given to something else.
    for (const int connection : m_connections)
        close(connection);
}

std::vector<PacketFilterPeer::Entry> PacketFilterPeer::entries() const {
    const std::lock_guard lock(m_mutex);
    return m_entries;
}

int PacketFilterPeer::ringsInUse() const {
    const std::lock_guard lock(m_mutex);
    return int(std::ranges::count_if(m_rings, [](const auto& ring) { return ring.has_value(); }));
}

// The ring must be allocated. Each packet is preceded by its size in four bytes, so 100 bytes of
// data occupy 104.
void PacketFilterPeer::store(std::uint32_t ring, const Packets& packets) {
    const std::lock_guard lock(m_mutex);
    for (const QByteArray& packet : packets) {
        const auto size = std::uint32_t(packet.size());
        m_rings[ring]->append(reinterpret_cast<const char*>(&size), sizeof size).append(packet);
    }
    m_changed.notify_all();
}

void PacketFilterPeer::accept() {
    for (int connection; (connection = ::accept(m_socket, nullptr, nullptr)) >= 0;) {
        const std::lock_guard lock(m_mutex);
        m_connections.push_back(connection);
        m_threads.emplace_back([this, connection] { handleConnection(connection); });
    }
}

void PacketFilterPeer::handleConnection(int connection) {
    std::uint32_t request[3];
    while (recv(connection, request, sizeof request, MSG_WAITALL) == sizeof request) {
        QByteArray input(int(request[1]), 0);
        if (!input.isEmpty() && recv(connection, input.data(), request[1], MSG_WAITALL) != input.size())
            return;
        // While the peer hangs, the request has been read but is neither carried out nor answered.
        m_isHanging.wait(true);
        const std::optional<QByteArray> output = handleRequest(request[0], input);
        const std::uint32_t header[] = {output ? 0u : 1u, output ? std::uint32_t(output->size()) : 0u};
        QByteArray reply(reinterpret_cast<const char*>(header), sizeof header);
        reply += output.value_or(QByteArray()).left(int(request[2]));
        // Without the flag, a client that has already disconnected would end the whole test
        // process with SIGPIPE.
        send(connection, reply.constData(), std::size_t(reply.size()), MSG_NOSIGNAL);
    }
}

// Each record is a 16-bit length and then the bytes, so a name of 4 bytes takes 6.
QByteArray PacketFilterPeer::list(QByteArray Adapter::*field) const {
    QByteArray records;
    for (const Adapter& adapter : m_adapters) {
        const auto size = std::uint16_t((adapter.*field).size());
        records.append(reinterpret_cast<const char*>(&size), sizeof size).append(adapter.*field);
    }
    return records;
}

/// Returns nothing if the request is rejected.
std::optional<QByteArray> PacketFilterPeer::handleRequest(std::uint32_t code, const QByteArray& input) {
    std::unique_lock lock(m_mutex);
    // The input is interpreted both as a ring request and as a filter entry; the code decides
    // which one is used. Fields beyond a short input stay zero.
    RingRequest request{};
    std::memcpy(&request, input.constData(),
                std::min<std::size_t>(sizeof request, std::size_t(input.size())));
    Entry entry{};
    // The cast limits the copy to the plain base part. Copying over the whole `Entry` would
    // destroy its QByteArray.
    std::memcpy(static_cast<FilterEntry*>(&entry), input.constData(),
                std::min<std::size_t>(sizeof(FilterEntry), std::size_t(input.size())));
    entry.adapter = input.mid(sizeof(FilterEntry));
    switch (code) {
    case ListInstances:
        return list(&Adapter::name);
    case ListMacAddresses:
        return list(&Adapter::hardwareAddress);
    case AddFilter:
        m_entries.push_back(entry);
        return input;
    case RemoveFilters:
        std::erase_if(m_entries, [&](const Entry& each) { return each.ring == entry.ring; });
        return input;
    // Only looks for a ring, or returns -1 if all are taken. It isn't reserved until
    // `AllocateRing` is called.
    case FindFreeRing: {
        const auto free = std::ranges::find_if(m_rings, [](const auto& ring) { return !ring; });
        const auto index = free == m_rings.end() ? -1 : int(free - m_rings.begin());
        return QByteArray(reinterpret_cast<const char*>(&index), sizeof index);
    }
    case AllocateRing:
        // Zero frees the ring together with its content; any other value gives an empty one, which
        // grows as needed.
        m_rings[request.ring] = request.value == 0 ? std::nullopt : std::optional(QByteArray());
        return QByteArray();
    case Read: {
        QByteArray& ring = *m_rings[request.ring];
        // Ignores packet boundaries. If 12000 bytes are stored and 8000 requested each time, the
        // reads return 5000, 5000 and 2000.
        const QByteArray output = ring.left(std::min(maxReadSize, int(request.value)));
        ring.remove(0, output.size());
        return output;
    }
    case Wait:
        m_isWaitReleased = false;
        // Waiting releases the mutex, so `store` or a `ReleaseWait` from another connection can
        // get in and end it.
        m_changed.wait(lock, [&] {
            return m_isEnding || m_isWaitReleased || m_rings[request.ring]->size() >= int(request.value);
        });
        return QByteArray();
    case ReleaseWait:
        m_isWaitReleased = true;
        m_changed.notify_all();
        return QByteArray();
    default:
        return std::nullopt;
    }
}
