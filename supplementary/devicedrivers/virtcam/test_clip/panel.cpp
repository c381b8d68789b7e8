/*
 * Paints the panel below the scene, which shows the picture's number in three ways: as a row of
 * black and white squares, as three digits and as the hand of a dial. The color and gray fields
 * between them are the same in every picture. `drawPanel` fills the background first and then
 * places the parts. Those that draw lines switch the pen off again when they are done, so that
 * later shapes get no outline.
 */
#include "clip_layout.h"
#include "drawing.h"

#include <cmath>

namespace TestClip {
namespace {

constexpr QRgb panelColor = 0xff23272e;

void drawSquares(QPainter& painter, int number) {
    const QRect row(squaresLeft, squaresTop, squareCount * squareSize, squareSize);
    // The gray shows through around the squares, because each is drawn one pixel smaller on every
    // side. This separates neighbors of the same color by two pixels.
    painter.fillRect(row.adjusted(-1, -1, 1, 1), QColor(0xff808080));
    for (int i = 0; i < squareCount; ++i) {
        const QRect square(squaresLeft + i * squareSize, squaresTop, squareSize, squareSize);
        painter.fillRect(square.adjusted(1, 1, -1, -1), isWhite(i, number) ? Qt::white : Qt::black);
    }
}

/// Draws a digit of seven bars: top, upper right, lower right, bottom, lower left, upper left, middle.
void drawDigit(QPainter& painter, QPointF corner, QSizeF size, int digit) {
    // One mask per digit. Bit `i` belongs to `lines[i]`, so the order of the lines must not change
    // alone. `digit` must be from 0 to 9.
    constexpr unsigned bars[] = {0x3F, 0x06, 0x5B, 0x4F, 0x66, 0x6D, 0x7D, 0x07, 0x7F, 0x6F};
    const double w = size.width(), h = size.height(), gap = 3;
    const QLineF lines[] = {{gap, 0, w - gap, 0},         {w, gap, w, h / 2 - gap},
                            {w, h / 2 + gap, w, h - gap}, {gap, h, w - gap, h},
                            {0, h / 2 + gap, 0, h - gap}, {0, gap, 0, h / 2 - gap},
                            {gap, h / 2, w - gap, h / 2}};
    for (int i = 0; i < 7; ++i) {
        const bool lit = bars[digit] >> i & 1;
        // Unlit bars are drawn too, in a dim color.
        painter.setPen(QPen(QColor(lit ? 0xffffc24a : 0xff343942), 5, Qt::SolidLine, Qt::RoundCap));
        painter.drawLine(lines[i].translated(corner));
    }
    painter.setPen(Qt::NoPen);
}

/// Draws a dial whose hand turns once per second. If a picture is lost, the hand visibly jumps.
void drawDial(QPainter& painter, QPointF center, double radius, int number) {
    // Tick 0 is at the top and the ticks run clockwise, since y grows downwards. Ticks beyond one
    // turn simply go on, so the number of a picture can be passed as it is.
    const auto at = [&](int tick, double distance) {
        const double angle = 2 * M_PI * tick / picturesPerSecond;
        return center + distance * QPointF(std::sin(angle), -std::cos(angle));
    };
    for (int tick = 0; tick < picturesPerSecond; ++tick) {
        painter.setPen(QPen(QColor(0xff9aa3b0), tick % 5 ? 1 : 2.2));
        painter.drawLine(at(tick, radius - (tick % 5 ? 4 : 7)), at(tick, radius));
    }
    painter.setPen(QPen(QColor(0xffffc24a), 4, Qt::SolidLine, Qt::RoundCap));
    painter.drawLine(center, at(number, radius - 10));
    painter.setPen(Qt::NoPen);
}

void drawColors(QPainter& painter, const QRect& area) {
    constexpr QRgb colors[] = {0xffc0392b, 0xffe67e22, 0xfff1c40f, 0xff2e9e4f, 0xff16a6b6,
                               0xff2a62c9, 0xff7d3fb5, 0xffd63f8c, 0xffe8b48f, 0xff7a4a32};
    constexpr int count = std::size(colors), grays = 16;
    for (int i = 0; i < count; ++i) {
        // Both edges are rounded the same way, so the fields leave no gaps even if the width isn't
        // divisible. An area 105 wide would have fields from 0 to 10, from 10 to 21 and so on.
        const int left = area.width() * i / count, right = area.width() * (i + 1) / count;
        painter.fillRect(area.x() + left, area.y(), right - left, area.height() / 2, QColor(colors[i]));
    }
    for (int i = 0; i < grays; ++i) {
        const int left = area.width() * i / grays, right = area.width() * (i + 1) / grays;
        // Steps of 17, from 0 to exactly 255.
        const int level = 255 * i / (grays - 1);
        painter.fillRect(area.x() + left, area.y() + area.height() / 2, right - left, area.height() / 2,
                         QColor(level, level, level));
    }
}

} // namespace

void drawPanel(QPainter& painter, int number) {
    // Also covers whatever the scene has drawn below its bottom edge.
    painter.fillRect(0, sceneBottom, width, height - sceneBottom, QColor(panelColor));
    drawSquares(painter, number);
    drawColors(painter, {squaresLeft, 416, squareCount * squareSize, 48});
    // Picks the hundreds, tens and ones: 47 is shown as 047. Of numbers from 1000 on, only the
    // last three digits appear.
    for (int i = 0, divisor = 100; i < 3; ++i, divisor /= 10)
        drawDigit(painter, QPointF(496 + i * 44, 362), {26, 36}, number / divisor % 10);
    drawDial(painter, {553, 438}, 28, number);
}

} // namespace TestClip
