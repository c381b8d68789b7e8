#include "common/data/frame.h"

#include "common/system/raise.h"

namespace Common {
namespace {

template <typename Handle>
const Handle& checked(const Handle& handle) {
    if (!handle)
        raise("Empty handle");
    return handle;
}

} // namespace

Frame::Frame(DataTypeHandle dataType, BufferHandle buffer, const Timestamp& timestamp,
             const std::uint64_t& frameNumber, const Conversion::Sequence& conversionSteps,
             FrameClusterInfoHandle clusterInfo)
    : m_dataType(dataType),
      m_buffer(buffer),
      m_timestamp(timestamp),
      m_frameNumber(frameNumber),
      m_conversionSteps(conversionSteps),
      m_clusterInfo(clusterInfo) {}

Frame::~Frame() = default;

FrameHandle Frame::create(DataTypeHandle dataType, BufferHandle buffer, Timestamp timestamp,
                          std::uint64_t frameNumber) {
    return FrameHandle(new Frame(dataType, buffer, timestamp, frameNumber, {}, {}));
}

void Frame::setClusterInfo(FrameClusterInfoHandle clusterInfo) {
    if (clusterInfo)
        m_clusterInfo.reset(new FrameClusterInfo(*clusterInfo));
}

FrameHandle Frame::clone(BufferAllocator allocator) const {
    const BufferHandle buffer = checked(m_buffer)->copy(allocator);
    FrameHandle frame(
        new Frame(checked(m_dataType)->clone(), buffer, m_timestamp, m_frameNumber, m_conversionSteps, {}));
    frame->setClusterInfo(m_clusterInfo);
    return frame;
}

FrameHandle Frame::createWithDataType(DataTypeHandle dataType, std::uint32_t extraBytes,
                                      BufferAllocator allocator) const {
    const BufferHandle buffer = allocator(std::uint64_t(extraBytes) + checked(dataType)->getSize(true));
    FrameHandle frame(
        new Frame(dataType->clone(), buffer, m_timestamp, m_frameNumber, m_conversionSteps, {}));
    frame->setClusterInfo(m_clusterInfo);
    return frame;
}

void Frame::copyMetadataFrom(FrameHandle other, BufferAllocator) {
    if (!other)
        return;
    m_frameNumber = other->m_frameNumber;
    m_timestamp = other->m_timestamp;
    m_conversionSteps = other->m_conversionSteps;
    setClusterInfo(other->m_clusterInfo);
}

void Frame::validate(DataType::Type expected) const {
    checked(m_dataType)->checkType(expected);
    const std::uint32_t required = m_dataType->getSize(true);
    const std::uint64_t available = checked(m_buffer)->getSize();
    if (available < required)
        raise(text("This frame has ", available, " bytes which is smaller than the expected size of ",
                   required, " bytes."));
}

} // namespace Common
