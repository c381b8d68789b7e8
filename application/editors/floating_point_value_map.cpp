/*
 * Tabulates a value for each slider position once, so that both lookups only search a map. The
 * constructor lays one line or curve between the limits, or two that meet at the midpoint, and
 * every point passes through `add`, which fills the maps for both directions.
 */
#include "application/editors/floating_point_value_map.h"

#include "common/system/raise.h"

#include <algorithm>
#include <cmath>

namespace Ostrel {

FloatingPointWidget::ValueMap::ValueMap(const Common::Setting::FloatingPointType::MetaData& description) {
    const auto addPart = description.linear ? &ValueMap::addLine : &ValueMap::addCurve;
    const Point first{0, description.minimum.value_or(0)};
    const Point last{lastPosition, description.maximum.value_or(0)};
    if (const auto& midpoint = description.midpoint) {
        const double fraction = std::clamp(midpoint->fraction, 0., 1.);
        // The cast rounds down: a fraction of 0.5 gives 99.5 and so position 99.
        const Point middle{static_cast<int>(fraction * lastPosition), midpoint->value};
        (this->*addPart)(first, middle);
        (this->*addPart)(middle, last);
    } else {
        (this->*addPart)(first, last);
    }
}

int FloatingPointWidget::ValueMap::positionOf(double value) const {
    const auto found = m_positions.lower_bound(value);
    return found == m_positions.end() ? m_positions.rbegin()->second : found->second;
}

void FloatingPointWidget::ValueMap::addLine(Point first, Point last) {
    add(first);
    const int steps = last.position - first.position;
    if (steps == 0)
        return;
    add(last);
    for (int step = 1; step < steps; ++step)
        add({first.position + step, step * (last.value - first.value) / steps + first.value});
}

void FloatingPointWidget::ValueMap::addCurve(Point first, Point last) {
    add(first);
    int steps = last.position - first.position;
    if (first.value == 0 && steps > 0) {
        // Multiplying 0 by a ratio always results in 0, so make the first step a linear one.
        first = {first.position + 1, last.value / steps};
        --steps;
        add(first);
    }
    if (steps == 0)
        return;
    add(last);
    // From 1 to 100 in 2 steps, the ratio is 10 and so is the value between them. If the limits
    // have different signs, the root of the negative quotient isn't a number, and `add` throws.
    const double ratio = std::pow(last.value / first.value, 1. / steps);
    for (int step = 1; step < steps; ++step)
        add({first.position + step, first.value * std::pow(ratio, step)});
}

void FloatingPointWidget::ValueMap::add(Point point) {
    // A midpoint arrives twice, as the end of one part and the start of the next. The same value
    // is accepted again, but must not enter `m_positions` a second time.
    const auto [present, isNew] = m_values.emplace(point.position, point.value);
    if (!std::isfinite(point.value) || present->second != point.value)
        Common::raise("FloatingPointWidget cannot combine conflicting value maps");
    if (isNew)
        m_positions.emplace(point.value, point.position);
}

} // namespace Ostrel
