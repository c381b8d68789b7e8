#pragma once

#include <QColor>
#include <QPointF>
#include <QVector>
#include <QWidget>

#include <memory>

namespace CommonQt {

/// Named series of points, drawn as lines against an X axis and one or two Y axes. Its tool tip
/// reads the axes under the mouse. A name that isn't there changes nothing.
class LineGraphWidget : public QWidget {
public:
    enum Axis : int { X = 0, Y1 = 1, Y2 = 2 };

    LineGraphWidget();
    ~LineGraphWidget() override;

    /// A name that is there already, or an empty one, adds nothing.
    void addSeries(const QString& name, const QColor& color, bool onSecondAxis = false);
    /// Or moves it. From then on the series is drawn as the line alone.
    void addHorizontalLine(const QString& name, double y, const QColor& color);
    /// The axes grow with what they show. What isn't a number is left out.
    void addPoint(const QString& name, const QPointF& point);
    void addPoints(const QString& name, const QVector<QPointF>& points);
    // The axes keep their ranges.
    void removeSeries(const QString& name);
    void clearSeries();
    QVector<QPointF> seriesPoints(const QString& name) const;

    // An automatic end comes from the next points; a set one still gives way to points beyond.
    void setAxisMinimum(Axis axis, bool automatic, double value = 0);
    void setAxisMaximum(Axis axis, bool automatic, double value = 0);
    void setAxisLabel(Axis axis, const QString& title);
    void setLegendVisible(bool visible);
    /// Lines at the lowest and the highest point of a series.
    void setMinimumLine(const QString& name, bool draw, bool inLegend, const QColor& color);
    void setMaximumLine(const QString& name, bool draw, bool inLegend, const QColor& color);

    QSize sizeHint() const override;
    QSize minimumSizeHint() const override;

protected:
    void mouseMoveEvent(QMouseEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    struct Impl;
    const std::unique_ptr<Impl> m_impl;
};

} // namespace CommonQt
