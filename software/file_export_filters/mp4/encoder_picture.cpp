#include "software/file_export_filters/mp4/encoder_picture.h"

#include "common/data/video_data_type.h"
#include "common/video_processor/bit_depth.h"
#include "common/video_processor/convert_to_format.h"
#include "common/video_processor/deinterlace.h"
#include "common/video_processor/pixel_rows.h"
#include "common/video_processor/row_bands.h"
#include "common/video_processor/sample_rows.h"
#include "common/video_processor/unpack.h"
#include "common/video_processor/yuv_422.h"

#include <algorithm>

using namespace Common;
using namespace Common::VideoProcessor;

namespace Mp4 {

namespace {

/// Converts a frame to color. This includes gray frames, so that their levels end up in video range, as
/// players expect.
FrameHandle asColor(const FrameHandle& frame) {
    const VideoFormat format = getVideoFormat(frame->getDataType());
    if (format == VideoFormat::Rgb24 || format == VideoFormat::Bgr24)
        return frame;
    if (format == VideoFormat::Rgb48)
        return convertRgb48ToRgb24(frame);
    return convertToFormat(frame, VideoFormat::Rgb24);
}

/// Returns a plane of luma, followed by a plane of interleaved chroma with half as many rows. 4:2:2 frames
/// already contain both, so their levels don't change, and every other row of their chroma is used.
BufferHandle semiPlanar(const FrameHandle& frame) {
    const DataTypeHandle type = frame->getDataType();
    const VideoFormat format = getVideoFormat(type);
    if (!isYuv422Format(format))
        return convertToFormat(asColor(frame), VideoFormat::Yuv420SemiPlanar)->getBuffer();
    const bool chromaFirst = isChromaFirst(format);
    const FrameHandle source = getBitDepth(type) == 8 ? frame : reduceTo8Bit(frame);
    const PixelRows in = pixelRows(source, 2);
    const std::size_t width = getWidth(type), height = getHeight(type);
    const BufferHandle planes = Buffer::create(width * (height + (height + 1) / 2));
    std::uint8_t* const luma = planes->getData();
    std::uint8_t* const chroma = luma + width * height;
    forEachRow(height, 2 * width, [&](std::size_t y) {
        copyHalves(in.row(y), luma + y * width, width, 2, chromaFirst);
        if (y % 2 == 0)
            copyHalves(in.row(y), chroma + y / 2 * width, width, 2, !chromaFirst);
    });
    return planes;
}

/// Returns a reference that keeps the buffer for as long as the encoder needs it.
AVBufferRef* reference(const BufferHandle& buffer) {
    const auto release = [](void* owner, std::uint8_t*) { delete static_cast<BufferHandle*>(owner); };
    return checkAllocated(av_buffer_create(buffer->getData(), std::size_t(buffer->getSize()), release,
                                           new BufferHandle(buffer), AV_BUFFER_FLAG_READONLY));
}

/// Splits interleaved chroma into two planes. If the size is odd, the planes also cover the last column and
/// row, which get the colors of their neighbors.
void splitChroma(const std::uint8_t* in, AVFrame& picture) {
    const int pairs = picture.width / 2, rows = picture.height / 2;
    const int columns = (picture.width + 1) / 2, allRows = (picture.height + 1) / 2;
    const std::size_t planeSize = std::size_t(columns) * allRows;
    const BufferHandle buffer = Buffer::create(2 * planeSize);
    for (const int plane : {1, 2}) {
        std::uint8_t* const out = buffer->getData() + (plane - 1) * planeSize;
        picture.data[plane] = out;
        picture.linesize[plane] = columns;
        std::fill_n(out, planeSize, 128); // remains if the picture has only one column or row
        for (int y = 0; y < allRows && rows > 0 && pairs > 0; ++y) {
            std::uint8_t* const row = out + std::size_t(y) * columns;
            copyHalves(in + std::size_t(std::min(y, rows - 1)) * picture.width, row, pairs, 2, plane == 2);
            row[columns - 1] = row[pairs - 1];
        }
    }
    picture.buf[1] = reference(buffer);
}

} // namespace

DataTypeHandle pictureType(const DataTypeHandle& type) {
    const DataTypeHandle plain = unpackedDataType(type);
    return getInterlaced(plain) ? deinterlacedDataType(plain) : plain;
}

AvPointer<AVFrame> encoderPicture(const FrameHandle& frame, AVPixelFormat pixels) {
    FrameHandle plain = unpack(frame);
    if (getInterlaced(plain->getDataType()))
        plain = deinterlace(plain);
    const BufferHandle yuv = semiPlanar(plain);

    AvPointer<AVFrame> picture(checkAllocated(av_frame_alloc()));
    picture->format = pixels;
    picture->width = int(getWidth(plain->getDataType()));
    picture->height = int(getHeight(plain->getDataType()));
    picture->data[0] = yuv->getData();
    picture->linesize[0] = picture->width;
    picture->buf[0] = reference(yuv);
    std::uint8_t* const chroma = yuv->getData() + std::size_t(picture->width) * picture->height;
    if (pixels == AV_PIX_FMT_NV12) {
        picture->data[1] = chroma;
        picture->linesize[1] = picture->width;
    } else if (pixels == AV_PIX_FMT_YUV420P) {
        splitChroma(chroma, *picture);
    }
    return picture;
}

} // namespace Mp4
