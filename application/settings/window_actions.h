#pragma once

#include <functional>

namespace Ostrel {

/// What some settings do to the windows as soon as the user changes them.
struct WindowActions {
    std::function<void(bool allMonitors)> tileWindows;
};

} // namespace Ostrel
