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

/// Passed on with the frames, but not used by the program.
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
    /// Stores a copy of `clusterInfo`. Does nothing if it is null.
    void setClusterInfo(FrameClusterInfoHandle clusterInfo);

    /// A deep copy.
    FrameHandle clone(BufferAllocator allocator) const;
    /// Creates a frame for the result of a conversion. It has a new, uninitialized buffer with space for an
    /// image of this type and `extraBytes` more, and this frame's time, number and conversion steps.
    FrameHandle createWithDataType(DataTypeHandle dataType, std::uint32_t extraBytes,
                                   BufferAllocator allocator) const;
    /// Copies the time, number and conversion steps of `other`. Does nothing if it is null.
    void copyMetadataFrom(FrameHandle other, BufferAllocator allocator);

    /// Throws if the frame contains other data than `expected`, or if its buffer is smaller than the image.
    void validate(DataType::Type expected) const;

    // Access to a single pixel of 8 to 32 bits. These functions check everything, so they are too slow for
    // whole images.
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
