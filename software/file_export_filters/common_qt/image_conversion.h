#pragma once

#include "common/data/frame.h"
#include "common/data/video_format.h"

/// Conversions of frames to the pixels that image files need. If a frame already has these pixels, it is
/// returned unchanged. Otherwise, the result is a new frame with the same time and number. The functions
/// throw if there is no conversion.
namespace ImageConversion {

/// Converts a frame to monochrome. Bayer samples are used as they are.
Common::FrameHandle toGray8(const Common::FrameHandle& frame);
/// Converts a frame to monochrome with each sample in a 16-bit word. If `fill` is true, samples with fewer
/// bits are shifted up to fill the word.
Common::FrameHandle toGray16(const Common::FrameHandle& frame, bool fill);
/// Converts a frame to 24, 32 or 48 bits per pixel. `order` is RGB24 or BGR24 for all depths. Samples that
/// grow from 8 to 16 bits keep their values. Samples that shrink are scaled.
Common::FrameHandle toColor(const Common::FrameHandle& frame, unsigned bitsPerPixel,
                            Common::VideoFormat order);

} // namespace ImageConversion
