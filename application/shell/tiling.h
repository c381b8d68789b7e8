#pragma once

#include <QRect>

#include <vector>

class QScreen;
class QWidget;

namespace Ostrel {

/// Arranges windows side by side, one above the other, or in rows and columns.
enum class TileArrangement : int { Vertical = 0, Horizontal = 1, Grid = 2 };

/// Divides `area` into `count` parts of the same size, column by column.
std::vector<QRect> tiles(int count, const QRect& area, TileArrangement arrangement);
/// Returns the index of the screen for each window, counted from the left. The windows are distributed from
/// the first screen to the last and back, so the screens at both ends get two windows in a row.
std::vector<int> dealOverScreens(int windows, int screens);

/// Moves and resizes the windows so that they fill the screen, including their frames.
void tileOnScreen(const std::vector<QWidget*>& windows, const QScreen& screen, TileArrangement arrangement);
void tileOnAllScreens(const std::vector<QWidget*>& windows);

} // namespace Ostrel
