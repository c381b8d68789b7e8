#pragma once

#include <string>

namespace VirtualCamera {

/// Why a camera's settings can't be used, as the user reads it.
struct Problem {
    std::string text;
    std::string title = "Error";
};

} // namespace VirtualCamera
