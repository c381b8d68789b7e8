#pragma once

#include "common/data/frame.h"
#include "common/data/video_format.h"

namespace Common::VideoProcessor {

/// Whether the colour stands before the luma in such a 4:2:2 format.
inline bool isChromaFirst(VideoFormat format) {
    return format == VideoFormat::CbYCr422Bt601 || format == VideoFormat::CbYCr422Bt709 ||
           format == VideoFormat::Uyv422;
}

/// A 4:2:2 frame of 8 to 16 bits, in video range, as a new RGB24 frame in full range, by the matrix
/// that belongs to its format.
FrameHandle convertYuvToRgb(FrameHandle frame, BufferAllocator allocator = defaultAllocator);

/// The same as a new RGB48 frame. Deeper samples than 8 bits keep their precision; from them come
/// values of `targetBits`, at least the frame's own depth, stretched to full range for 10 and 16.
/// Those of 8 bits keep their value for 8 target bits and else fill the whole range.
FrameHandle convertYuvToRgb48(FrameHandle frame, std::uint32_t targetBits);

/// The luma of a 4:2:2 frame as a new 8-bit monochrome frame.
FrameHandle convertYuvToMonochrome(FrameHandle frame, BufferAllocator allocator = defaultAllocator);

/// A new frame with the two bytes of every pair exchanged: luma first becomes chroma first
/// and back, for 8-bit samples. The description stays as it was.
FrameHandle swapYuv422Order(FrameHandle frame);

/// Stretches each channel of an RGB24 or BGR24 frame from 16..235 to 0..255, in place.
void expandVideoRange(FrameHandle frame);

/// The description as RGB24 or RGB48, with rows as long as their pixels.
DataTypeHandle rgb24DataType(DataTypeHandle type);
DataTypeHandle rgb48DataType(DataTypeHandle type);

} // namespace Common::VideoProcessor
