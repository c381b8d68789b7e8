#pragma once

#include "common/data/frame.h"

#include <cstdint>

namespace Common::VideoProcessor {

/// Shifts every sample in place, right by `bits`, or left when negative, and returns the same
/// frame: clone a shared one first. Bits shifted out are lost.
FrameHandle shiftSamples(FrameHandle frame, std::int32_t bits);

/// A new frame of the same format with every sample scaled from the full range of its storage
/// (0..65535 for 9 to 16 bits) to 0..255. RGB48 and BGR48 become RGB24 and BGR24.
FrameHandle convertTo8Bit(FrameHandle frame);

/// Samples of 9 to 16 significant bits as 8 bits in a new frame: what `shiftSamples` by
/// depth - 16 and `convertTo8Bit` give, in one pass that leaves the given frame alone.
FrameHandle reduceTo8Bit(FrameHandle frame);

/// How samples of 8 bits become samples of 16.
enum class Widening {
    KeepValues, ///< 200 stays 200
    FullRange,  ///< 255 becomes 65535
};
/// A new frame of the same format with 16-bit samples. RGB24 and BGR24 become RGB48 and BGR48.
FrameHandle convertTo16Bit(FrameHandle frame, Widening widening = Widening::KeepValues);

/// An RGB48 or BGR48 frame as a new RGB24 frame.
FrameHandle convertRgb48ToRgb24(FrameHandle frame, BufferAllocator allocator = defaultAllocator);

/// A BGR24 or BGR32 frame as a new RGB24 or RGB32 frame, stamped with the present time.
FrameHandle swapRedBlue(FrameHandle frame);

struct ImageSize {
    std::int32_t width = 0;
    std::int32_t height = 0;
};
ImageSize imageSize(DataTypeHandle type);

} // namespace Common::VideoProcessor
