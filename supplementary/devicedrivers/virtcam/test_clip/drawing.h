#pragma once

#include <QPainter>
#include <QPainterPath>
#include <QVector>

/// Functions that draw the parts of the test picture. `time` runs from 0 to 1 during the clip, which can be
/// played in a loop without a visible jump.
namespace TestClip {

using Points = QVector<QPointF>;

/// The landscape is above this row, and the panel below it.
inline constexpr int sceneBottom = 344;
/// How many pixels the ground moves to the left during the clip, and how many steps the fox takes.
inline constexpr double groundTravel = 2400;
inline constexpr int steps = 20;

/// Draws the sky, the hills and the meadow.
void drawLandscape(QPainter& painter, double time);
/// Draws the fox, which trots on the spot. Its paws are at the height of the origin.
void drawFox(QPainter& painter, double time);
/// Draws squares, digits, a dial that turns once per second, and samples of colors and grays.
void drawPanel(QPainter& painter, int number);

} // namespace TestClip
