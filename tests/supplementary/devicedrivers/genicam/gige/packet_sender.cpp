/*
 * Builds the packets of a GigE Vision stream and sends them over UDP from the camera's address.
 * `packetsOf` turns an image into a leader, numbered payload packets and a trailer, which `send`
 * passes to the system in batches. `stream` builds them once and then only changes the block ID
 * for each further image, while it spaces out small portions to keep to the bit rate. Failures
 * during setup throw, but errors when sending are ignored.
 */
#include "tests/supplementary/devicedrivers/genicam/gige/packet_sender.h"

#include <QDataStream>
#include <QtEndian>

#include <algorithm>
#include <array>
#include <cerrno>
#include <chrono>
#include <system_error>
#include <thread>

#include <netinet/in.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

enum Format : std::uint8_t { Leader = 1, Trailer = 2, Payload = 3 };
constexpr int plainBlockAt = 2, extendedBlockAt = 8;

// Overwrites only the ID, so a finished packet can be used again for another image. An extended
// packet keeps zero in the place of the plain ID.
void setBlock(QByteArray& packet, const StreamBlock& block) {
    if (block.isExtended)
        qToBigEndian(quint64(block.id), packet.data() + extendedBlockAt);
    else
        qToBigEndian(std::uint16_t(block.id), packet.data() + plainBlockAt);
}

// A plain header has 8 bytes, and its second word combines format and number: payload packet 5
// gives 0x03000005. An extended header has 20 bytes, with the top bit set, a 64-bit ID and a
// separate number. QDataStream writes big-endian by default, as the protocol requires.
QByteArray packet(const StreamBlock& block, Format format, std::uint32_t number, const QByteArray& content) {
    constexpr std::uint32_t extended = 0x80000000;
    QByteArray result;
    QDataStream fields(&result, QIODevice::WriteOnly);
    fields << std::uint32_t(0);
    if (block.isExtended)
        fields << (extended | std::uint32_t(format) << 24) << quint64(0) << number;
    else
        fields << (std::uint32_t(format) << 24 | number);
    // The zeros written above reserve the space for the ID, so this must come after them.
    setBlock(result, block);
    return result + content;
}

sockaddr_in endpoint(const QHostAddress& address, std::uint16_t port) {
    sockaddr_in result{};
    result.sin_family = AF_INET;
    result.sin_port = qToBigEndian(port);
    result.sin_addr.s_addr = qToBigEndian(address.toIPv4Address());
    return result;
}

// Must be called directly after the system call, before anything else can change `errno`.
void check(int result) {
    if (result < 0)
        throw std::system_error(errno, std::generic_category(), "The tests' sender");
}

} // namespace

Packets packetsOf(const StreamBlock& block) {
    constexpr std::uint32_t image = 1, mono8 = 0x01080001;
    QByteArray leader, trailer;
    QDataStream(&leader, QIODevice::WriteOnly)
        << image << quint64(block.cameraTicks) << mono8 << std::uint32_t(block.image.size()) << block.rows
        << quint64(0) << block.rowPadding << std::uint16_t(0);
    QDataStream(&trailer, QIODevice::WriteOnly)
        << image << (block.sentRows != 0 ? block.sentRows : block.rows);

    Packets packets{packet(block, Leader, 0, leader)};
    // The leader is packet 0, so the vector's size is the next number. An image of 3000 bytes
    // gives payloads of 1408, 1408 and 184 bytes with numbers 1 to 3, and trailer 4. `payload`
    // must be positive, or the loop wouldn't advance.
    for (int at = 0; at < block.image.size(); at += block.payload)
        packets.push_back(
            packet(block, Payload, std::uint32_t(packets.size()), block.image.mid(at, block.payload)));
    packets.push_back(packet(block, Trailer, std::uint32_t(packets.size()), trailer));
    return packets;
}

PacketSender::PacketSender(const QHostAddress& camera, const QHostAddress& receiver, std::uint16_t port,
                           std::uint16_t ownPort)
    : m_socket(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0)) {
    check(m_socket);
    const sockaddr_in from = endpoint(camera, ownPort), to = endpoint(receiver, port);
    // Binding makes the datagrams come from the camera's address. If `ownPort` is 0, the system
    // picks a port, which `port` reads back.
    check(bind(m_socket, reinterpret_cast<const sockaddr*>(&from), sizeof from));
    // Sets the destination for all packets, and also limits what `recv` gets to datagrams from the
    // receiver.
    check(connect(m_socket, reinterpret_cast<const sockaddr*>(&to), sizeof to));
}

PacketSender::~PacketSender() {
    close(m_socket);
}

std::uint16_t PacketSender::port() const {
    sockaddr_in own{};
    socklen_t size = sizeof own;
    check(getsockname(m_socket, reinterpret_cast<sockaddr*>(&own), &size));
    return qFromBigEndian(own.sin_port);
}

int PacketSender::takeGreetings() {
    int count = 0;
    // Reading zero bytes still removes a whole datagram and returns 0, so empty ones count too.
    // When none is left, the call fails instead of blocking.
    while (recv(m_socket, nullptr, 0, MSG_DONTWAIT) >= 0)
        ++count;
    return count;
}

void PacketSender::send(const Packets& packets) {
    constexpr std::size_t maxBatchSize = 64;
    std::array<iovec, maxBatchSize> parts;
    std::array<mmsghdr, maxBatchSize> messages{};
    for (std::size_t first = 0; first < packets.size(); first += maxBatchSize) {
        const std::size_t count = std::min(maxBatchSize, packets.size() - first);
        for (std::size_t i = 0; i < count; ++i) {
            const QByteArray& packet = packets[first + i];
            // `iovec` has no const variant, but sending doesn't change the data.
            parts[i] = {const_cast<char*>(packet.constData()), std::size_t(packet.size())};
            messages[i].msg_hdr.msg_iov = &parts[i];
            messages[i].msg_hdr.msg_iovlen = 1;
        }
        // Ignore errors, because cameras send even if no program is receiving.
        for (std::size_t sent = 0; sent < count;)
            sent += std::size_t(std::max(1, sendmmsg(m_socket, &messages[sent], unsigned(count - sent), 0)));
    }
}

std::uint64_t PacketSender::stream(StreamBlock block, double gigabitsPerSecond, std::uint64_t images,
                                   const std::atomic<bool>& isEnding) {
    using Clock = std::chrono::steady_clock;
    using namespace std::chrono_literals;
    constexpr std::size_t atOnce = 16;
    constexpr auto maxDelay = 1ms;
    constexpr std::uint64_t lastPlainId = 65535;
    // Otherwise, each pause is 50 µs too long.
    prctl(PR_SET_TIMERSLACK, 1);

    const Packets packets = packetsOf(block);
    std::vector<Packets> portions;
    for (auto at = packets.begin(); at != packets.end();) {
        const auto end = at + std::min<std::ptrdiff_t>(atOnce, packets.end() - at);
        // These copies share their data with `packets` until `setBlock` first writes to them; from
        // then on, each portion has its own bytes.
        portions.emplace_back(at, end);
        at = end;
    }
    std::uint64_t sent = 0;
    auto due = Clock::now();
    // `isEnding` is checked only between images, so an image that was begun is sent completely.
    for (; sent < images && !isEnding; ++sent) {
        for (Packets& portion : portions) {
            std::size_t bytes = 0;
            for (QByteArray& packet : portion) {
                setBlock(packet, block);
                bytes += std::size_t(packet.size());
            }
            std::this_thread::sleep_until(due);
            send(portion);
            // At 1 Gbit/s, a bit takes one nanosecond, so bits divided by the rate give the pause:
            // 16 packets of 1416 bytes are 181248 bits, about 181 µs. The second argument limits
            // the backlog to `maxDelay`; after a longer interruption, the lost time isn't made up
            // with a burst.
            due =
                std::max(due + std::chrono::nanoseconds(std::int64_t(double(bytes * 8) / gigabitsPerSecond)),
                         Clock::now() - maxDelay);
        }
        // Plain IDs have 16 bits and skip zero, so 65535 is followed by 1. Extended IDs simply go
        // on counting.
        block.id = block.id == lastPlainId && !block.isExtended ? 1 : block.id + 1;
    }
    return sent;
}
