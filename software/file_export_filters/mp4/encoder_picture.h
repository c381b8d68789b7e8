#pragma once

#include "common/data/frame.h"
#include "common/ffmpeg/av_pointer.h"

namespace Mp4 {

/// Returns the data type of the picture in a frame: unpacked, and with the rows of both fields if the frame
/// is interlaced.
Common::DataTypeHandle pictureType(const Common::DataTypeHandle& type);

/// Converts a frame to the pixels for an encoder of NV12, YUV 4:2:0 or 8-bit gray. Doesn't modify the frame.
/// Throws if the pixels can't be converted.
Common::AvPointer<AVFrame> encoderPicture(const Common::FrameHandle& frame, AVPixelFormat pixels);

} // namespace Mp4
