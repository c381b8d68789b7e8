#pragma once

#include "common/data/frame.h"
#include "common/data/video_format.h"

/// Frames as image files want them. The given frame comes back where it fits already, and
/// is never changed; a new one keeps its time and number. Raise for frames without a rule.
namespace ImageConversion {

/// Monochrome, with Bayer samples taken as they are.
Common::FrameHandle toGray8(const Common::FrameHandle& frame);
/// Samples of 9 to 16 bits in 16-bit words, shifted up to fill them when `fill` is set.
Common::FrameHandle toGray16(const Common::FrameHandle& frame, bool fill);
/// 24, 32 or 48 bits a pixel; `order` is RGB24 or BGR24, whatever the depth. Samples that
/// grow from 8 to 16 bits keep their values, those that shrink are scaled.
Common::FrameHandle toColor(const Common::FrameHandle& frame, unsigned bitsPerPixel,
                            Common::VideoFormat order);

} // namespace ImageConversion
