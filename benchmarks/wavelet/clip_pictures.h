#pragma once

#include <cstdint>
#include <vector>

/// Monochrome pictures of the test clip, enlarged, with the noise of a camera.
std::vector<std::vector<std::uint8_t>> clipPictures(int width, int height, std::size_t count);
