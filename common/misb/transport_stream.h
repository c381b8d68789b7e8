#pragma once

#include <QtEndian>

#include <boost/crc.hpp>

#include <cstddef>
#include <cstdint>

// What sender and receiver of a transport stream (ISO/IEC 13818-1) agree on.

constexpr std::size_t transportPacketSize = 188;
constexpr std::uint8_t transportSyncByte = 0x47;

/// Carries the program association table.
constexpr int associationPid = 0;
/// Of packets without content: no other PID is as large.
constexpr int nullPid = 0x1FFF;

constexpr int metadataStreamType = 0x15;

/// What a stream can send at once: a picture, or metadata.
constexpr int maxPayloadSize = 200'000;

// A stream's id is its PID: a hundred times its program, plus its index there.

constexpr std::uint16_t makeStreamId(int program, int index) {
    return std::uint16_t(std::uint32_t(program) * 100 + std::uint32_t(index));
}

/// The stream of the metadata that belong to a stream's pictures.
constexpr int companionId(int id) {
    const int program = id / 100;
    return program <= 0 ? 99 : program * 100 - id % 100;
}

/// What our own sender adds to the header of each picture's PES packet, for our own receiver.
struct PesPrivateData {
    static constexpr std::size_t size = 16;

    std::uint64_t timestamp = 0; ///< in 100 ns
    std::uint8_t index = 0;      ///< the stream's, in its program
    bool colour = false;
    std::uint16_t width = 0, height = 0;
    std::uint16_t counter = 0; ///< counts the stream's PES packets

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

/// Ends each section of the tables; over the section with it, it is 0.
inline std::uint32_t sectionCrc(const std::uint8_t* section, std::size_t size) {
    boost::crc_optimal<32, 0x04C11DB7, 0xFFFFFFFF, 0, false, false> crc;
    crc.process_bytes(section, size);
    return crc.checksum();
}
