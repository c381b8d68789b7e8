#pragma once

#include <functional>

namespace Ostrel {

/// What some settings do to the video windows as soon as the user changes them. The right pane provides these
/// functions, because only `application/shell` can access the windows.
struct WindowActions {
    std::function<void(bool allMonitors)> tileWindows;
};

} // namespace Ostrel
