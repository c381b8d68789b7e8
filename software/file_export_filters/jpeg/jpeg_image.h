#pragma once

#include "common/video_processor/pixel_rows.h"

#include <string>
#include <vector>

/// Pixels to be compressed: one byte of grey each, or red, green and blue.
struct JpegImage {
    std::uint32_t width;
    std::uint32_t height;
    bool isColor;
    Common::VideoProcessor::PixelRows rows;

    /// Puts a whole JPEG file into `file`. The quality lies between 1 and 100. On failure the
    /// result tells why; else it is empty.
    std::string compress(int quality, std::vector<unsigned char>& file) const;
};
