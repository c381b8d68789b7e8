/*
 * Declares the image description and the free functions that read and change its attributes by
 * name. The class keeps its values behind a private pointer, and the free functions work through
 * the virtual attribute access of the base class. Those that take a handle check it for null and
 * then do the same as those that take a reference.
 */
#pragma once

#include "common/data/data_type.h"
#include "common/data/pack_type.h"
#include "common/data/video_format.h"

namespace Common {

/// Describes an image by the twelve attributes of `DataType::Attribute`.
class VideoDataType : public DataType {
public:
    // Width and height are also stored as the original size, which later calls of `setWidth` and
    // `setHeight` don't change.
    VideoDataType(std::uint32_t bitDepth, std::uint32_t width, std::uint32_t stride, std::uint32_t height,
                  VideoFormat format);
    ~VideoDataType() override;

    static DataTypeHandle create(std::uint32_t bitDepth, std::uint32_t width, std::uint32_t stride,
                                 std::uint32_t height, VideoFormat format);

    Bastra::String toString() const override;
    // Returns stride times height if `strideBased` is true. Otherwise a row counts at least the
    // bytes of its pixels, even if the stride is smaller. Throws if the result doesn't fit into 32
    // bits.
    std::uint32_t getSize(bool strideBased) const override;
    const AttributeValue& getAttribute(Attribute attribute) const override;
    // The reference points into this object and must not outlive it. Assign only values of the
    // type that the attribute already holds.
    AttributeValue& getMutableAttribute(Attribute attribute) override;
    DataTypeHandle clone() const override;
    bool equals(DataTypeHandle other) const override;

private:
    friend class boost::serialization::access;
    template <typename Archive>
    void serialize(Archive& archive, unsigned version);

    struct Impl;
    // Can't be copied, so `clone` is the way to duplicate a description.
    boost::scoped_ptr<Impl> m_impl;
};

// Functions to read and change the attributes. They throw if the handle is null.
VideoFormat getVideoFormat(const DataType& type);
VideoFormat getVideoFormat(DataTypeHandle type);
void setVideoFormat(DataType& type, VideoFormat format);
void setVideoFormat(DataTypeHandle type, VideoFormat format);
PackType getPackType(DataTypeHandle type);
void setPackType(DataType& type, PackType packType);
std::uint32_t getBitDepth(const DataType& type);
std::uint32_t getBitDepth(DataTypeHandle type);
void setBitDepth(DataType& type, std::uint32_t bitDepth);
std::uint32_t getWidth(const DataType& type);
std::uint32_t getWidth(DataTypeHandle type);
void setWidth(DataType& type, std::uint32_t width);
std::uint32_t getStride(const DataType& type);
std::uint32_t getStride(DataTypeHandle type);
void setStride(DataType& type, std::uint32_t stride);
std::uint32_t getHeight(const DataType& type);
std::uint32_t getHeight(DataTypeHandle type);
void setHeight(DataType& type, std::uint32_t height);
std::uint32_t getOriginalWidth(DataTypeHandle type);
std::uint32_t getOriginalHeight(DataTypeHandle type);
void setOriginalWidth(DataType& type, std::uint32_t width);
void setOriginalHeight(DataType& type, std::uint32_t height);
bool getInterlaced(DataTypeHandle type);
std::uint64_t getReductionBitMask(DataTypeHandle type);

std::uint32_t getBytesPerPixel(DataTypeHandle type);
/// Returns the number of bytes after the pixels of each row. Throws if the stride is smaller than the pixels.
std::uint32_t getPaddingBytes(DataTypeHandle type);

} // namespace Common
