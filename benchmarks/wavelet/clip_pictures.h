#pragma once

#include <cstdint>
#include <vector>

/// Returns monochrome pictures of the test clip, enlarged and with the noise of a camera.
std::vector<std::vector<std::uint8_t>> clipPictures(int width, int height, std::size_t count);
