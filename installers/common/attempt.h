#pragma once

#include <functional>
#include <string>
#include <vector>

/// Does each step, whatever becomes of the others. Returns what went wrong, a paragraph each.
std::string attemptAll(const std::vector<std::function<void()>>& steps);
