#pragma once

#include <functional>
#include <string>
#include <vector>

/// Runs all `steps`, even if some of them throw. Returns the errors, one paragraph each, or an empty string.
std::string attemptAll(const std::vector<std::function<void()>>& steps);
