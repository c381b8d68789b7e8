#pragma once

#include "common/data/frame.h"

#include <boost/shared_ptr.hpp>

#include <QImage>

namespace CommonQt {

/// The frame as plain samples, to be read by a view. Raises, without a record in the log, when
/// there is none or when it is no video.
Common::FrameHandle plainFrame(Common::FrameHandle frame);

/// Raises the text for a view that can't show such frames.
[[noreturn]] void raiseNotSupported(const Common::DataType& type);

/// The frame in full colour, as `frameToImage` takes it: itself wherever Qt can read its pixels
/// as they are, else a new one. Raises, without a record in the log, for what can't be displayed.
Common::FrameHandle convertForDisplay(Common::FrameHandle frame);

/// Returns the frame as an image, or null if `frame` is null. The image uses the frame's own pixels and keeps
/// the frame alive. Pixels are copied only if they are packed, or if a monochrome or Bayer frame has more
/// than 8 bits per pixel. Bayer frames appear as a gray mosaic.
///
/// Throws, without writing to the log, if the frame has to be converted by `convertForDisplay` first.
boost::shared_ptr<QImage> frameToImage(Common::FrameHandle frame);

} // namespace CommonQt
