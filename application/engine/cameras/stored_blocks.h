#pragma once

#include "common/data/archive.h"
#include "interfaces/streaming_device_info.h"

#include <QString>

#include <array>

/// Archives of cameras and camera groups store strings and device descriptions as binary blocks of a fixed
/// size.
namespace Ostrel {

/// Stores a string as zero-terminated UTF-8 in 4096 bytes. Longer strings are cut off after a complete
/// character.
struct QVQString {
    QString text;

    static constexpr std::size_t blockSize = 4096;
    using Block = std::array<char, blockSize>;
    Block toBlock() const;
    /// Decodes text that isn't valid UTF-8 as Latin-1, because it comes from a system with one byte per
    /// character.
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

/// Stores and loads a device description in place, without a copy.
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
