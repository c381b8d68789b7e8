#include "common/common_qt/line_graph_widget.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QMouseEvent>
#include <QPixmap>

#include <limits>

using namespace CommonQt;

namespace {

/// Returns the area between the axes, which are the longest black lines.
QRect plotOf(LineGraphWidget& graph) {
    graph.resize(600, 400);
    const QImage image = graph.grab().toImage();
    const auto isBlack = [&](int x, int y) { return image.pixelColor(x, y) == Qt::black; };
    int left = 0, top = 0, right = 0, bottom = 0;
    for (int x = 0, longest = 0; x < image.width(); ++x)
        for (int y = 0, length = 0; y < image.height(); ++y) {
            length = isBlack(x, y) ? length + 1 : 0;
            if (length > longest) {
                longest = length;
                left = x;
                bottom = y - 5; // the first tick
                top = y - length + 1;
            }
        }
    for (right = left; isBlack(right + 1, bottom);)
        ++right;
    return {QPoint(left, top), QPoint(right, bottom)};
}

/// Returns the tool tip at a position in the plot. `x` and `y` range from 0 to 1 along the axes.
std::string axesAt(LineGraphWidget& graph, double x, double y) {
    const QRect plot = plotOf(graph);
    const QPoint position(plot.left() + qRound(x * (plot.width() - 1)),
                          plot.bottom() - qRound(y * (plot.height() - 1)));
    QMouseEvent move(QEvent::MouseMove, position, Qt::NoButton, Qt::NoButton, Qt::NoModifier);
    QApplication::sendEvent(&graph, &move);
    return graph.toolTip().toStdString();
}

} // namespace

TEST(LineGraphWidget, ExtendsItsAxesToFitTheData) {
    LineGraphWidget graph;
    const auto yAxis = [&] { return axesAt(graph, 0, 0) + " to " + axesAt(graph, 1, 1); };
    graph.addSeries("/", Qt::red);
    graph.setAxisMinimum(LineGraphWidget::X, false, 0);
    graph.setAxisMaximum(LineGraphWidget::X, false, 100);
    const std::pair<QPointF, const char*> cases[] = {
        {{10, 620}, "X: 0.0%\nY1: 500MB/s to X: 100.0%\nY1: 1000MB/s"},
        {{20, 1180}, "X: 0.0%\nY1: 500MB/s to X: 100.0%\nY1: 1500MB/s"},
        {{30, 499}, "X: 0.0%\nY1: 0MB/s to X: 100.0%\nY1: 1500MB/s"},
        {{30, std::numeric_limits<double>::quiet_NaN()}, "X: 0.0%\nY1: 0MB/s to X: 100.0%\nY1: 1500MB/s"},
    };
    for (const auto& [point, range] : cases) {
        graph.addPoint("/", point);
        EXPECT_EQ(yAxis(), range);
    }
    EXPECT_EQ(graph.seriesPoints("/").size(), 3);
    graph.addPoint("another", {200, 9000});
    EXPECT_EQ(axesAt(graph, 1, 1), "X: 100.0%\nY1: 1500MB/s");
    graph.addHorizontalLine("Camera Speed", 1600, Qt::green);
    EXPECT_EQ(axesAt(graph, 1, 1), "X: 100.0%\nY1: 2000MB/s");
    graph.addSeries("second", Qt::blue, true);
    graph.addPoint("second", {50, 100});
    EXPECT_EQ(axesAt(graph, 0, 1), "X: 0.0%\nY1: 2000MB/s\nY2: 500MB/s");
    EXPECT_EQ(axesAt(graph, -0.1, 1), "");
}

TEST(LineGraphWidget, DrawsMinimumAndMaximumLines) {
    LineGraphWidget graph;
    // Without measured values or enough space, only the axes are drawn.
    graph.addSeries("/", Qt::black);
    for (const QSize size : {QSize(600, 400), QSize(70, 30)}) {
        graph.resize(size);
        graph.grab();
    }
    graph.setAxisMinimum(LineGraphWidget::X, false, 0);
    graph.setAxisMaximum(LineGraphWidget::X, false, 100);
    graph.setMinimumLine("/", true, false, Qt::red);
    graph.setMaximumLine("/", true, false, Qt::blue);
    graph.addPoints("/", {{20, 0}, {50, 500}, {80, 250}, {90, 250}});
    graph.resize(600, 400);
    const QImage image = graph.grab().toImage();
    const auto count = [&](const QColor& color) {
        int pixels = 0;
        for (int y = 0; y < image.height(); ++y)
            for (int x = 0; x < image.width(); ++x)
                pixels += image.pixelColor(x, y) == color;
        return pixels;
    };
    // The lines are as long as that of the series, which ends at the second-to-last point.
    const int width = 600 - (graph.sizeHint().width() - 400);
    EXPECT_NEAR(count(Qt::red), 0.8 * width, 2);
    EXPECT_NEAR(count(Qt::blue), 0.8 * width, 2);
}
