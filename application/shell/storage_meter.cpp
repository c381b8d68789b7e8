/*
 * Paints a bar for the used or free part of the disk space, with the percentage on top. The
 * setters store the state and request a repaint, and `paintEvent` derives the bar's length and
 * colors from it. The color scale is interpolated once and shared by all meters.
 */
#include "application/shell/storage_meter.h"

#include <QPainter>

#include <algorithm>
#include <array>

namespace Ostrel {

namespace {

constexpr int scaleSize = 200;

/// Colors along the meter. The colors between them are interpolated.
struct ScaleColor {
    int index;
    int red, green, blue;
};
// Must be sorted by index and contain 0 and `scaleSize - 1`. `scaleColor` needs an entry at or
// above each index and, without an exact match, one below it.
constexpr ScaleColor scaleColors[] = {
    {0, 70, 255, 0},     {53, 70, 255, 0},    {54, 71, 255, 0},    {66, 71, 255, 0},    {67, 72, 255, 0},
    {73, 72, 255, 0},    {99, 81, 255, 2},    {120, 99, 255, 5},   {130, 113, 255, 7},  {140, 132, 255, 10},
    {150, 157, 255, 15}, {160, 190, 255, 20}, {174, 252, 255, 31}, {175, 253, 255, 31}, {178, 253, 253, 31},
    {186, 254, 177, 21}, {192, 254, 100, 7},  {195, 254, 75, 2},   {197, 254, 0, 0},    {198, 254, 0, 0},
    {199, 255, 0, 0},
};

QColor scaleColor(int index) {
    const auto* above = std::find_if(std::begin(scaleColors), std::end(scaleColors),
                                     [index](const ScaleColor& color) { return color.index >= index; });
    if (above->index == index)
        return {above->red, above->green, above->blue};
    const ScaleColor& below = above[-1];
    const auto mix = [&](int from, int to) {
        // Multiply first, because the integer division drops the fraction. For index 110, between
        // 99 and 120, red is 81 + 18 * 11 / 21 = 90.
        return from + (to - from) * (index - below.index) / (above->index - below.index);
    };
    return {mix(below.red, above->red), mix(below.green, above->green), mix(below.blue, above->blue)};
}

const std::array<QColor, scaleSize>& colorScale() {
    static const std::array<QColor, scaleSize> scale = [] {
        std::array<QColor, scaleSize> colors;
        for (int index = 0; index < scaleSize; ++index)
            colors[index] = scaleColor(index);
        return colors;
    }();
    return scale;
}

} // namespace

// Starts with the opposite value, so that `setShowFree` doesn't return early and sets the tool
// tip.
StorageMeter::StorageMeter(bool showFree, QWidget* parent) : QWidget(parent), m_showFree(!showFree) {
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    setMinimumHeight(30);
    setShowFree(showFree);
}

void StorageMeter::setShowFree(bool showFree) {
    if (showFree == m_showFree)
        return;
    m_showFree = showFree;
    setToolTip(showFree ? "Disk Space Free" : "Disk Space Used");
    update();
}

void StorageMeter::setUsedFraction(double fraction) {
    // Treat NaN as 0.
    m_usedFraction = fraction > 0 ? std::min(fraction, 1.0) : 0;
    update();
}

void StorageMeter::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.setPen(QPen(Qt::black, 2));
    painter.setBrush(Qt::white);
    painter.drawRect(rect());

    const double shown = m_showFree ? 1 - m_usedFraction : m_usedFraction;
    const auto& scale = colorScale();
    const int end = int((width() - 1) * shown);
    for (int column = 1; column < end; ++column) {
        // Free space has a single color, which depends on the used part. Used space runs along the
        // scale. With 25% used and a width of 401, the free bar ends before column 300 and has
        // color 49 throughout, while column 50 of the used bar has color 24.
        painter.setPen(
            scale[m_showFree ? int(m_usedFraction * (scaleSize - 1)) : scaleSize * column / width()]);
        painter.drawLine(column, 1, column, height() - 2);
    }

    const QString text = QString::number(shown * 100, 'f', 1) + "%";
    QFont textFont = font();
    int points = 6;
    const auto fits = [&](int size) {
        textFont.setPointSize(size);
        return QFontMetrics(textFont).boundingRect(text).height() <= 30;
    };
    // Tests the next size before taking it, so the text is at most 30 pixels high, unless 6 points
    // already exceed that.
    while (fits(points + 2))
        points += 2;
    // The last call of `fits` has left a size in the font that is too large.
    textFont.setPointSize(points);
    painter.setFont(textFont);
    painter.setPen(Qt::black);
    painter.drawText(rect(), Qt::AlignCenter, text);
}

} // namespace Ostrel
