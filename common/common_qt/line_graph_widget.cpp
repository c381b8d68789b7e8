/*
 * Stores named series of points and paints them as lines over one X axis and one or two Y axes.
 * Adding points widens the shared axis ranges at once and asks for a repaint, while the geometry
 * is worked out only when painting. There updateLayout must run first, because it sets the margins
 * and the legend height that the drawing functions read. The tool tip reads the same margins
 * later, so it matches what was last painted. Values become pixels through Range::fractionOf, and
 * the mouse position becomes values again through Range::at.
 */
#include "common/common_qt/line_graph_widget.h"

#include <QDebug>
#include <QMargins>
#include <QMouseEvent>
#include <QPainter>
#include <QToolTip>

#include <algorithm>
#include <cmath>
#include <map>
#include <vector>

namespace CommonQt {

namespace {

/// The range of an axis. Until there is data, its minimum is greater than its maximum.
struct Range {
    // The first value below this limit becomes the minimum.
    static constexpr double noMinimum = 2147483647.0;
    // With only negative values the maximum stays 0, so the axis then ends at 0.
    static constexpr double noMaximum = 0;

    double minimum = noMinimum;
    double maximum = noMaximum;

    // The comparison is strict, so a range that holds a single value, such as 5 to 5, isn't set.
    // This keeps fractionOf from dividing by zero.
    bool isSet() const { return minimum < maximum; }
    // The inverse of fractionOf: in a range from 500 to 1500, at(0.25) is 750 and fractionOf(750)
    // is 0.25.
    double at(double fraction) const { return minimum + (maximum - minimum) * fraction; }
    // Requires isSet(). The result isn't limited to 0 to 1, so values outside a range land outside
    // the plot.
    double fractionOf(double value) const { return (value - minimum) / (maximum - minimum); }
    /// Extends the range to include `value`, rounded to a multiple of `step`. If `step` is 0, the value isn't
    /// rounded.
    void include(double value, double step) {
        // Both limits are checked independently, because the first value has to set both. With a
        // step of 500, a first value of 1200 gives a range from 1000 to 1500.
        if (value < minimum)
            minimum = step > 0 ? std::floor(value / step) * step : value;
        if (value > maximum)
            maximum = step > 0 ? std::ceil(value / step) * step : value;
    }
};

/// A line at the lowest or the highest point of a series.
struct ExtremeLine {
    bool isDrawn = false;
    bool isInLegend = false;
    QColor color = Qt::black;

    // The color is kept when the line is switched off.
    void set(bool draw, bool inLegend, const QColor& newColor) {
        isDrawn = draw;
        isInLegend = inLegend;
        if (draw)
            color = newColor;
    }
};

// A horizontal line is stored as a series too, so that it shares the names, the legend and the
// choice of the axis. Its points are kept but not drawn.
struct Series {
    QColor color;
    bool isOnSecondAxis = false;
    QVector<QPointF> points;
    // Only the settings are stored. drawSeries finds the heights of these lines anew on each
    // painting.
    ExtremeLine minimum, maximum;
    bool isHorizontalLine = false;
    double y = 0;
};

struct LegendEntry {
    QString text;
    QColor color;
};

/// Rounds a coordinate, and limits it so that it fits into an integer. Points this far away are outside the
/// widget anyway.
int pixel(double coordinate) {
    return qRound(std::clamp(coordinate, -1e6, 1e6));
}

// Labels have no decimals, so 1234.6 is shown as 1235.
QString labelText(double value) {
    return QString::number(value, 'f', 0);
}

/// Returns how many labels of this size fit along an axis, at most 21.
int labelCount(int size, int axisLength) {
    // Labels of 30 pixels on an axis of 400 pixels give 13, because 14 * 30 = 420 no longer fits.
    // An axis without any length gives 0, and a label size of 0 on an axis with a length gives 21.
    int count = 21;
    while (count > 0 && count * size >= axisLength)
        --count;
    return count;
}

/// Returns a label's position along the axis, from 0 to 1. A single label is at the start.
double labelFraction(int label, int count) {
    // Five labels are at 0, 0.25, 0.5, 0.75 and 1. The check for a single label avoids a division
    // by zero.
    return count > 1 ? double(label) / (count - 1) : 0;
}

} // namespace

struct LineGraphWidget::Impl {
    explicit Impl(LineGraphWidget& widget) : graph(widget) {
        titleFont.setPointSize(12);
        labelFont.setPointSize(8);
    }

    // Must be declared before the fonts, because their initializers read the widget's font and
    // members are initialized in the order of declaration.
    LineGraphWidget& graph;
    // Sorted by name. The legend follows this order, and later names are painted over earlier
    // ones.
    std::map<QString, Series> series;
    // Indexed by Axis, like the titles. Series on the same axis share its range.
    Range ranges[3];
    QString titles[3];
    // Derived from the series by updateSecondAxis, so that painting and the tool tip needn't
    // search them.
    bool hasSecondAxis = false;
    bool isLegendVisible = false;

    QFont titleFont{QFont(graph.font().family())};
    /// Also used for the legend.
    QFont labelFont{QFont(graph.font().family())};
    /// Space between the edges of the widget and the plot.
    QMargins margins{60, 60, 60, 60};
    // The height of all legend rows in pixels, or 0 if the legend is hidden. Set by updateLayout
    // for drawLegend.
    int legendHeight = 0;

    Series* find(const QString& name) {
        const auto found = series.find(name);
        return found == series.end() ? nullptr : &found->second;
    }
    // Applies `change` to the series if it exists. The repaint is requested in either case.
    template <typename Change>
    void change(const QString& name, Change change) {
        if (Series* found = find(name))
            change(*found);
        graph.update();
    }
    Range& yRange(const Series& of) { return ranges[of.isOnSecondAxis ? Y2 : Y1]; }
    // Rounding to multiples of 500 keeps the axis from changing with every slightly higher point.
    void extendYRange(const Series& of, double y) { yRange(of).include(y, 500); }
    void updateSecondAxis();

    // Depends on the margins from the last updateLayout.
    QRect plot() const { return graph.rect().marginsRemoved(margins); }
    int labelWidth(Axis axis) const;
    std::vector<LegendEntry> legend() const;
    template <typename Place>
    int placeLegend(Place place) const;
    void updateLayout();
    bool drawAxes(QPainter& painter);
    void drawTitles(QPainter& painter);
    void drawLegend(QPainter& painter);
    void drawSeries(QPainter& painter, const Series& drawn);
};

LineGraphWidget::LineGraphWidget() : m_impl(new Impl(*this)) {
    // Without tracking, the widget would get mouse moves only while a button is pressed, and the
    // tool tip wouldn't follow the mouse.
    setMouseTracking(true);
}

// Defined here because the unique_ptr needs the complete Impl to delete it.
LineGraphWidget::~LineGraphWidget() = default;

void LineGraphWidget::Impl::updateSecondAxis() {
    hasSecondAxis = std::any_of(series.begin(), series.end(),
                                [](const auto& entry) { return entry.second.isOnSecondAxis; });
    graph.update();
}

void LineGraphWidget::addSeries(const QString& name, const QColor& color, bool onSecondAxis) {
    if (name.isEmpty() || m_impl->find(name))
        return;
    Series& added = m_impl->series[name];
    added.color = color;
    added.isOnSecondAxis = onSecondAxis;
    m_impl->updateSecondAxis();
}

void LineGraphWidget::addHorizontalLine(const QString& name, double y, const QColor& color) {
    // For an existing name this returns early, so that series keeps its color and its axis. A new
    // line belongs to the first Y axis.
    addSeries(name, color);
    m_impl->change(name, [&](Series& line) {
        line.isHorizontalLine = true;
        line.y = y;
        // Makes room for the line on its axis. Moving the line back later doesn't shrink the range
        // again.
        m_impl->extendYRange(line, y);
    });
}

void LineGraphWidget::addPoint(const QString& name, const QPointF& point) {
    addPoints(name, {point});
}

void LineGraphWidget::addPoints(const QString& name, const QVector<QPointF>& points) {
    m_impl->change(name, [&](Series& series) {
        for (const QPointF& point : points) {
            // One infinite value would make the range infinite, and every finite point would then
            // be at fraction 0.
            if (!std::isfinite(point.x()) || !std::isfinite(point.y()))
                continue;
            series.points += point;
            // The X axis ends exactly at the outermost points, unlike the Y axes, whose limits are
            // rounded.
            m_impl->ranges[X].include(point.x(), 0);
            m_impl->extendYRange(series, point.y());
        }
    });
}

void LineGraphWidget::removeSeries(const QString& name) {
    if (m_impl->series.erase(name) > 0)
        m_impl->updateSecondAxis();
}

void LineGraphWidget::clearSeries() {
    m_impl->series.clear();
    update();
}

QVector<QPointF> LineGraphWidget::seriesPoints(const QString& name) const {
    const Series* series = m_impl->find(name);
    return series ? series->points : QVector<QPointF>();
}

void LineGraphWidget::setAxisMinimum(Axis axis, bool automatic, double value) {
    // Points that are already stored aren't examined again. Until new points arrive, the range
    // normally isn't set, so the axis has no labels and its series aren't drawn.
    m_impl->ranges[axis].minimum = automatic ? Range::noMinimum : value;
    update();
}

void LineGraphWidget::setAxisMaximum(Axis axis, bool automatic, double value) {
    // With a minimum of 0 or more, the range isn't set again until a point above that minimum is
    // added.
    m_impl->ranges[axis].maximum = automatic ? Range::noMaximum : value;
    update();
}

void LineGraphWidget::setAxisLabel(Axis axis, const QString& title) {
    m_impl->titles[axis] = title;
    update();
}

void LineGraphWidget::setLegendVisible(bool visible) {
    m_impl->isLegendVisible = visible;
    update();
}

void LineGraphWidget::setMinimumLine(const QString& name, bool draw, bool inLegend, const QColor& color) {
    m_impl->change(name, [&](Series& series) { series.minimum.set(draw, inLegend, color); });
}

void LineGraphWidget::setMaximumLine(const QString& name, bool draw, bool inLegend, const QColor& color) {
    m_impl->change(name, [&](Series& series) { series.maximum.set(draw, inLegend, color); });
}

QSize LineGraphWidget::sizeHint() const {
    // The margins change with each painting. Before the first one they are 60 on each side, which
    // gives 520 x 520.
    return QSize(400, 400).grownBy(m_impl->margins);
}

QSize LineGraphWidget::minimumSizeHint() const {
    return QSize(100, 100).grownBy(m_impl->margins);
}

/// Returns the width of the wider of the axis's two end labels.
int LineGraphWidget::Impl::labelWidth(Axis axis) const {
    // Without data there are no labels, so they need no space in the margins.
    if (!ranges[axis].isSet())
        return 0;
    const QFontMetrics metrics(labelFont);
    return std::max(metrics.horizontalAdvance(labelText(ranges[axis].minimum)),
                    metrics.horizontalAdvance(labelText(ranges[axis].maximum)));
}

std::vector<LegendEntry> LineGraphWidget::Impl::legend() const {
    std::vector<LegendEntry> entries;
    for (const auto& [name, series] : series) {
        entries.push_back({name, series.color});
        // An extreme line is listed only if it is also drawn. Its entry directly follows the one
        // of its series.
        if (series.minimum.isDrawn && series.minimum.isInLegend)
            entries.push_back({"Min " + name, series.minimum.color});
        if (series.maximum.isDrawn && series.maximum.isInLegend)
            entries.push_back({"Max " + name, series.maximum.color});
    }
    return entries;
}

/// Calls `place` for each entry with its row and its distance from the left. Returns the number of rows.
template <typename Place>
int LineGraphWidget::Impl::placeLegend(Place place) const {
    // updateLayout uses this function to count the rows and drawLegend to paint them, so both get
    // the same line breaks.
    const QFontMetrics metrics(labelFont);
    int row = 0, used = 0;
    for (const LegendEntry& entry : legend()) {
        // The 35 pixels are 20 for the color bar, 5 between bar and text, and 10 before the next
        // entry.
        const int width = metrics.horizontalAdvance(entry.text) + 35;
        // With a width of 400, three entries of 150 need two rows, because 300 + 150 exceeds 390.
        // An entry that is too wide by itself stays in its row, since `used` is 0 there, and
        // doesn't leave an empty row above it.
        if (used > 0 && used + width > graph.width() - 10) {
            ++row;
            used = 0;
        }
        place(entry, row, used);
        used += width;
    }
    return row + 1;
}

void LineGraphWidget::Impl::updateLayout() {
    const int labelHeight = QFontMetrics(labelFont).height();
    const int titleHeight = QFontMetrics(titleFont).height();
    // The speeds of fast drives are long numbers.
    margins.setLeft(std::max(60, titleHeight + labelWidth(Y1) + 15));
    // The highest Y label is centered on the plot's upper edge, so half of it extends above the
    // plot.
    margins.setTop(labelHeight / 2 + 5);
    // Without a second axis, only the right half of the last X label extends beyond the plot.
    margins.setRight(hasSecondAxis ? 65 : 5 + labelWidth(X) / 2);
    int bottom = labelHeight + 10;
    if (!titles[X].isEmpty())
        bottom += titleHeight;
    legendHeight = 0;
    if (isLegendVisible) {
        // The first pass places nothing and only counts the rows.
        legendHeight = placeLegend([](const LegendEntry&, int, int) {}) * labelHeight;
        bottom += legendHeight + 10;
    }
    margins.setBottom(bottom);
}

void LineGraphWidget::paintEvent(QPaintEvent*) {
    m_impl->updateLayout();
    QPainter painter(this);
    painter.fillRect(rect(), Qt::white);
    // If there is no space for labels, only the background and the axis lines are visible.
    if (!m_impl->drawAxes(painter))
        return;
    m_impl->drawTitles(painter);
    if (m_impl->isLegendVisible)
        m_impl->drawLegend(painter);
    for (const auto& [name, series] : m_impl->series)
        m_impl->drawSeries(painter, series);
}

/// Returns false if there isn't enough space for a label.
bool LineGraphWidget::Impl::drawAxes(QPainter& painter) {
    painter.setPen(Qt::black);
    painter.setFont(labelFont);
    const int left = margins.left(), right = graph.width() - margins.right();
    const int top = margins.top(), bottom = graph.height() - margins.bottom();
    painter.drawLine(left, bottom, right, bottom);
    painter.drawLine(left, top, left, bottom);
    if (hasSecondAxis)
        painter.drawLine(right, top, right, bottom);

    const int height = QFontMetrics(labelFont).height();
    const int xWidth = labelWidth(X);
    const int xCount = labelCount(xWidth, right - left);
    const int yCount = labelCount(height, bottom - top);
    if (xCount == 0 || yCount == 0)
        return false;
    // The tick positions go from the left to the right edge, and each text is centered below its
    // tick.
    for (int label = 0; ranges[X].isSet() && label < xCount; ++label) {
        const double fraction = labelFraction(label, xCount);
        const int x = int(left + fraction * (right - left));
        painter.drawLine(x, bottom, x, bottom + 5);
        painter.drawText(QRect(x - xWidth / 2, bottom + 5, xWidth, height), Qt::AlignCenter,
                         labelText(ranges[X].at(fraction)));
    }
    const auto drawYLabels = [&](Axis axis, int tickX, int textX, Qt::Alignment alignment) {
        for (int label = 0; ranges[axis].isSet() && label < yCount; ++label) {
            const double fraction = labelFraction(label, yCount);
            // Pixels count downward, so the fraction is subtracted from the bottom.
            const int y = int(bottom - fraction * (bottom - top));
            painter.drawLine(tickX, y, tickX + 5, y);
            painter.drawText(QRect(textX, y - height / 2, labelWidth(axis), height),
                             int(alignment | Qt::AlignVCenter), labelText(ranges[axis].at(fraction)));
        }
    };
    // The ticks of both Y axes point away from the plot, and the labels keep 2 pixels of distance
    // from them.
    drawYLabels(Y1, left - 5, left - 7 - labelWidth(Y1), Qt::AlignRight);
    if (hasSecondAxis)
        drawYLabels(Y2, right, right + 7, Qt::AlignLeft);
    return true;
}

void LineGraphWidget::Impl::drawTitles(QPainter& painter) {
    painter.setFont(titleFont);
    const QFontMetrics metrics(titleFont);
    const int bottom = graph.height() - margins.bottom();
    // Skips the ticks and the labels of the X axis.
    const int below = QFontMetrics(labelFont).height() + 5;
    painter.drawText(QRect(0, bottom + below, graph.width(), margins.bottom() - below),
                     Qt::AlignHCenter | Qt::AlignTop, titles[X]);
    // Restoring the painter afterwards keeps the rotation from affecting the legend and the
    // series. The text runs upward from its origin, so the origin is half a title below the
    // center: with a height of 400 and a title of 100, it goes from 250 up to 150.
    painter.save();
    // Draw the title upward, next to the labels.
    painter.translate(metrics.ascent() + 3, (graph.height() + metrics.horizontalAdvance(titles[Y1])) / 2);
    painter.rotate(-90);
    painter.drawText(0, 0, titles[Y1]);
    painter.restore();
    if (hasSecondAxis && !titles[Y2].isEmpty())
        qDebug() << "Drawing the second Y-axis labels has not been implemented yet.";
}

void LineGraphWidget::Impl::drawLegend(QPainter& painter) {
    painter.setFont(labelFont);
    const QFontMetrics metrics(labelFont);
    const int top = graph.height() - legendHeight - 5;
    placeLegend([&](const LegendEntry& entry, int row, int used) {
        const int x = 5 + used, y = top + row * metrics.height();
        // The bar is 4 pixels high and centered on the text's row.
        painter.fillRect(x, y + metrics.height() / 2 - 2, 20, 4, entry.color);
        painter.drawText(QRect(x + 25, y, metrics.horizontalAdvance(entry.text), metrics.height()),
                         Qt::AlignLeft | Qt::AlignVCenter, entry.text);
    });
}

void LineGraphWidget::Impl::drawSeries(QPainter& painter, const Series& drawn) {
    const Range& yRange = this->yRange(drawn);
    if (!yRange.isSet())
        return;
    // Stays one pixel inside the axis lines so that the series don't cover them.
    const int left = margins.left() + 1, right = graph.width() - margins.right() - 1;
    const int height = graph.height() - margins.top() - margins.bottom();
    const auto pixelY = [&](double y) {
        // Turns the axis upside down, because pixels count downward. With a top margin of 10 and a
        // height of 200, the fraction 0.25 is at 160.
        return pixel(margins.top() + height - yRange.fractionOf(y) * height);
    };
    painter.setPen(drawn.color);
    // A horizontal line needs no X range, so it is drawn even before there are any points.
    if (drawn.isHorizontalLine) {
        painter.drawLine(left, pixelY(drawn.y), right, pixelY(drawn.y));
        return;
    }
    if (!ranges[X].isSet())
        return;
    QVector<QPoint> line;
    for (const QPointF& point : drawn.points) {
        // `right + 2 - left` is the full width between the margins, as both ends were moved inward
        // by one pixel.
        const int x = pixel(margins.left() + ranges[X].fractionOf(point.x()) * (right + 2 - left));
        // Points on or left of the Y axis are dropped. This includes a point exactly at the axis
        // minimum, whose pixel is one less than `left`.
        if (x >= left)
            line += {x, pixelY(point.y())};
    }
    if (line.isEmpty())
        return;
    // The smallest pixel Y is the highest point. The last point counts here, although the line
    // stops before it.
    const auto [highest, lowest] = std::minmax_element(
        line.begin(), line.end(), [](const QPoint& a, const QPoint& b) { return a.y() < b.y(); });
    // Copied now, because changing `line` below invalidates the iterators.
    const int top = highest->y(), bottom = lowest->y();
    // The last point isn't part of the line.
    line.prepend({left, line.front().y()});
    // The point prepended above guarantees that at least one point remains, which drawExtreme
    // needs for line.back().
    line.removeLast();
    painter.drawPolyline(line);
    const auto drawExtreme = [&](const ExtremeLine& extreme, int y) {
        if (!extreme.isDrawn)
            return;
        painter.setPen(extreme.color);
        // Ends where the series ends, not at the right edge of the plot.
        painter.drawLine(left, y, line.back().x(), y);
    };
    drawExtreme(drawn.minimum, bottom);
    drawExtreme(drawn.maximum, top);
}

void LineGraphWidget::mouseMoveEvent(QMouseEvent* event) {
    const QRect plot = m_impl->plot();
    // Measured from the plot's lower left corner, where both axes start.
    const double x = event->x() - plot.left(), y = height() - m_impl->margins.bottom() - event->y();
    QString text;
    const Range* ranges = m_impl->ranges;
    if (x >= 0 && y >= 0 && plot.width() > 0 && plot.height() > 0 && ranges[X].isSet()) {
        // With a range from 0 to 100 and a plot 200 pixels wide, 50 pixels from the left show
        // 25.0%.
        text = QString("X: %1%").arg(ranges[X].at(x / plot.width()), 0, 'f', 1);
        for (const Axis axis : {Y1, Y2})
            if (ranges[axis].isSet() && (axis == Y1 || m_impl->hasSecondAxis))
                text += QString("\nY%1: %2MB/s").arg(axis).arg(ranges[axis].at(y / plot.height()), 0, 'f', 0);
    }
    // An empty text hides a tool tip that is still shown, for example after the mouse has moved
    // left of the plot.
    setToolTip(text);
    QToolTip::showText(event->globalPos(), text, this);
}

} // namespace CommonQt
