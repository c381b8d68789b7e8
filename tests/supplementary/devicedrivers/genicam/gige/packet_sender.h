#pragma once

#include <QByteArray>
#include <QHostAddress>

#include <atomic>
#include <cstdint>
#include <vector>

/// An image as a GigE Vision camera sends it.
struct StreamBlock {
    std::uint64_t id = 1;
    QByteArray image;
    /// Number of bytes in each packet except the last one.
    int payload = 1408;
    bool isExtended = false;
    std::uint64_t cameraTicks = 0;
    std::uint32_t rows = 1;
    /// Padding after each row, in bytes. It is part of `image`.
    std::uint16_t rowPadding = 0;
    /// Number of rows in `image` if the camera ends it early; 0: all `rows`.
    std::uint32_t sentRows = 0;
};

using Packets = std::vector<QByteArray>;
/// Returns the leader, the payload packets and the trailer. Tests can lose, repeat and reorder them.
Packets packetsOf(const StreamBlock& block);

/// Sends images in the same packets as the stream channel of a GigE Vision camera.
class PacketSender {
public:
    /// Both addresses belong to the calling thread's network.
    PacketSender(const QHostAddress& camera, const QHostAddress& receiver, std::uint16_t port,
                 std::uint16_t ownPort = 0);
    PacketSender(const PacketSender&) = delete;
    PacketSender& operator=(const PacketSender&) = delete;
    ~PacketSender();

    std::uint16_t port() const;
    /// Returns the number of datagrams that have arrived at `port` since the last call.
    int takeGreetings();
    void send(const Packets& packets);

    /// Sends the same image `images` times at a constant rate, unless `isEnding` becomes true. Returns how
    /// often the image was sent. After a delay, it doesn't send faster, because a camera's cable can't do
    /// that either.
    std::uint64_t stream(StreamBlock block, double gigabitsPerSecond, std::uint64_t images,
                         const std::atomic<bool>& isEnding);

private:
    int m_socket;
};
