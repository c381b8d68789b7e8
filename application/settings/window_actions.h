#pragma once

#include <functional>

namespace Ostrel {

/// What some settings do to the windows as soon as the user changes them.
struct WindowActions {
    /// The pictures in the settings' own window.
    std::function<void(bool fit)> fitPictures;
    std::function<void(bool allMonitors)> tileWindows;
};

} // namespace Ostrel
