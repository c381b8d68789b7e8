/*
 * Builds images from a data type, a buffer and metadata, copies them, and gives checked access to
 * single pixels. Both ways of copying clone the data type and the cluster info, so changes to the
 * new frame don't reach the source. Pixel reads and writes share one address calculation, which
 * rejects unsuitable coordinates, depths and offsets before memory is touched. The constructor
 * checks nothing; an empty handle is noticed when it is used.
 */
#include "common/data/frame.h"

#include "common/data/video_data_type.h"
#include "common/system/raise.h"

#include <cstring>

namespace Common {
namespace {

// Returns a reference to the argument itself, so the result must not outlive the handle passed in.
template <typename Handle>
const Handle& checked(const Handle& handle) {
    if (!handle)
        raise("Empty handle");
    return handle;
}

// `bitDepth` must be 1 to 32, since a shift by 32 is undefined; `pixelAt` ensures this for its
// callers. For 10 bits, 32 ones shifted right by 22 leave 1023.
std::uint32_t maxValue(std::uint32_t bitDepth) {
    return ~std::uint32_t(0) >> (32 - bitDepth);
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
    // The constructor would share the handle it gets, so it gets none and this call stores a copy.
    frame->setClusterInfo(m_clusterInfo);
    return frame;
}

FrameHandle Frame::createWithDataType(DataTypeHandle dataType, std::uint32_t extraBytes,
                                      BufferAllocator allocator) const {
    // Widened before the addition, because two 32-bit sizes can add up to more than 32 bits. The
    // check also covers the use of `dataType` below.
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

std::uint8_t* Frame::pixelAt(std::uint32_t x, std::uint32_t y) const {
    const std::uint32_t width = getWidth(m_dataType), height = getHeight(m_dataType);
    const std::uint32_t bitDepth = getBitDepth(m_dataType);
    if (x >= width)
        raise(text("Invalid \"x\" value. Must be less than ", width));
    if (y >= height)
        raise(text("Invalid \"y\" value. Must be less than ", height));
    if (bitDepth < 8 || bitDepth > 32)
        raise(text("Unsupported bit depth \"", bitDepth, "\"."));
    // With a stride of 100 and 2 bytes per pixel, x = 3 and y = 2 give 2 * 100 + 3 * 2 = 206.
    const std::uint64_t position =
        std::uint64_t(y) * getStride(m_dataType) + std::uint64_t(x) * getBytesPerPixel(m_dataType);
    // The buffer can be smaller than the data type claims, so valid coordinates aren't enough.
    if (position + bytesPerSample(bitDepth) > checked(m_buffer)->getSize())
        raise("The pixel lies outside of the frame's buffer.");
    return m_buffer->getData(position);
}

std::uint32_t Frame::getPixel(std::uint32_t x, std::uint32_t y) const {
    const std::uint8_t* pixel = pixelAt(x, y);
    const std::uint32_t bitDepth = getBitDepth(m_dataType);
    std::uint32_t value = 0;
    std::memcpy(&value, pixel, bytesPerSample(bitDepth));
    // Drops stored bits above the depth: 0xFC01 read with 10 bits gives 1.
    return value & maxValue(bitDepth);
}

void Frame::setPixel(std::uint32_t x, std::uint32_t y, std::uint32_t value) {
    std::uint8_t* pixel = pixelAt(x, y);
    const std::uint32_t bitDepth = getBitDepth(m_dataType);
    if (value > maxValue(bitDepth))
        raise(text("Invalid pixel value. Must be less than ", maxValue(bitDepth)));
    std::memcpy(pixel, &value, bytesPerSample(bitDepth));
}

} // namespace Common
