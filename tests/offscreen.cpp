#include <cstdlib>

/// Tests don't show windows on the screen, unless QT_QPA_PLATFORM is set.
[[maybe_unused]] static const int offscreen = setenv("QT_QPA_PLATFORM", "offscreen", 0);
