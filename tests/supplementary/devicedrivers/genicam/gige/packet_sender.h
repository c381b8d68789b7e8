#pragma once

#include <QByteArray>
#include <QHostAddress>

#include <atomic>
#include <cstdint>
#include <vector>

/// One image on its way from a GigE Vision camera.
struct StreamBlock {
    std::uint64_t id = 1;
    QByteArray image;
    /// Bytes of it in each packet but the last.
    int payload = 1408;
    bool isExtended = false;
    std::uint64_t cameraTicks = 0;
    std::uint32_t rows = 1;
    /// Part of `image`.
    std::uint16_t rowPadding = 0;
    /// Number of rows in `image` if the camera ends it early; 0: all `rows`.
    std::uint32_t sentRows = 0;
};

using Packets = std::vector<QByteArray>;
/// Leader, payload, trailer: for tests to lose, repeat and mix up.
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
    /// What came to `port`: the number of datagrams since the last call.
    int takeGreetings();
    void send(const Packets& packets);

    /// Sends the same image so many times, evenly, unless it shall end before; returns how often it did.
    /// Where it is late it doesn't hurry: a camera's cable is no faster either.
    std::uint64_t stream(StreamBlock block, double gigabitsPerSecond, std::uint64_t images,
                         const std::atomic<bool>& isEnding);

private:
    int m_socket;
};
