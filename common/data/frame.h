#pragma once

#include "common/bastra/object.h"
#include "common/data/buffer.h"
#include "common/data/conversion_step.h"
#include "common/data/data_type.h"
#include "common/system/timestamp.h"

#include <cstdint>
#include <memory>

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

/// One image with its description, time, number and the conversions applied to it so far.
/// Read-only once handed on: whoever changes pixels or description works on a copy.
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

    DataTypeHandle getDataType() const;
    BufferHandle getBuffer() const;
    Timestamp getTimestamp() const;
    void setTimestamp(const Timestamp& timestamp);
    std::uint64_t getFrameNumber() const;
    void setFrameNumber(const std::uint64_t& frameNumber);
    Conversion::Sequence& getConversionSteps();
    const Conversion::Sequence& getConversionSteps() const;
    /// Keeps a copy; an empty handle changes nothing.
    void setClusterInfo(FrameClusterInfoHandle clusterInfo);

    /// A deep copy.
    FrameHandle clone(BufferAllocator allocator) const;
    /// For the result of a conversion: a new, unset buffer for this description, with
    /// this frame's time, number and steps.
    FrameHandle createWithDataType(DataTypeHandle dataType, std::uint32_t extraBytes,
                                   BufferAllocator allocator) const;
    void copyMetadataFrom(FrameHandle other, BufferAllocator allocator);

    /// Raises when the data is of another kind or the buffer smaller than the image.
    void validate(DataType::Type expected) const;

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Common
