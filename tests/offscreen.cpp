#include <cstdlib>

/// Windows of tests need no screen, unless somebody wants to see them.
[[maybe_unused]] static const int offscreen = setenv("QT_QPA_PLATFORM", "offscreen", 0);
