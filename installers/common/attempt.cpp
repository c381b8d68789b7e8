/*
 * Calls the steps in order and collects the text of each `std::exception`; anything else that is
 * thrown ends the loop and reaches the caller.
 */
#include "installers/common/attempt.h"

#include <exception>

std::string attemptAll(const std::vector<std::function<void()>>& steps) {
    std::string problems;
    for (const auto& step : steps)
        try {
            step();
        } catch (const std::exception& problem) {
            problems += (problems.empty() ? "" : "\n\n") + std::string(problem.what());
        }
    return problems;
}
