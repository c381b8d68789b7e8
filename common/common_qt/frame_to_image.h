#pragma once

#include "common/data/frame.h"

#include <boost/shared_ptr.hpp>

#include <QImage>

namespace CommonQt {

/// Returns the frame with unpacked samples, which a view can read. Throws, without writing to the log, if
/// `frame` is null or isn't a video frame.
Common::FrameHandle plainFrame(Common::FrameHandle frame);

/// Throws an exception for a view that doesn't support such frames. Its message is shown to the user.
[[noreturn]] void raiseNotSupported(const Common::DataType& type);

/// Returns the frame in full color, in a format that `frameToImage` supports. This is the frame itself if Qt
/// can read its pixels, otherwise a new one. Throws, without writing to the log, if the frame can't be
/// displayed.
Common::FrameHandle convertForDisplay(Common::FrameHandle frame);

/// Returns the frame as an image, or null if `frame` is null. The image uses the frame's own pixels and keeps
/// the frame alive. Pixels are copied only if they are packed, or if a monochrome or Bayer frame has more
/// than 8 bits per pixel. Bayer frames appear as a gray mosaic.
///
/// Throws, without writing to the log, if the frame has to be converted by `convertForDisplay` first.
boost::shared_ptr<QImage> frameToImage(Common::FrameHandle frame);

} // namespace CommonQt
