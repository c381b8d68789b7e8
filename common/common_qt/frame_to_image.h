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

/// The frame as an image that keeps it and shares its pixels; only samples of more than 8 bits
/// are copied. Bayer frames show their mosaic in grey. Empty for no frame; raises, without
/// a record in the log, for a format that needs `convertForDisplay` first.
boost::shared_ptr<QImage> frameToImage(Common::FrameHandle frame);

} // namespace CommonQt
