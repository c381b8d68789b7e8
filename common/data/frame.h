#pragma once

#include "common/bastra/object.h"
#include "common/data/buffer.h"
#include "common/data/conversion_step.h"
#include "common/data/data_type.h"
#include "common/system/timestamp.h"

#include <cstdint>

namespace Common {

class Frame;
using FrameHandle = boost::shared_ptr<Frame>;

/// Carried along with frames, never read here.
struct FrameClusterInfo {
    bool flag1 = false;
    std::int32_t value1 = 0, value2 = 0;
    bool flag2 = false;
    std::int32_t value3 = 0, value4 = 0;
    bool flag3 = false;
    std::int32_t value5 = 0;
};
using FrameClusterInfoHandle = boost::shared_ptr<FrameClusterInfo>;

/// An image with its description, time and number, and the conversion steps that were applied to it.
///
/// Frames are shared, so they must not be changed once they have been passed on. To change one, create a copy
/// with `clone`, or a new frame for another data type with `createWithDataType`.
class Frame : public Bastra::Object {
public:
    Frame(DataTypeHandle dataType, BufferHandle buffer, const Timestamp& timestamp,
          const std::uint64_t& frameNumber, const Conversion::Sequence& conversionSteps,
          FrameClusterInfoHandle clusterInfo);
    Frame(const Frame&) = delete;
    Frame& operator=(const Frame&) = delete;
    ~Frame() override;

    static FrameHandle create(DataTypeHandle dataType, BufferHandle buffer, Timestamp timestamp,
                              std::uint64_t frameNumber);

    DataTypeHandle getDataType() const { return m_dataType; }
    BufferHandle getBuffer() const { return m_buffer; }
    Timestamp getTimestamp() const { return m_timestamp; }
    void setTimestamp(const Timestamp& timestamp) { m_timestamp = timestamp; }
    std::uint64_t getFrameNumber() const { return m_frameNumber; }
    void setFrameNumber(const std::uint64_t& frameNumber) { m_frameNumber = frameNumber; }
    Conversion::Sequence& getConversionSteps() { return m_conversionSteps; }
    const Conversion::Sequence& getConversionSteps() const { return m_conversionSteps; }
    /// Keeps a copy; an empty handle changes nothing.
    void setClusterInfo(FrameClusterInfoHandle clusterInfo);

    /// A deep copy.
    FrameHandle clone(BufferAllocator allocator) const;
    /// For the result of a conversion: a new, unset buffer for this description, with
    /// this frame's time, number and steps.
    FrameHandle createWithDataType(DataTypeHandle dataType, std::uint32_t extraBytes,
                                   BufferAllocator allocator) const;
    /// Takes the other frame's time, number and steps; an empty handle changes nothing.
    void copyMetadataFrom(FrameHandle other, BufferAllocator allocator);

    /// Raises when the data is of another kind or the buffer smaller than the image.
    void validate(DataType::Type expected) const;

    // One pixel of 8 to 32 bits, checked; for a few pixels, not for whole images.
    std::uint32_t getPixel(std::uint32_t x, std::uint32_t y) const;
    void setPixel(std::uint32_t x, std::uint32_t y, std::uint32_t value);

private:
    std::uint8_t* pixelAt(std::uint32_t x, std::uint32_t y) const;

    const DataTypeHandle m_dataType;
    const BufferHandle m_buffer;
    Timestamp m_timestamp;
    std::uint64_t m_frameNumber;
    Conversion::Sequence m_conversionSteps;
    /// Never shared with another frame.
    FrameClusterInfoHandle m_clusterInfo;
};

} // namespace Common
