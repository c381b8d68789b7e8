#pragma once

#include <string>

namespace DeviceDriver {

/// An error message for the user. Drivers may throw exceptions of any type, and the user sees their text, but
/// only this type has a title.
struct Problem {
    std::string text;
    std::string title = "Error";
};

/// Converts the exception that is being handled.
Problem problemFromException();

} // namespace DeviceDriver
