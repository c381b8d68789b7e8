/*
 * Finds the median by partial ordering; an even count yields the upper middle value.
 */
#pragma once

#include <algorithm>
#include <vector>

inline double median(std::vector<double> values) {
    const auto middle = values.begin() + values.size() / 2;
    std::nth_element(values.begin(), middle, values.end());
    return *middle;
}
