/*
 * Builds a conversion sequence by appending the given steps one by one, so it keeps their order.
 */
#pragma once

#include "common/data/conversion_step.h"

#include <initializer_list>

inline Common::Conversion::Sequence sequenceOf(std::initializer_list<Common::Conversion::Step> steps) {
    Common::Conversion::Sequence sequence;
    for (const Common::Conversion::Step& step : steps)
        sequence.push_back(step);
    return sequence;
}
