#pragma once

#include "application/editors/floating_point_widget.h"

#include <map>

namespace Ostrel {

/// Which value each position of a slider stands for: in equal steps, or, curved, in equal ratios.
class FloatingPointWidget::ValueMap {
public:
    static constexpr int lastPosition = 199;

    /// Raises when no curve goes through the setting's limits.
    explicit ValueMap(const Common::Setting::FloatingPointType::MetaData& description);

    double valueAt(int position) const { return m_values.at(position); }
    /// The first position whose value isn't smaller, else that of the largest value.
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
