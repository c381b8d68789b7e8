#pragma once

#include "common/video_processor/pixel_rows.h"

#include <string>
#include <vector>

/// Pixels to be compressed. Each pixel is one byte of gray, or three bytes of red, green and blue.
struct JpegImage {
    std::uint32_t width;
    std::uint32_t height;
    bool isColor;
    Common::VideoProcessor::PixelRows rows;

    /// Stores a complete JPEG file in `file`. `quality` is limited to the range from 1 to 100. Returns an
    /// empty string, or the reason for a failure.
    std::string compress(int quality, std::vector<unsigned char>& file) const;
};
