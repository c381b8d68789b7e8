#pragma once

#include "common/data/frame.h"
#include "common/data/video_format.h"

namespace Common::VideoProcessor {

/// Returns true if chroma comes before luma in this 4:2:2 format.
inline bool isChromaFirst(VideoFormat format) {
    return format == VideoFormat::CbYCr422Bt601 || format == VideoFormat::CbYCr422Bt709 ||
           format == VideoFormat::Uyv422;
}

/// Converts a 4:2:2 frame of 8 to 16 bits from video range to a new RGB24 frame in full range. Uses the
/// matrix that belongs to the frame's format.
FrameHandle convertYuvToRgb(FrameHandle frame, BufferAllocator allocator = defaultAllocator);

/// Converts a 4:2:2 frame to a new RGB48 frame. Samples of more than 8 bits keep their precision: they are
/// converted to `targetBits`, or keep the frame's own depth if that is higher. If `targetBits` is 10 or 16,
/// they are also stretched to the full range. Samples of 8 bits keep their value if `targetBits` is 8.
/// Otherwise, they fill the whole range.
FrameHandle convertYuvToRgb48(FrameHandle frame, std::uint32_t targetBits);

/// Returns the luma of a 4:2:2 frame as a new 8-bit monochrome frame.
FrameHandle convertYuvToMonochrome(FrameHandle frame, BufferAllocator allocator = defaultAllocator);

/// Returns a new frame in which the two bytes of every pair are swapped. For 8-bit samples, this exchanges
/// luma and chroma. The data type doesn't change.
FrameHandle swapYuv422Order(FrameHandle frame);

/// Stretches each channel of an RGB24 or BGR24 frame from 16..235 to 0..255, in place.
void expandVideoRange(FrameHandle frame);

/// Returns the data type for RGB24 or RGB48, with rows as long as their pixels.
DataTypeHandle rgb24DataType(DataTypeHandle type);
DataTypeHandle rgb48DataType(DataTypeHandle type);

} // namespace Common::VideoProcessor
