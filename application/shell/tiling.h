#pragma once

#include <QRect>

#include <vector>

class QScreen;
class QWidget;

namespace Ostrel {

/// Windows side by side, one above the other, or in rows and columns.
enum class TileArrangement : int { Vertical = 0, Horizontal = 1, Grid = 2 };

/// Equal parts of an area, column by column.
std::vector<QRect> tiles(int count, const QRect& area, TileArrangement arrangement);
/// For each window the screen that it goes to, numbered from the left: to the last one and
/// back, so that both ends take two in a row.
std::vector<int> dealOverScreens(int windows, int screens);

/// Places the windows, with their frames, so that they fill the screen.
void tileOnScreen(const std::vector<QWidget*>& windows, const QScreen& screen, TileArrangement arrangement);
void tileOnAllScreens(const std::vector<QWidget*>& windows);

} // namespace Ostrel
