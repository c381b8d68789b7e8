/*
 * Waits for connections, packets and requests with poll, and handles whatever is ready in rounds.
 * A round answers finished waits and prepares some ring memory before it polls; then it moves
 * packets into the rings, serves the clients, removes closed connections and accepts a new one.
 * Requests about rings and filters carry a record and an adapter's name, which lead to the ring. A
 * ring belongs to the process that allocated it and is freed after that process's last connection,
 * while the limits count per user.
 */
#include "supplementary/gevfilter/service.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <new>
#include <optional>
#include <set>
#include <system_error>
#include <utility>
#include <vector>

#include <poll.h>
#include <sys/socket.h>

using namespace std::chrono_literals;
using namespace PacketFilter;

namespace {

constexpr std::chrono::milliseconds idleTimeout = 10s;
constexpr std::size_t maxClients = 512;

/// Reads a record, and the adapter's name after it. Returns nothing if they are invalid.
template <typename Record>
std::optional<std::pair<Record, std::string>> read(const std::string& input) {
    Record record;
    if (input.size() < sizeof record)
        return {};
    std::memcpy(&record, input.data(), sizeof record);
    // The size check above keeps this subtraction from wrapping around. Rejecting large ring
    // numbers here lets the other methods use them as an index without another check.
    if (record.nameLength > input.size() - sizeof record || record.ring >= ringCount)
        return {};
    return std::pair(record, input.substr(sizeof record, record.nameLength));
}

std::optional<AdapterDescription> findAdapter(const std::string& name) {
    for (AdapterDescription& each : AdapterDescription::all())
        if (each.name == name)
            return std::move(each);
    return {};
}

} // namespace

// Connections

void Service::run() {
    constexpr short end = POLLRDHUP | POLLHUP | POLLERR;
    for (std::vector<pollfd> polls;; polls.clear()) {
        // Packets stored in the previous round may have completed a wait. This must be found out
        // before polling, which may otherwise sleep without a time limit.
        for (Client& client : m_clients)
            client.checkWait();
        const bool isPreparing = prepareRings();
        polls.push_back({m_socket.number(), POLLIN, 0});
        for (const auto& [name, adapter] : m_adapters)
            polls.push_back({adapter.handle(), POLLIN, 0});
        for (const Client& client : m_clients)
            polls.push_back({client.handle(), client.eventsToPoll(), 0});
        // While memory is being prepared, poll only looks for events and returns at once, so
        // preparation continues in the next round. The idle timeout applies only when there are no
        // clients.
        const int timeout = isPreparing ? 0 : m_clients.empty() ? int(idleTimeout.count()) : -1;
        if (poll(polls.data(), polls.size(), timeout) == 0 && !isPreparing)
            return;

        auto event = polls.begin();
        // The socket for new connections was shut down.
        if (event->revents & end)
            return;
        // The results lie in the order in which they were added: the listening socket, the
        // adapters, the clients. Neither container may change before its loop below has passed it,
        // so a new connection is only noted here.
        const bool isCalled = event++->revents != 0;
        for (auto each = m_adapters.begin(); each != m_adapters.end(); ++event) {
            if (event->revents & POLLIN)
                each->second.receive(m_sockets);
            // The adapter may have been unplugged.
            const bool isUnplugged = event->revents & POLLERR && !each->second.recover();
            // The loop moves to the next result for an erased adapter too, because the list of
            // results still contains it.
            each = isUnplugged ? m_adapters.erase(each) : std::next(each);
        }
        for (Client& client : m_clients) {
            const short events = event++->revents;
            if (events & POLLOUT)
                client.send();
            // Handle only one request of each client, because packets must be received in between.
            if (events & POLLIN)
                if (const auto request = client.takeRequest())
                    handleRequest(client, *request);
            // The client is only marked, because erasing it here would invalidate the loop's
            // iterator.
            if (events & end)
                client.setDisconnected();
        }
        // This comes before accepting, so that closed connections no longer count towards the
        // limits.
        removeDisconnectedClients();
        if (isCalled)
            acceptClient();
    }
}

bool Service::prepareRings() {
    // One call prepares at most 2 MiB of a single ring, so a ring of 64 MiB takes 32 rounds, with
    // packets and requests handled in between.
    for (auto& [name, adapter] : m_adapters)
        for (const std::shared_ptr<Ring>& ring : adapter.rings())
            if (ring && ring->prepare())
                return true;
    return false;
}

void Service::acceptClient() {
    const int connection = accept4(m_socket.number(), nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK);
    if (connection < 0)
        return;
    // The user is known only once the client exists, so it is added first and counted along with
    // the others. If it exceeds a limit, it is the last element and is removed again.
    const uid_t user = m_clients.emplace_back(connection).process().uid;
    const auto ofUser =
        std::ranges::count_if(m_clients, [&](const Client& each) { return each.process().uid == user; });
    if (m_clients.size() > maxClients || ofUser > maxConnectionsPerUser)
        m_clients.pop_back();
}

void Service::removeDisconnectedClients() {
    std::set<pid_t> owners;
    std::erase_if(m_clients, [&](const Client& client) {
        if (client.isDisconnected())
            owners.insert(client.process().pid);
        return client.isDisconnected();
    });
    // A process can have several connections. Its rings must survive as long as one of them is
    // left.
    for (const Client& client : m_clients)
        owners.erase(client.process().pid);
    for (const pid_t owner : owners)
        for (auto& [name, adapter] : m_adapters)
            adapter.freeRingsOf(owner);
}

// Requests

void Service::handleRequest(Client& client, const Client::Request& request) {
    switch (request.code) {
    case ListInstances:
    case ListSecondNames:
        return list(client, &AdapterDescription::name, request.maxOutputSize);
    case ListMacAddresses:
        return list(client, &AdapterDescription::hardwareAddress, request.maxOutputSize);
    case ClearRings:
        // Here, the whole input is the adapter's name, without a record before it.
        if (const auto adapter = m_adapters.find(request.input); adapter != m_adapters.end())
            adapter->second.freeRingsOf(client.process().pid);
        return client.respond(Success);
    case AddFilter:
    case RemoveFilters:
        return changeEntries(client, request);
    case Read:
    case AllocateRing:
    case FindFreeRing:
    case Wait:
    case ReleaseWait:
        return handleRingRequest(client, request);
    default:
        return client.respond(Success);
    }
}

void Service::list(Client& client, std::string AdapterDescription::*field, std::uint32_t maxSize) {
    std::string records;
    for (const AdapterDescription& adapter : AdapterDescription::all()) {
        const std::string& text = adapter.*field;
        const auto length = std::uint16_t(text.size());
        std::string record(reinterpret_cast<const char*>(&length), sizeof length);
        record += text;
        // If a record doesn't fit completely, write zeros instead.
        const bool fits = records.size() + record.size() <= maxSize;
        records += fits ? record : std::string(record.size(), '\0');
    }
    // Zeros count towards the size as well. If 10 bytes are allowed and the records take 6 and 7,
    // the second becomes 7 zeros, and the total of 13 leads to `BufferTooSmall`.
    client.respond(records.size() <= maxSize ? Success : BufferTooSmall, records);
}

void Service::changeEntries(Client& client, const Client::Request& request) {
    const auto input = read<FilterEntry>(request.input);
    if (!input)
        return client.respond(InvalidParameter);
    const auto& [entry, name] = *input;
    // If this is true, the adapter exists, so the calls of `at` below can't throw.
    const bool isOwn = ownRing(client, name, entry.ring) != nullptr;
    if (request.code == RemoveFilters) {
        if (isOwn)
            m_adapters.at(name).removeEntries(entry.ring);
        return client.respond(Success);
    }
    if (!isOwn || entry.destinationPort == 0)
        return client.respond(InvalidParameter);
    const uid_t user = client.process().uid;
    Adapter& adapter = m_adapters.at(name);
    SocketEntry socketEntry{entry};
    // Rings belong to a process, but sockets and the number of entries are checked for the user.
    if (!m_sockets.has(user, socketEntry, adapter.index()) ||
        !UdpSockets::guard(socketEntry, adapter.index()))
        return client.respond(InvalidParameter);
    if (adapter.entriesOf(user) >= maxEntriesPerUser)
        return client.respond(InsufficientResources);
    // Without this handler, the exception would leave `run` and end the service for all clients.
    try {
        adapter.addEntry(socketEntry);
        client.respond(Success);
    } catch (const std::system_error& error) {
        std::fprintf(stderr, "%s\n", error.what());
        client.respond(InsufficientResources);
    }
}

void Service::handleRingRequest(Client& client, const Client::Request& request) {
    const auto input = read<RingRequest>(request.input);
    if (!input)
        return client.respond(InvalidParameter);
    const auto& [record, name] = *input;
    const std::shared_ptr<Ring> ring = ownRing(client, name, record.ring);
    switch (request.code) {
    case Read:
        return client.respondWithData(ring, record.value);
    case AllocateRing:
        // The method checks the owner itself, because `ring` is null both for a free number and
        // for another program's ring.
        return client.respond(allocateRing(client.process(), name, record.ring, record.value));
    case FindFreeRing:
        return findFreeRing(client, name);
    case Wait:
        if (!ring)
            return client.respond(InvalidParameter);
        // Only one client at a time waits for a ring. A second one gets its response immediately.
        if (std::ranges::any_of(m_clients, [&](const Client& each) { return each.isWaitingFor(ring); }))
            return client.respond(Success);
        return client.beginWait(ring, record.value);
    case ReleaseWait:
        // The wait occupies its own connection, so the release arrives on another one and all
        // clients must be searched. A null ring must be excluded, because it would equal the
        // expired pointer of a client whose ring is gone.
        for (Client& each : m_clients)
            if (ring && each.isWaitingFor(ring))
                each.endWait();
        return client.respond(Success);
    }
}

/// Returns null if the ring doesn't exist or belongs to another program.
std::shared_ptr<Ring> Service::ownRing(const Client& client, const std::string& name,
                                       std::uint32_t number) const {
    const auto adapter = m_adapters.find(name);
    if (adapter == m_adapters.end())
        return nullptr;
    const std::shared_ptr<Ring>& ring = adapter->second.rings()[number];
    return ring && ring->owner().pid == client.process().pid ? ring : nullptr;
}

void Service::findFreeRing(Client& client, const std::string& name) const {
    // An adapter without an entry in `m_adapters` has no rings yet, so number 0 is free. The
    // number isn't reserved: another program may take it before this client allocates the ring.
    std::uint32_t free = 0;
    if (const auto adapter = m_adapters.find(name); adapter != m_adapters.end()) {
        const Adapter::Rings& rings = adapter->second.rings();
        const auto found = std::ranges::find(rings, nullptr);
        free = found == rings.end() ? noRing : std::uint32_t(found - rings.begin());
    }
    client.respond(Success, std::string(reinterpret_cast<const char*>(&free), sizeof free));
}

/// Returns true if the user's limits allow this ring in addition to the others.
bool Service::mayHaveRing(uid_t user, const Adapter& adapter, std::uint32_t number,
                          std::uint32_t mebibytes) const {
    // This must come before the sum, which has only 32 bits: 0xFFFFFFFF and a ring of 1 MiB would
    // add up to 0.
    if (mebibytes > maxMebibytesPerRing)
        return false;
    std::uint32_t ringsThere = 0, mebibytesInAll = mebibytes;
    for (const auto& [name, each] : m_adapters)
        for (std::uint32_t i = 0; i < ringCount; ++i) {
            const std::shared_ptr<Ring>& ring = each.rings()[i];
            // The ring with the same number is left out, because the new one would replace it.
            if (!ring || ring->owner().uid != user || (&each == &adapter && i == number))
                continue;
            // Rings are counted for this adapter only, but memory for all adapters.
            ringsThere += &each == &adapter;
            mebibytesInAll += ring->capacity() >> 20;
        }
    // The new ring is missing from `ringsThere` but included in `mebibytesInAll`, hence the
    // different comparisons.
    return ringsThere < maxRingsPerUser && mebibytesInAll <= maxMebibytesPerUser;
}

Status Service::allocateRing(const ucred& owner, const std::string& name, std::uint32_t number,
                             std::uint32_t mebibytes) {
    auto adapter = m_adapters.find(name);
    if (adapter != m_adapters.end() && adapter->second.rings()[number] &&
        adapter->second.rings()[number]->owner().pid != owner.pid)
        return InsufficientResources;
    // A size of 0 frees the ring. This needs no lookup in the system, so it also works after the
    // adapter has disappeared.
    if (mebibytes == 0) {
        if (adapter != m_adapters.end())
            adapter->second.setRing(number, nullptr);
        return Success;
    }
    const auto description = findAdapter(name);
    if (!description)
        return InvalidParameter;
    // Another adapter may have this name now.
    if (adapter != m_adapters.end() && adapter->second.index() != description->index)
        m_adapters.erase(adapter);
    // An adapter that is still there is kept, along with its other rings.
    adapter = m_adapters.try_emplace(name, description->index).first;
    try {
        // Exceeding a limit is treated like a lack of memory, so both end in the handler below.
        if (!mayHaveRing(owner.uid, adapter->second, number, mebibytes))
            throw std::bad_alloc();
        adapter->second.setRing(number, std::make_shared<Ring>(mebibytes << 20, owner));
        return Success;
    } catch (const std::bad_alloc&) {
        // A failed request also frees the ring that the program previously had under this number.
        adapter->second.setRing(number, nullptr);
        return InsufficientResources;
    }
}
