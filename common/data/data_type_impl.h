#pragma once

#include "common/data/video_data_type.h"

#include <array>

/// The insides of the data types, for their own sources and their archive forms only.
namespace Common {

struct DataType::Impl {
    Type type = Type::Video;

    template <typename Archive>
    void serialize(Archive& archive, unsigned version);
};

struct VideoDataType::Impl {
    /// In the order of `Attribute`, each always of the type given here.
    std::array<AttributeValue, attributeCount> attributes;

    /// What an archive is loaded into.
    Impl() : Impl(8, 1, 1, 1, VideoFormat::Monochrome) {}
    Impl(std::uint32_t bitDepth, std::uint32_t width, std::uint32_t stride, std::uint32_t height,
         VideoFormat format)
        : attributes{static_cast<std::uint32_t>(format),
                     bitDepth,
                     width,
                     stride,
                     height,
                     0.0,
                     false,
                     std::uint32_t(PackType::None),
                     std::uint32_t(0),
                     ~std::uint64_t(0),
                     width,
                     height} {}

    AttributeValue& operator[](Attribute attribute) {
        return attributes[static_cast<std::uint32_t>(attribute)];
    }

    template <typename Archive>
    void serialize(Archive& archive, unsigned version);
};

} // namespace Common
