#pragma once

#include "common/video_processor/pixel_rows.h"
#include "common/video_processor/processor.h"

#include <cstdint>

namespace Common::VideoProcessor {

/// A Bayer mosaic and the colour pixels to make of it. Every second row holds red and green
/// samples in turn, the others green and blue ones.
struct Mosaic {
    PixelRows input;  // one byte a sample at a depth of 8 bits, else two
    PixelRows output; // as `outputBits` says
    unsigned redColumn;
    unsigned redRow;  // 0 or 1: where red lies in the 2 x 2 cell at the image's corner
    int inputDepth;   // 8 to 16
    int channelDepth; // to which samples are shifted
    int outputBits;   // a pixel: 24, 32 or 48
};

/// Gives the pixels of each 2 x 2 cell its red and its blue sample and their row's green one.
/// The cells begin at the region's corner; a last odd row or column shares the one before.
void demosaicCells(const Mosaic& mosaic, const Rect& region);

/// Interpolates linearly over 5 x 5 samples, corrected by the gradient of the pixel's own
/// colour (Malvar, He and Cutler). The region keeps two pixels off the image's edges.
void demosaicInterior(const Mosaic& mosaic, const Rect& region);

} // namespace Common::VideoProcessor
