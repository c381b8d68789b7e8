#pragma once

#include <QWidget>

namespace Ostrel {

/// A semicircular gauge with a needle for the value and a gray one for the limit.
class GaugeWidget : public QWidget {
public:
    GaugeWidget(int height, const QString& title, double minimum, double maximum, double limit,
                const QString& unit);

    void setValue(double value);
    void setLimit(double limit);
    void setDecimals(int decimals);

    QSize sizeHint() const override;

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    const int m_height;
    const QString m_title;
    const double m_minimum;
    const double m_maximum;
    const QString m_unit;
    double m_limit;
    double m_value;
    int m_decimals = 1;
};

} // namespace Ostrel
