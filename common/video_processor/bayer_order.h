#pragma once

#include "common/data/video_format.h"

namespace Common::VideoProcessor {

/// The order of the colors in a Bayer mosaic, given by the position of red in the 2 x 2 cell at the image's
/// corner.
struct RedSample {
    unsigned column, row;

    /// Returns the order after removing columns and rows at this corner.
    RedSample afterCropping(unsigned columns, unsigned rows) const {
        return {(column + columns) % 2, (row + rows) % 2};
    }
};

/// Throws if the format isn't a Bayer format.
RedSample redSample(VideoFormat format);
VideoFormat bayerFormat(RedSample red);

} // namespace Common::VideoProcessor
