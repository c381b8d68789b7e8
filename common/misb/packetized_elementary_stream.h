#pragma once

#include "common/misb/datagram_sender.h"

/// Sends a single stream to the network. Each payload becomes a PES packet, which is split into transport
/// packets. A datagram contains many of them.
class PacketizedElementaryStream {
public:
    PacketizedElementaryStream(int id, int streamType, int width, int height);

    int streamType() const { return m_streamType; }
    bool isMetadata() const;
    /// Called when a stream starts again. The packet counters continue, because receivers check them.
    void change(int streamType, int width, int height);

    /// Returns the number of bytes sent. If the payload is too large, logs this and returns 0.
    int send(bool colour, const void* payload, int size, bool randomAccess, std::uint64_t timestamp,
             DatagramSender& sender);

private:
    void beginPesPacket(bool colour, std::size_t size, std::uint64_t timestamp);
    void beginAdaptation(bool isFirst, bool randomAccess, std::uint64_t time);
    std::size_t appendPacket(bool isFirst, const std::uint8_t* payload, std::size_t size);

    const int m_id;
    int m_streamType, m_width, m_height;
    std::uint8_t m_continuity = 0;
    std::uint64_t m_pesCounter = 0;

    // For the payload being sent. The arrays keep their memory.
    std::uint8_t m_datagramIndex = 0;
    Common::ByteArray m_datagram;
    Common::ByteArray m_adaptation, m_pesHeader; ///< for the next packet, or empty if it has none
};
