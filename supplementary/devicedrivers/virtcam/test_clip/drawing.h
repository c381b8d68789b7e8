#pragma once

#include <QPainter>
#include <QPainterPath>
#include <QVector>

/// The parts of the test picture. `time` runs from 0 to 1 over the clip, whose end meets
/// its beginning.
namespace TestClip {

using Points = QVector<QPointF>;

/// The landscape lies above this row, the panel below it.
inline constexpr int sceneBottom = 344;
/// How far the ground runs to the left over the whole clip, and how often the fox steps.
inline constexpr double groundTravel = 2400;
inline constexpr int steps = 20;

/// Sky, hills and meadow.
void drawLandscape(QPainter& painter, double time);
/// Trots on the spot, its paws on the origin's height.
void drawFox(QPainter& painter, double time);
/// Squares, digits, a dial that turns once a second, colours and greys.
void drawPanel(QPainter& painter, int number);

} // namespace TestClip
