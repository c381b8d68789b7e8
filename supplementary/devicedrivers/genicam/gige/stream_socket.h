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
    /// On the next free port.
    explicit StreamSocket(const GigeConnection& connection);
    /// What the camera sends to a group.
    StreamSocket(const GigeConnection& connection, const QHostAddress& group, std::uint16_t port);

    int handle() const { return m_socket.handle(); }
    std::uint16_t port() const { return m_port; }

    // Bytes that wait while this program has no turn on a processor

    static constexpr int wantedBuffer = 32 << 20;
    int grantedBuffer() const;
    /// Packets that found no room there.
    std::uint32_t lostPackets() const;

    /// An empty datagram. From any thread.
    void greet(const QHostAddress& camera, std::uint16_t cameraPort);

    static constexpr int maxBatchSize = 64;
    /// Hands on what waits, at most `maxBatchSize` packets: returns how many.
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
