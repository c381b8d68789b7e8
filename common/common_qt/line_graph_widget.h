#pragma once

#include <QColor>
#include <QPointF>
#include <QVector>
#include <QWidget>

#include <memory>

namespace CommonQt {

/// Draws named series of points as lines, with an X axis and one or two Y axes. The tool tip shows the axis
/// values at the mouse position. Functions do nothing if there is no series with the given name.
class LineGraphWidget : public QWidget {
public:
    enum Axis : int { X = 0, Y1 = 1, Y2 = 2 };

    LineGraphWidget();
    ~LineGraphWidget() override;

    /// Does nothing if the name is empty or already exists.
    void addSeries(const QString& name, const QColor& color, bool onSecondAxis = false);
    /// Adds a horizontal line or moves an existing one. If a series has this name, only the line is drawn for
    /// it from then on.
    void addHorizontalLine(const QString& name, double y, const QColor& color);
    /// The axes are extended to include new points. Points that aren't finite numbers are ignored.
    void addPoint(const QString& name, const QPointF& point);
    void addPoints(const QString& name, const QVector<QPointF>& points);
    // These functions don't change the ranges of the axes.
    void removeSeries(const QString& name);
    void clearSeries();
    QVector<QPointF> seriesPoints(const QString& name) const;

    // An automatic limit is set by the next points. A fixed limit is still extended for points beyond it.
    void setAxisMinimum(Axis axis, bool automatic, double value = 0);
    void setAxisMaximum(Axis axis, bool automatic, double value = 0);
    void setAxisLabel(Axis axis, const QString& title);
    void setLegendVisible(bool visible);
    /// Draw lines at the lowest and the highest point of a series.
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
