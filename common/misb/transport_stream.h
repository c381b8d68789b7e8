#pragma once

#include <QtEndian>

#include <boost/crc.hpp>

#include <cstddef>
#include <cstdint>

// What the sender and the receiver of a transport stream (ISO/IEC 13818-1) have in common.

constexpr std::size_t transportPacketSize = 188;
constexpr std::uint8_t transportSyncByte = 0x47;

/// The PID of the program association table.
constexpr int associationPid = 0;
/// The PID of packets without content, which is also the highest possible PID.
constexpr int nullPid = 0x1FFF;

constexpr int metadataStreamType = 0x15;

/// Maximum size of a picture, or of metadata, that a stream can send at once.
constexpr int maxPayloadSize = 200'000;

// The ID of a stream is its PID. It consists of the number of its program, times 100, and its index in the
// program.

constexpr std::uint16_t makeStreamId(int program, int index) {
    return std::uint16_t(std::uint32_t(program) * 100 + std::uint32_t(index));
}

/// Returns the stream for the metadata of a stream's pictures.
constexpr int companionId(int id) {
    const int program = id / 100;
    return program <= 0 ? 99 : program * 100 - id % 100;
}

/// Data that our own sender adds to the header of each picture's PES packet, for our own receiver.
struct PesPrivateData {
    static constexpr std::size_t size = 16;

    std::uint64_t timestamp = 0; ///< in 100 ns
    std::uint8_t index = 0;      ///< index of the stream in its program
    bool colour = false;
    std::uint16_t width = 0, height = 0;
    std::uint16_t counter = 0; ///< number of the PES packet in its stream

    static PesPrivateData read(const std::uint8_t* bytes) {
        return {qFromBigEndian<quint64>(bytes),
                bytes[8],
                bytes[9] != 0,
                qFromBigEndian<std::uint16_t>(bytes + 10),
                qFromBigEndian<std::uint16_t>(bytes + 12),
                qFromBigEndian<std::uint16_t>(bytes + 14)};
    }
    void write(std::uint8_t* bytes) const {
        qToBigEndian(quint64(timestamp), bytes);
        bytes[8] = index;
        bytes[9] = colour;
        qToBigEndian(width, bytes + 10);
        qToBigEndian(height, bytes + 12);
        qToBigEndian(counter, bytes + 14);
    }
};

/// Returns the checksum for the end of a section. For a section that already has its checksum, the result is
/// 0.
inline std::uint32_t sectionCrc(const std::uint8_t* section, std::size_t size) {
    boost::crc_optimal<32, 0x04C11DB7, 0xFFFFFFFF, 0, false, false> crc;
    crc.process_bytes(section, size);
    return crc.checksum();
}
