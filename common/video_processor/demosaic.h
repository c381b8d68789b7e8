#pragma once

#include "common/video_processor/pixel_rows.h"
#include "common/video_processor/processor.h"

#include <cstdint>

namespace Common::VideoProcessor {

/// A Bayer mosaic and the color pixels to be calculated from it. Every second row contains alternating red
/// and green samples, the others green and blue ones.
struct Mosaic {
    PixelRows input;  // one byte per sample for 8 bits, otherwise two
    PixelRows output; // see `outputBits`
    unsigned redColumn;
    unsigned redRow;  // 0 or 1: the position of red in the 2 x 2 cell at the image's corner
    int inputDepth;   // 8 to 16
    int channelDepth; // depth of the result, to which samples are shifted
    int outputBits;   // per pixel: 24, 32 or 48
};

/// Sets the pixels of each 2 x 2 cell to its red and blue samples and the green one in their row. The cells
/// begin at the region's corner. If the size is odd, the last row or column uses the samples of the one
/// before.
void demosaicCells(const Mosaic& mosaic, const Rect& region);

/// Interpolates linearly over 5 x 5 samples, with a correction by the gradient of the pixel's own color
/// (Malvar, He and Cutler). The region must be at least two pixels away from the image's edges.
void demosaicInterior(const Mosaic& mosaic, const Rect& region);

} // namespace Common::VideoProcessor
