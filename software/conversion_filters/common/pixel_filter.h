#pragma once

#include "software/conversion_filters/common/filter_module.h"
#include "software/conversion_filters/common/plain_pixels.h"

#include <utility>

namespace Common::ConversionFilter {

/// Base class of filters that create a new frame from each frame. The constructor receives the kinds of
/// pixels that the filter can read. Frames with other pixels are rejected, and the host shows an error.
class PixelFilter : public Interface {
public:
    bool usesDataTypeInterface() final { return true; }

    bool outputDataType(boost::shared_ptr<const DataType> in, DataTypeHandle& out) final {
        const DataTypeHandle type = boost::const_pointer_cast<DataType>(in);
        const auto pixels = accepts(type);
        out = pixels ? outputType(type, *pixels) : nullptr;
        return out != nullptr;
    }

    bool processFrame(boost::shared_ptr<const Frame> in, FrameHandle& out) final {
        const FrameHandle frame = boost::const_pointer_cast<Frame>(in);
        const auto pixels = frame ? accepts(frame->getDataType()) : std::nullopt;
        const DataTypeHandle type = pixels ? outputType(frame->getDataType(), *pixels) : nullptr;
        if (!type)
            return false;
        frame->validate(DataType::Type::Video);
        out = convert(frame, type, *pixels);
        return true;
    }

protected:
    /// `kinds` is a combination of `PlainPixels::Kind` values.
    explicit PixelFilter(unsigned kinds, boost::shared_ptr<GenericConversionFilter> host = nullptr)
        : m_kinds(kinds), m_host(std::move(host)) {}

    virtual std::optional<PlainPixels> accepts(const DataTypeHandle& type) const {
        return plainPixels(type, m_kinds);
    }
    /// Returns the data type of the result, which must be a new object. Returns null to reject the frames.
    virtual DataTypeHandle outputType(const DataTypeHandle& in, const PlainPixels&) { return in->clone(); }
    /// Returns the frame, converted to `outputType`. All rows of `in` are inside its buffer.
    virtual FrameHandle convert(const FrameHandle& in, const DataTypeHandle& outputType,
                                const PlainPixels& pixels) = 0;

    BufferAllocator allocator() const { return bufferAllocator(m_host); }

    /// Creates a frame for the result. The pixels aren't initialized. The bytes after them in each row are 0.
    FrameHandle newFrame(const FrameHandle& in, const DataTypeHandle& type) const {
        const FrameHandle frame = in->createWithDataType(type, 0, allocator());
        const std::size_t stride = getStride(type),
                          rowBytes = std::size_t(getWidth(type)) * getBytesPerPixel(type);
        if (rowBytes < stride)
            for (std::size_t y = 0; y < getHeight(type); ++y)
                std::memset(frame->getBuffer()->getData(y * stride + rowBytes), 0, stride - rowBytes);
        return frame;
    }

private:
    const unsigned m_kinds;
    const boost::shared_ptr<GenericConversionFilter> m_host;
};

} // namespace Common::ConversionFilter
