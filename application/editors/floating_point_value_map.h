#pragma once

#include "application/editors/floating_point_widget.h"

#include <map>

namespace Ostrel {

/// Maps the positions of a slider to values, in equal steps or, if the setting isn't linear, in equal ratios.
class FloatingPointWidget::ValueMap {
public:
    static constexpr int lastPosition = 199;

    /// Throws if there is no such curve between the setting's limits.
    explicit ValueMap(const Common::Setting::FloatingPointType::MetaData& description);

    double valueAt(int position) const { return m_values.at(position); }
    /// Returns the first position whose value isn't less than `value`, or the position of the largest value.
    int positionOf(double value) const;

private:
    struct Point {
        int position;
        double value;
    };
    void addLine(Point first, Point last);
    void addCurve(Point first, Point last);
    void add(Point point);

    std::map<int, double> m_values;
    std::multimap<double, int> m_positions;
};

} // namespace Ostrel
