#pragma once

#include "common/misb/datagram_sender.h"

/// One stream's way onto the network: each payload becomes a PES packet, cut into transport
/// packets, many of which travel in one datagram.
class PacketizedElementaryStream {
public:
    PacketizedElementaryStream(int id, int streamType, int width, int height);

    int streamType() const { return m_streamType; }
    bool isMetadata() const;
    /// Of a stream that begins anew, while receivers go on counting its packets.
    void change(int streamType, int width, int height);

    /// The bytes that were sent. 0 for a payload that is too large, which the log tells.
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

    // Of the payload that is being sent. They keep their storage.
    std::uint8_t m_datagramIndex = 0;
    Common::ByteArray m_datagram;
    Common::ByteArray m_adaptation, m_pesHeader; ///< of the next packet, empty for none
};
