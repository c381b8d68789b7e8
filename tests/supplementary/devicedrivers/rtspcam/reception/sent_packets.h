/*
 * Builds RTP packets for tests and passes them through a `Depacketizer`. `packet` puts a 12-byte
 * header before the payload and increments the sequence number, while callers have to change the
 * timestamp themselves when a new frame begins. `framesOf` collects the frames that result from
 * the packets, in their order.
 */
#pragma once

#include "supplementary/devicedrivers/rtspcam/reception/depacketizer.h"

#include <initializer_list>
#include <string>

/// Creates the packets of one camera for a `Depacketizer`.
struct SentPackets {
    int payloadType = 96;
    std::uint16_t nextSequenceNumber = 100;
    std::uint32_t timestamp = 9000;

    QByteArray packet(const QByteArray& payload, bool marker = false) {
        QByteArray result = bytes({0x80, marker << 7 | payloadType, nextSequenceNumber >> 8,
                                   nextSequenceNumber, int(timestamp >> 24), int(timestamp >> 16),
                                   int(timestamp >> 8), int(timestamp), 1, 2, 3, 4});
        ++nextSequenceNumber;
        return result + payload;
    }

    // Keeps the low 8 bits of each value, so that callers can pass shifted numbers without masking
    // them.
    static QByteArray bytes(std::initializer_list<int> values) {
        QByteArray result;
        for (int value : values)
            result += static_cast<char>(value);
        return result;
    }
};

// A datagram that can't be read as a packet gives no frames.
inline std::vector<Rtp::Frame> framesOf(Rtp::Depacketizer& depacketizer, Rtp::Bytes datagram) {
    const auto packet = depacketizer.read(datagram);
    return packet ? depacketizer.add(*packet) : std::vector<Rtp::Frame>();
}

inline std::vector<Rtp::Frame> framesOf(Rtp::Depacketizer& depacketizer,
                                        const std::vector<QByteArray>& packets) {
    std::vector<Rtp::Frame> frames;
    for (const QByteArray& packet : packets)
        for (Rtp::Frame& frame : framesOf(depacketizer, {reinterpret_cast<const std::uint8_t*>(packet.data()),
                                                         std::size_t(packet.size())}))
            frames.push_back(std::move(frame));
    return frames;
}
