/*
 * Weaves the two fields of a frame into a new frame with every row in display order. The result's
 * data type is derived first, because its height decides how many rows are copied. Rows are then
 * copied independently of one another.
 */
#include "common/video_processor/deinterlace.h"

#include "common/data/video_data_type.h"
#include "common/video_processor/pixel_rows.h"
#include "common/video_processor/row_bands.h"

#include <cstring>

namespace Common::VideoProcessor {

namespace {

std::uint32_t progressiveHeight(std::uint32_t height) {
    switch (height) {
    case 482:
    case 487:
        return 480;
    case 578:
        return 576;
    default:
        return height / 2 * 2;
    }
}

} // namespace

DataTypeHandle deinterlacedDataType(DataTypeHandle type) {
    // The clone keeps the given type intact, whose original height `deinterlace` still needs to
    // find the second field.
    const DataTypeHandle result = type->clone();
    setHeight(*result, progressiveHeight(getHeight(type)));
    result->getMutableAttribute(DataType::Attribute::Interlaced) = false;
    return result;
}

FrameHandle deinterlace(FrameHandle frame, BufferAllocator allocator) {
    const DataTypeHandle type = videoType(frame), resultType = deinterlacedDataType(type);
    const std::uint32_t pixelBytes = getBytesPerPixel(type);
    const PixelRows in = pixelRows(frame, pixelBytes);
    const FrameHandle result = frame->createWithDataType(resultType, 0, allocator);
    const PixelRows out = pixelRows(result, pixelBytes);
    const std::size_t rowBytes = std::size_t(getWidth(type)) * pixelBytes;
    // If the number of rows is odd, the middle one belongs to the first field.
    const std::size_t secondField = (getHeight(type) + 1) / 2;
    // With 487 rows, the second field begins at row 244. Output rows 0, 1 and 479 come from the
    // rows 0, 244 and 239 + 244 = 483. The last rows of both fields remain unused.
    forEachRow(getHeight(resultType), rowBytes, [&](std::size_t y) {
        std::memcpy(out.row(y), in.row(y / 2 + (y % 2 ? secondField : 0)), rowBytes);
    });
    return result;
}

} // namespace Common::VideoProcessor
