/*
 * Checks that a frame's rows can hold their pixels and returns their address and stride. The row
 * size is calculated in 64 bits, so that a huge width can't wrap around and pass the comparison.
 */
#include "common/video_processor/pixel_rows.h"

#include "common/data/video_data_type.h"
#include "common/system/raise.h"

namespace Common::VideoProcessor {

PixelRows pixelRows(FrameHandle frame, std::uint32_t bytesPerPixel) {
    if (!frame)
        raise("Empty frame");
    frame->validate(DataType::Type::Video);
    const DataTypeHandle type = frame->getDataType();
    const std::uint32_t width = getWidth(type), stride = getStride(type);
    if (std::uint64_t(width) * bytesPerPixel > stride)
        raise(text("The frame's rows are too short: ", stride, " bytes for ", width, " pixels of ",
                   bytesPerPixel, "."));
    return {frame->getBuffer()->getData(), stride};
}

} // namespace Common::VideoProcessor
