#pragma once

#include <cstdint>
#include <vector>

/// Returns a picture of the virtual camera's test clip in the format `V4L2_PIX_FMT_YUYV`, `V4L2_PIX_FMT_GREY`
/// or `V4L2_PIX_FMT_MJPEG`. The clip is in the folder "data" next to the program.
std::vector<std::uint8_t> clipPicture(std::uint32_t pixelFormat, int width, int height, std::uint64_t number);
