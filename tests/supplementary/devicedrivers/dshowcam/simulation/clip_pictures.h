#pragma once

#include <cstdint>
#include <vector>

/// A picture of the virtual camera's test clip in pixels of `V4L2_PIX_FMT_YUYV`, `_GREY` or `_MJPEG`.
/// The clip lies in the folder "data" beside the program.
std::vector<std::uint8_t> clipPicture(std::uint32_t pixelFormat, int width, int height, std::uint64_t number);
