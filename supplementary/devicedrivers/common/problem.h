#pragma once

#include <string>

namespace DeviceDriver {

/// Why something can't be done, as the user reads it. What a driver throws reaches the user,
/// whatever its type; this one brings a title.
struct Problem {
    std::string text;
    std::string title = "Error";
};

/// The exception being handled.
Problem problemFromException();

} // namespace DeviceDriver
