#pragma once

#include "supplementary/devicedrivers/genicam/gige/datagram_socket.h"
#include "supplementary/devicedrivers/genicam/gige/gige_connection.h"
#include "supplementary/devicedrivers/genicam/gige/image_assembler.h"

#include <array>
#include <cstdint>
#include <memory>
#include <span>

#include <sys/socket.h>
#include <time.h>

/// Receives the packets of one GigE Vision camera, and ignores those of all other senders. Throws
/// `std::system_error` if the system doesn't allow that.
class StreamSocket {
public:
    /// Receives packets on the next free port.
    explicit StreamSocket(const GigeConnection& connection);
    /// Receives the packets that the camera sends to a multicast group.
    StreamSocket(const GigeConnection& connection, const QHostAddress& group, std::uint16_t port);

    int handle() const { return m_socket.handle(); }
    std::uint16_t port() const { return m_port; }

    // The system's buffer for packets that arrive while this program is waiting for a processor. Sizes are in
    // bytes.

    static constexpr int wantedBuffer = 32 << 20;
    int grantedBuffer() const;
    /// Returns the number of packets that were lost because the buffer was full.
    std::uint32_t lostPackets() const;

    /// Sends an empty datagram. Thread-safe.
    void greet(const QHostAddress& camera, std::uint16_t cameraPort);

    static constexpr int maxBatchSize = 64;
    /// Passes the packets that have arrived to `images`, at most `maxBatchSize` of them. Returns their
    /// number.
    int receive(ImageAssembler& images);

private:
    /// One datagram: its payload goes to `slot` if that is known, and everything else to `buffer`.
    struct Message {
        std::uint8_t* buffer;
        ImageAssembler::Slot slot;
        std::array<iovec, 3> parts;
        alignas(cmsghdr) std::array<char, CMSG_SPACE(sizeof(timespec))> arrival;
    };

    void prepare(const QHostAddress& camera);
    void offerSlots(const ImageAssembler& images);
    static void takeOut(Message& message, std::size_t size);

    DatagramSocket m_socket;
    std::uint16_t m_port;
    std::unique_ptr<std::uint8_t[]> m_storage;
    std::array<Message, maxBatchSize> m_messages;
    std::array<mmsghdr, maxBatchSize> m_headers;
};
