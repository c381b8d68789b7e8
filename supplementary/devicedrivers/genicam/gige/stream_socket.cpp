/*
 * Receives datagrams in batches and lets the system write each payload straight to the place in
 * the picture where `ImageAssembler` expects it, which saves a copy if the guess is right. The
 * constructors set up the socket before they bind it. After that, each call of `receive` offers
 * slots, fetches a batch, moves wrongly placed payloads out of the slots and hands everything to
 * the assembler. `m_messages` and `m_headers` run in parallel: the same index means the same
 * datagram in both.
 */
#include "supplementary/devicedrivers/genicam/gige/stream_socket.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <system_error>

#include <linux/filter.h>
#include <linux/sock_diag.h>
#include <netinet/in.h>
#include <netinet/ip.h>

namespace {

/// The port of the first camera. Users who configure their firewall themselves allow the ports from here on.
constexpr std::uint16_t firstPort = 57979;
// No UDP datagram over IPv4 is larger, so none is cut off.
constexpr std::size_t maxDatagramSize = 65536;
/// Not a multiple of the page size, otherwise the beginnings of all packets would compete for the same cache
/// lines.
constexpr std::size_t storageStep = maxDatagramSize + 1600;

constexpr const char* failure = "The camera's pictures can't be received";

// Has to follow the system call directly, because another call could overwrite `errno`.
void check(int result) {
    if (result < 0)
        throw std::system_error(errno, std::generic_category(), failure);
}

// Returns the raw result, so that a caller can try something else before it gives up. The size is
// taken from the type of `value`, which must therefore be exactly the type that the option
// expects.
template <typename Value>
int set(int socket, int level, int option, const Value& value) {
    return setsockopt(socket, level, option, &value, sizeof value);
}

// Attaches a small program that the system runs for each datagram. It loads the sender's address
// from the IP header, in host byte order like `toIPv4Address`. If they are equal, the jump skips
// nothing and the whole packet is kept, otherwise it skips one instruction and 0 bytes are kept,
// which drops the packet. The system copies the program, so a local array is enough.
int receiveOnlyFrom(int socket, const QHostAddress& sender) {
    constexpr std::uint32_t senderOffset = std::uint32_t(SKF_NET_OFF) + offsetof(iphdr, saddr);
    constexpr std::uint32_t all = ~0u;
    sock_filter program[] = {
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, senderOffset),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, sender.toIPv4Address(), 0, 1),
        BPF_STMT(BPF_RET | BPF_K, all),
        BPF_STMT(BPF_RET | BPF_K, 0),
    };
    return set(socket, SOL_SOCKET, SO_ATTACH_FILTER, sock_fprog{std::size(program), program});
}

ImageAssembler::Time arrivalOf(msghdr& message) {
    // The system attaches the time stamp as a control message, because `prepare` asked for it. It
    // uses the same clock as `system_clock`, so the fallback below is comparable.
    for (cmsghdr* note = CMSG_FIRSTHDR(&message); note; note = CMSG_NXTHDR(&message, note))
        if (note->cmsg_level == SOL_SOCKET && note->cmsg_type == SCM_TIMESTAMPNS) {
            timespec time;
            std::memcpy(&time, CMSG_DATA(note), sizeof time);
            return ImageAssembler::Time(std::chrono::seconds(time.tv_sec) +
                                        std::chrono::nanoseconds(time.tv_nsec));
        }
    return std::chrono::system_clock::now();
}

} // namespace

StreamSocket::StreamSocket(const GigeConnection& connection)
    : m_socket(connection.interfaceName), m_port(firstPort) {
    prepare(connection.camera);
    // Each failure moves on to the next port, so a second camera normally gets 57980. After 65535
    // the 16-bit number wraps to 0, which ends the search.
    while (!m_socket.bind(connection.interfaceAddress, m_port))
        if (++m_port == 0)
            throw std::system_error(EADDRINUSE, std::generic_category(), failure);
}

StreamSocket::StreamSocket(const GigeConnection& connection, const QHostAddress& group, std::uint16_t port)
    : m_socket(connection.interfaceName), m_port(port) {
    prepare(connection.camera);
    // Allow other programs to receive the same camera's pictures.
    check(set(handle(), SOL_SOCKET, SO_REUSEADDR, 1));
    // `SO_REUSEADDR` has an effect only if it is set before this call.
    if (!m_socket.bind(group, port))
        throw std::system_error(EADDRINUSE, std::generic_category(), failure);
    // The addresses are in network byte order. As the index is 0, the system finds the interface
    // by its address.
    const ip_mreqn membership{
        .imr_multiaddr = {qToBigEndian(group.toIPv4Address())},
        .imr_address = {qToBigEndian(connection.interfaceAddress.toIPv4Address())},
        .imr_ifindex = 0,
    };
    check(set(handle(), IPPROTO_IP, IP_ADD_MEMBERSHIP, membership));
}

/// Must be called before the first packet can arrive.
void StreamSocket::prepare(const QHostAddress& camera) {
    // The filter comes first and the socket is bound later, so no packet of another sender can
    // slip into the queue.
    check(receiveOnlyFrom(handle(), camera));
    // The first option needs administrator rights. The second one is limited by the system's settings.
    if (set(handle(), SOL_SOCKET, SO_RCVBUFFORCE, wantedBuffer) < 0)
        check(set(handle(), SOL_SOCKET, SO_RCVBUF, wantedBuffer));
    check(set(handle(), SOL_SOCKET, SO_TIMESTAMPNS, 1));

    // 64 buffers of 67136 bytes are about 4.1 MB. They are left uninitialized, since the system
    // overwrites what is used.
    m_storage = std::make_unique_for_overwrite<std::uint8_t[]>(maxBatchSize * storageStep);
    for (int i = 0; i < maxBatchSize; ++i) {
        m_messages[i].buffer = m_storage.get() + i * storageStep;
        m_headers[i] = {};
        // Points into this object, so the headers would be stale if it were moved.
        m_headers[i].msg_hdr.msg_iov = m_messages[i].parts.data();
    }
}

int StreamSocket::grantedBuffer() const {
    int size = 0;
    socklen_t length = sizeof size;
    check(getsockopt(handle(), SOL_SOCKET, SO_RCVBUF, &size, &length));
    // The system also counts the memory for its own data.
    return size / 2;
}

std::uint32_t StreamSocket::lostPackets() const {
    // The zeros matter if the system knows fewer values and fills only a part.
    std::uint32_t numbers[SK_MEMINFO_VARS] = {};
    socklen_t length = sizeof numbers;
    check(getsockopt(handle(), SOL_SOCKET, SO_MEMINFO, numbers, &length));
    return numbers[SK_MEMINFO_DROPS];
}

// The datagram leaves through the receiving socket, so its source is the port where the pictures
// arrive.
void StreamSocket::greet(const QHostAddress& camera, std::uint16_t port) {
    m_socket.send({}, camera, port);
}

// Reception: each packet is received at the position where it most likely belongs

int StreamSocket::receive(ImageAssembler& images) {
    offerSlots(images);
    // A failure counts as an empty batch and doesn't throw, unlike the calls that set up the
    // socket.
    const int count = recvmmsg(handle(), m_headers.data(), maxBatchSize, 0, nullptr);
    if (count <= 0)
        return 0;

    // First, move all packets that were received in the wrong slot, because another packet may belong there.
    for (int i = 0; i < count; ++i) {
        Message& message = m_messages[i];
        const std::size_t size = m_headers[i].msg_len;
        const auto header = GvspHeader::read(message.buffer, size);
        // All misplaced payloads must be out before the next loop writes any. If two packets
        // arrive swapped, each lies in the other's slot, and storing one would destroy the other.
        if (message.slot.data && !(header && message.slot.isFor(*header, size - header->size())))
            takeOut(message, size);
    }
    // Packets without a readable header are skipped, but still count in the result.
    for (int i = 0; i < count; ++i) {
        const Message& message = m_messages[i];
        const std::size_t size = m_headers[i].msg_len;
        if (message.slot.data) {
            images.takeInPlace(message.slot);
        } else if (const auto header = GvspHeader::read(message.buffer, size)) {
            // Only the trailer needs the arrival time, all other kinds pass an empty one.
            const bool isTrailer = header->kind == GvspHeader::Trailer;
            images.take(*header, message.buffer + header->size(), size - header->size(),
                        isTrailer ? arrivalOf(m_headers[i].msg_hdr) : ImageAssembler::Time());
        }
    }
    return count;
}

void StreamSocket::offerSlots(const ImageAssembler& images) {
    for (int i = 0; i < maxBatchSize; ++i) {
        Message& message = m_messages[i];
        msghdr& header = m_headers[i].msg_hdr;
        message.slot = images.nextSlot(i);
        const auto& slot = message.slot;
        if (slot.data) {
            const std::size_t headerSize = GvspHeader::size(slot.isExtended);
            const std::size_t slotEnd = headerSize + slot.size;
            // With a header of 8 bytes and a slot of 1400, the bytes from 1408 on go to the same
            // offset in `buffer`. This leaves a gap that `takeOut` can fill.
            message.parts = {iovec{message.buffer, headerSize}, iovec{slot.data, slot.size},
                             iovec{message.buffer + slotEnd, maxDatagramSize - slotEnd}};
            header.msg_iovlen = message.parts.size();
        } else {
            message.parts[0] = {message.buffer, maxDatagramSize};
            header.msg_iovlen = 1;
        }
        // The system overwrites the length with what it used, so it must be restored before each
        // batch.
        header.msg_control = message.arrival.data();
        header.msg_controllen = message.arrival.size();
    }
}

// Copies the payload into the gap behind the header, so that the datagram is contiguous in
// `buffer`. The message must have a slot. Clearing the slot makes `receive` treat the packet as
// one that wasn't placed.
void StreamSocket::takeOut(Message& message, std::size_t size) {
    const std::size_t headerSize = message.parts[0].iov_len;
    // Sizes are unsigned, so the difference of a shorter packet would wrap around.
    if (size > headerSize)
        std::memcpy(message.buffer + headerSize, message.slot.data,
                    std::min(size - headerSize, message.slot.size));
    message.slot = {};
}
