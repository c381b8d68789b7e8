#pragma once

#include "common/data/frame.h"
#include "common/data/video_format.h"

namespace Common::VideoProcessor {

/// Converts a frame to another video format. Throws if there is no conversion.
///
/// If the frame already has this format, returns it unchanged. The same applies to 8-bit Bayer frames if
/// `target` is Monochrome. Conversions between RGB24 and BGR24, and between `YCbCr422Bt601` and
/// `CbYCr422Bt601`, modify the given frame. So clone it first if other code uses it. All other conversions
/// return a new frame and don't modify the given one.
FrameHandle convertToFormat(FrameHandle frame, VideoFormat target);

} // namespace Common::VideoProcessor
