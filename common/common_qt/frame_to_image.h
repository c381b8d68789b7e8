#pragma once

#include "common/data/frame.h"

#include <boost/shared_ptr.hpp>

#include <QImage>

namespace CommonQt {

/// The frame in full colour, as `frameToImage` takes it: itself wherever Qt can read its pixels
/// as they are, else a new one. Raises, without a record in the log, for what can't be displayed.
Common::FrameHandle convertForDisplay(Common::FrameHandle frame);

/// The frame as an image that keeps it and shares its pixels; only samples of more than 8 bits
/// are copied. Bayer frames show their mosaic in grey. Empty for no frame; raises for a format
/// that needs `convertForDisplay` first.
boost::shared_ptr<QImage> frameToImage(Common::FrameHandle frame);

} // namespace CommonQt
