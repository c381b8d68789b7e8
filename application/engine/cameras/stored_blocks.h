#pragma once

#include "common/data/archive.h"
#include "interfaces/streaming_device_info.h"

#include <QString>

#include <array>

/// How the archives of cameras and camera groups hold texts and device descriptions: as
/// binary blocks of fixed size.
namespace Ostrel {

/// Zero-terminated UTF-8 in 4096 bytes; what doesn't fit is cut off after a whole character.
struct QVQString {
    QString text;

    static constexpr std::size_t blockSize = 4096;
    using Block = std::array<char, blockSize>;
    Block toBlock() const;
    /// Text that isn't UTF-8 comes from systems with one byte a character.
    static QString fromBlock(const Block& block);

    template <typename Archive>
    void save(Archive& archive, unsigned) const {
        const Block block = toBlock();
        archive.save_binary(block.data(), block.size());
    }
    template <typename Archive>
    void load(Archive& archive, unsigned) {
        Block block;
        archive.load_binary(block.data(), block.size());
        text = fromBlock(block);
    }
    BOOST_SERIALIZATION_SPLIT_MEMBER()
};

/// A device description in place.
struct SerializeDataType {
    StreamingDeviceInfo& info;

    template <typename Archive>
    void save(Archive& archive, unsigned) const {
        archive.save_binary(&info, sizeof info);
    }
    template <typename Archive>
    void load(Archive& archive, unsigned) {
        archive.load_binary(&info, sizeof info);
    }
    BOOST_SERIALIZATION_SPLIT_MEMBER()
};

} // namespace Ostrel
