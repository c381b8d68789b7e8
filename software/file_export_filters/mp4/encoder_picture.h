#pragma once

#include "common/data/frame.h"
#include "common/ffmpeg/av_pointer.h"

namespace Mp4 {

/// The description of a frame's picture: of plain samples, and of both fields if it had two.
Common::DataTypeHandle pictureType(const Common::DataTypeHandle& type);

/// A frame as an encoder of NV12, YUV 4:2:0 or 8-bit gray takes it. The frame stays as it is;
/// raises for pixels that can't be converted.
Common::AvPointer<AVFrame> encoderPicture(const Common::FrameHandle& frame, AVPixelFormat pixels);

} // namespace Mp4
