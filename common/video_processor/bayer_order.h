#pragma once

#include "common/data/video_format.h"

namespace Common::VideoProcessor {

/// A Bayer order, told by where red lies in the 2 x 2 cell at the image's corner.
struct RedSample {
    unsigned column, row;

    /// The order of what is left when so many columns and rows are cut off at the corner.
    RedSample afterCropping(unsigned columns, unsigned rows) const {
        return {(column + columns) % 2, (row + rows) % 2};
    }
};

/// Raises for formats that are no Bayer order.
RedSample redSample(VideoFormat format);
VideoFormat bayerFormat(RedSample red);

} // namespace Common::VideoProcessor
