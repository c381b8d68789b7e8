#pragma once

#include "common/data/video_data_type.h"

#include <array>

/// The private data of data types. Only for their own source files and for their serialization.
namespace Common {

struct DataType::Impl {
    Type type = Type::Video;

    template <typename Archive>
    void serialize(Archive& archive, unsigned version);
};

struct VideoDataType::Impl {
    /// One value for each `Attribute`, in the same order. Their types never change.
    std::array<AttributeValue, attributeCount> attributes;

    /// Creates the object into which an archive is loaded.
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
