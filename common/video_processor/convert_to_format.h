#pragma once

#include "common/data/frame.h"
#include "common/data/video_format.h"

namespace Common::VideoProcessor {

/// The frame in another video format; raises where no conversion exists.
///
/// The given frame itself comes back when it has the format already, and for Bayer frames
/// of 8 bits asked for in monochrome. RGB24 and BGR24 into each other, and formats 9 and 10
/// into each other, are converted in place: clone a shared frame first. All else gives a
/// new frame and leaves the given one as it was.
FrameHandle convertToFormat(FrameHandle frame, VideoFormat target);

} // namespace Common::VideoProcessor
