#pragma once

#include "common/data/frame.h"

#include <cstdint>

namespace Common::VideoProcessor {

/// Shifts every sample in place, to the right by `bits` or to the left if `bits` is negative. Returns the
/// same frame. If other code uses the frame, clone it first. Bits that are shifted out are lost.
FrameHandle shiftSamples(FrameHandle frame, std::int32_t bits);

/// Returns a new frame of the same format in which every sample is scaled to 0..255 from the full range of
/// its storage, for example 0..65535 for 9 to 16 bits. RGB48 and BGR48 become RGB24 and BGR24.
FrameHandle convertTo8Bit(FrameHandle frame);

/// Returns a new frame in which samples of 9 to 16 bits are reduced to 8 bits. The result is the same as with
/// `shiftSamples` by depth - 16, followed by `convertTo8Bit`. But it takes only one pass and doesn't modify
/// the given frame.
FrameHandle reduceTo8Bit(FrameHandle frame);

/// How 8-bit samples are converted to 16 bits.
enum class Widening {
    KeepValues, ///< 200 stays 200
    FullRange,  ///< 255 becomes 65535
};
/// Returns a new frame of the same format with 16-bit samples. RGB24 and BGR24 become RGB48 and BGR48.
FrameHandle convertTo16Bit(FrameHandle frame, Widening widening = Widening::KeepValues);

/// Converts an RGB48 or BGR48 frame to a new RGB24 frame.
FrameHandle convertRgb48ToRgb24(FrameHandle frame, BufferAllocator allocator = defaultAllocator);

/// Converts a BGR24 or BGR32 frame to a new RGB24 or RGB32 frame, which gets the current time.
FrameHandle swapRedBlue(FrameHandle frame);

struct ImageSize {
    std::int32_t width = 0;
    std::int32_t height = 0;
};
ImageSize imageSize(DataTypeHandle type);

} // namespace Common::VideoProcessor
