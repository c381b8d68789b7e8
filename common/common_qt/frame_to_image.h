#pragma once

#include "common/data/frame.h"

#include <boost/shared_ptr.hpp>

#include <QImage>

namespace CommonQt {

/// A frame that `frameToImage` takes, in full colour: the given one wherever Qt reads its
/// pixels as they are, else a new one. Raises for what can't be displayed.
Common::FrameHandle convertForDisplay(Common::FrameHandle frame);

/// The frame as an image on the frame's own pixels, if Qt can read them: keep the frame as long
/// as the image. Bayer frames show their mosaic in grey. Empty for no frame; raises for a
/// format that needs `convertForDisplay` first.
boost::shared_ptr<QImage> frameToImage(Common::FrameHandle frame);

} // namespace CommonQt
