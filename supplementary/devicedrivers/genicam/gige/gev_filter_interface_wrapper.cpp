/*
 * Gets a camera's packets from the packet filter, which is reached over two local stream sockets.
 * The constructor finds the adapter's instance and reserves a ring. Afterwards, `addFilter` adds
 * what the ring collects, `waitForData` waits for enough bytes, and `receive` reads them and
 * passes the packets to the `ImageAssembler`. Waits have their own connection, so a pending one
 * doesn't hold up other requests. Responses don't say to which request they belong, so each must
 * be read before the next request is sent on the same connection.
 */
#include "supplementary/devicedrivers/genicam/gige/gev_filter_interface_wrapper.h"

#include <QtEndian>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <mutex>
#include <system_error>
#include <thread>
#include <utility>

#include <poll.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <sys/un.h>
#include <unistd.h>

using PacketFilter::Request;
using namespace std::chrono_literals;

/// Locked while a free ring is found and allocated, so that no other camera of this process finds the same
/// ring.
inline __attribute__((visibility("default"))) std::mutex packetFilterRings;

namespace {

constexpr std::uint32_t mebibytesOfRing = 16;
constexpr std::uint32_t maxListSize = 65536;
/// Interval between two calls to `WaitCallback`.
constexpr auto callInterval = 20ms;

struct RequestHeader {
    std::uint32_t code, inputSize, maxOutputSize;
};

[[noreturn]] void fail(int reason) {
    throw std::system_error(reason, std::generic_category(), "The packet filter doesn't answer");
}

// The record is copied as it lies in memory, so its layout is part of the protocol, and its
// numbers keep the byte order that they have there.
template <typename Record>
QByteArray withName(const Record& record, const QByteArray& name) {
    return QByteArray(reinterpret_cast<const char*>(&record), sizeof record) + name;
}

} // namespace

// The connection

GEVFilterInterfaceWrapper::Connection::Connection()
    : m_handle(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    // For the rest of a response whose beginning has arrived.
    constexpr timeval timeout{.tv_sec = 1, .tv_usec = 0};
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    std::strncpy(address.sun_path, PacketFilter::socketPath, sizeof address.sun_path - 1);
    setsockopt(m_handle, SOL_SOCKET, SO_RCVTIMEO, &timeout, sizeof timeout);
    setsockopt(m_handle, SOL_SOCKET, SO_SNDTIMEO, &timeout, sizeof timeout);
    if (connect(m_handle, reinterpret_cast<const sockaddr*>(&address), sizeof address) < 0) {
        close(m_handle);
        m_handle = -1;
    }
}

GEVFilterInterfaceWrapper::Connection::~Connection() {
    if (isOpen())
        close(m_handle);
}

void GEVFilterInterfaceWrapper::Connection::sendRequest(Request request, const QByteArray& input,
                                                        std::uint32_t maxOutputSize) const {
    const RequestHeader header{request, std::uint32_t(input.size()), maxOutputSize};
    const QByteArray message = withName(header, input);
    // Without `MSG_NOSIGNAL`, writing after the filter has closed the connection would raise
    // `SIGPIPE`, which ends the process by default.
    if (send(m_handle, message.constData(), std::size_t(message.size()), MSG_NOSIGNAL) != message.size())
        fail(errno);
}

std::size_t GEVFilterInterfaceWrapper::Connection::receive(void* bytes, std::size_t size, int flags) const {
    const ssize_t count = recv(m_handle, bytes, size, flags);
    // 0 means that the filter has closed the connection. With `MSG_WAITALL`, too few bytes can
    // also mean that the timeout of one second expired midway.
    if (count <= 0 || (flags & MSG_WAITALL && std::size_t(count) < size))
        fail(errno);
    return std::size_t(count);
}

GEVFilterInterfaceWrapper::Connection::ResponseHeader
GEVFilterInterfaceWrapper::Connection::takeHeader() const {
    ResponseHeader header;
    receive(&header, sizeof header, MSG_WAITALL);
    return header;
}

bool GEVFilterInterfaceWrapper::Connection::receiveResponse(std::uint32_t maxOutputSize,
                                                            std::vector<std::uint8_t>& output) const {
    const ResponseHeader header = takeHeader();
    // `output` may already hold data, so the new bytes go behind it. They are read even if the
    // request was rejected, because they would otherwise be taken for the next header.
    const std::size_t size = std::min(header.size, maxOutputSize), before = output.size();
    output.resize(before + size);
    if (size != 0)
        receive(output.data() + before, size, MSG_WAITALL);
    return header.status == 0;
}

// The ring

GEVFilterInterfaceWrapper::GEVFilterInterfaceWrapper(const QString& adapterHardwareAddress,
                                                     const QString& adapterName, WaitCallback waitCallback)
    : m_waitCallback(std::move(waitCallback)),
      m_status(open(QByteArray::fromHex(adapterHardwareAddress.toLatin1()),
                    QByteArray(reinterpret_cast<const char*>(adapterName.utf16()), 2 * adapterName.size()))) {
}

GEVFilterInterfaceWrapper::~GEVFilterInterfaceWrapper() {
    // `waitForResponse` also changes the status, so nothing more is sent once the callback has
    // given up on the filter.
    if (m_status != Ready)
        return;
    // Without a callback, `waitForResponse` returns at once, and the receive timeout of the socket
    // limits the wait for each answer.
    m_waitCallback = nullptr;
    try {
        exchange(Request::ReleaseWait, ringRequest(0));
        exchange(Request::RemoveFilters, filterEntry({}, {}, 0));
        exchange(Request::AllocateRing, ringRequest(0));
    } catch (const std::system_error&) {
        // The filter has ended, so the ring and its filter entries no longer exist.
    }
}

// Runs while `m_status` is being initialized. It may use the connections, `m_name` and `m_ring`,
// which are declared before it, but not `m_records`, which doesn't exist yet.
GEVFilterInterfaceWrapper::Status GEVFilterInterfaceWrapper::open(const QByteArray& hardwareAddress,
                                                                  const QByteArray& name) {
    if (!m_requests.isOpen() || !m_waits.isOpen())
        return NoService;
    try {
        requestList(Request::ListMacAddresses);
        const std::vector<QByteArray> addresses = takeList();
        requestList(Request::ListInstances);
        // Entry i of both lists belongs to the same adapter. If the addresses at 1 and 3 match,
        // `m_name` first becomes name 1, and name 3 replaces it only if it equals `name`. If no
        // name fits, the first adapter with this address is used.
        const std::vector<QByteArray> names = takeList();
        // Virtual adapters have the same hardware address as the adapter that they use, so the name may
        // decide.
        for (std::size_t i = 0; i < std::min(addresses.size(), names.size()); ++i)
            if (addresses[i] == hardwareAddress && (m_name.isEmpty() || names[i] == name))
                m_name = names[i];
        if (m_name.isEmpty())
            return NoInstance;

        // Polled, so that the callback is still called while another camera holds the lock. It
        // gets 0 ms because no request is running. The lock is kept until this function returns,
        // which covers both finding and allocating.
        std::unique_lock lock(packetFilterRings, std::defer_lock);
        while (!lock.try_lock()) {
            std::this_thread::sleep_for(callInterval);
            if (!m_waitCallback(0ms))
                return NoService;
        }
        // If ring 3 is found but can't be allocated, the search is repeated. Ring 4 then gets its
        // own attempt, whereas a second failure with ring 3 ends in `NoStorage`.
        for (std::uint32_t failedRing = PacketFilter::noRing;; failedRing = m_ring) {
            std::vector<std::uint8_t> free;
            if (!exchange(Request::FindFreeRing, ringRequest(0), sizeof m_ring, free) ||
                free.size() != sizeof m_ring)
                return NoRing;
            m_ring = qFromLittleEndian<std::uint32_t>(free.data());
            if (m_ring >= PacketFilter::ringCount)
                return NoRing;
            if (exchange(Request::AllocateRing, ringRequest(mebibytesOfRing)))
                return Ready;
            // If the filter finds the same ring again, it has no memory for it. Otherwise, another program
            // was faster.
            if (m_ring == failedRing)
                return NoStorage;
        }
    } catch (const std::system_error&) {
        return NoService;
    }
}

void GEVFilterInterfaceWrapper::waitForResponse() {
    const auto begin = std::chrono::steady_clock::now();
    pollfd response{m_requests.handle(), POLLIN, 0};
    // `poll` also returns when the filter closes the connection. The loop then ends, and the read
    // that follows fails.
    while (m_waitCallback && poll(&response, 1, int(callInterval.count())) <= 0) {
        const auto waited = std::chrono::steady_clock::now() - begin;
        if (!m_waitCallback(std::chrono::duration_cast<std::chrono::milliseconds>(waited))) {
            m_status = NoService;
            fail(ETIMEDOUT);
        }
    }
}

void GEVFilterInterfaceWrapper::requestList(Request request) const {
    m_requests.sendRequest(request, {}, maxListSize);
}

std::vector<QByteArray> GEVFilterInterfaceWrapper::takeList() {
    std::vector<std::uint8_t> records;
    waitForResponse();
    m_requests.receiveResponse(maxListSize, records);
    std::vector<QByteArray> result;
    // Each entry is a length in two bytes, lowest first, and then the content. For a 6-byte
    // address, the offset goes from 0 to 2 to 8. A length of 0 or an entry that was cut off ends
    // the list.
    for (std::size_t offset = 0; offset + 2 <= records.size();) {
        const std::size_t length = qFromLittleEndian<std::uint16_t>(&records[offset]);
        offset += 2;
        if (length == 0 || length > records.size() - offset)
            break;
        result.emplace_back(reinterpret_cast<const char*>(&records[offset]), int(length));
        offset += length;
    }
    return result;
}

void GEVFilterInterfaceWrapper::addFilter(const QHostAddress& source, const QHostAddress& destination,
                                          std::uint16_t port) {
    exchange(Request::AddFilter, filterEntry(source, destination, port));
}

void GEVFilterInterfaceWrapper::waitForData(std::uint32_t bytes, std::chrono::milliseconds timeout,
                                            const Common::WakeUpEvent& wakeUp) {
    // If the previous wait timed out, the filter is still processing that request.
    if (!m_isWaiting)
        m_waits.sendRequest(Request::Wait, ringRequest(bytes), 0);
    // If the time runs out, the request stays pending, and the next call continues to wait for it.
    // The `bytes` of that call then have no effect.
    m_isWaiting = !wakeUp.waitUntilReadable(m_waits.handle(), timeout);
    std::vector<std::uint8_t> nothing;
    // The filter rejects the request if the ring was removed together with its network adapter.
    if (!m_isWaiting && !m_waits.receiveResponse(0, nothing))
        fail(ENODEV);
}

int GEVFilterInterfaceWrapper::receive(ImageAssembler& images) {
    constexpr std::uint32_t maxSize = 10 << 20;
    m_requests.sendRequest(Request::Read, ringRequest(maxSize), maxSize);
    waitForResponse();
    int count = 0;
    // The response can be larger than `m_records`, so it is read in parts. There is always room
    // for more: `handOnPackets` leaves at most 65538 of the 524288 bytes occupied, 4 for a length
    // and 65534 of an incomplete packet.
    for (std::size_t left = std::min(m_requests.takeHeader().size, maxSize); left > 0;) {
        const std::size_t bytes =
            m_requests.receive(&m_records[m_recordBytes], std::min(left, m_records.size() - m_recordBytes));
        left -= bytes;
        m_recordBytes += bytes;
        m_receivedBytes += bytes;
        count += handOnPackets(images);
    }
    return count;
}

int GEVFilterInterfaceWrapper::handOnPackets(ImageAssembler& images) {
    constexpr std::uint32_t maxDatagramSize = 65535;
    const auto arrival = std::chrono::system_clock::now();
    int count = 0;
    std::size_t offset = 0;
    while (m_recordBytes - offset > sizeof(std::uint32_t)) {
        const std::size_t size = qFromLittleEndian<std::uint32_t>(&m_records[offset]);
        // No UDP datagram is larger, so such a number means that the position in the stream is
        // lost, and the lengths after it would be meaningless too.
        if (size > maxDatagramSize)
            fail(EBADMSG);
        const std::uint8_t* const packet = &m_records[offset] + sizeof(std::uint32_t);
        // The rest of the packet hasn't been received yet.
        if (size > m_recordBytes - offset - sizeof(std::uint32_t))
            break;
        if (const auto header = GvspHeader::read(packet, size))
            images.take(*header, packet + header->size(), size - header->size(), arrival);
        // With 4000 bytes and packets of 1500, the offset goes from 0 to 1504 to 3008. The 992
        // bytes left aren't a whole packet and move to the front for the next part. Packets
        // without a readable header are skipped but still counted.
        offset += sizeof(std::uint32_t) + size;
        ++count;
    }
    m_recordBytes -= offset;
    std::memmove(m_records.data(), m_records.data() + offset, m_recordBytes);
    return count;
}

// Requests

QByteArray GEVFilterInterfaceWrapper::ringRequest(std::uint32_t value) const {
    // The meaning of `value` depends on the request: mebibytes for `AllocateRing`, bytes for
    // `Wait` and `Read`. The others pass 0.
    return withName(PacketFilter::RingRequest{value, m_ring, std::uint32_t(m_name.size())}, m_name);
}

QByteArray GEVFilterInterfaceWrapper::filterEntry(const QHostAddress& source, const QHostAddress& destination,
                                                  std::uint16_t port) const {
    // The addresses are stored with the highest byte first, but the port stays in the computer's
    // byte order.
    return withName(PacketFilter::FilterEntry{qToBigEndian(source.toIPv4Address()),
                                              qToBigEndian(destination.toIPv4Address()), 0, port, m_ring,
                                              std::uint32_t(m_name.size())},
                    m_name);
}

bool GEVFilterInterfaceWrapper::exchange(Request request, const QByteArray& input,
                                         std::uint32_t maxOutputSize, std::vector<std::uint8_t>& output) {
    m_requests.sendRequest(request, input, maxOutputSize);
    waitForResponse();
    return m_requests.receiveResponse(maxOutputSize, output);
}

bool GEVFilterInterfaceWrapper::exchange(Request request, const QByteArray& input) {
    // The response may contain as many bytes as the input. They must be read to reach the next
    // response, but aren't used.
    std::vector<std::uint8_t> echo;
    return exchange(request, input, std::uint32_t(input.size()), echo);
}
