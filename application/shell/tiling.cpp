#include "application/shell/tiling.h"

#include "application/widgets/process_events_for.h"

#include <QDeadlineTimer>
#include <QGuiApplication>
#include <QScreen>
#include <QWidget>
#include <QWindow>

#include <algorithm>
#include <cmath>
#include <map>

namespace Ostrel {

namespace {

/// Restores the windows to their normal size, and waits until they can be moved. This isn't possible while
/// they are maximized, and the window manager takes a moment to restore their old positions. Windows that
/// have just been shown don't know the size of their frames yet.
void makeMovable(const std::vector<QWidget*>& windows) {
    std::map<const QWidget*, QSize> maximized;
    for (QWidget* window : windows) {
        if (window->isMaximized())
            maximized[window] = window->size();
        window->showNormal();
    }
    const QDeadlineTimer deadline(1000);
    const auto isThere = [&](const QWidget* window) {
        const auto before = maximized.find(window);
        return window->windowHandle()->isExposed() &&
               (before == maximized.end() || window->size() != before->second);
    };
    while (!std::ranges::all_of(windows, isThere) && !deadline.hasExpired())
        processEventsFor(10);
    // The frame is updated after the window's size.
    if (!maximized.empty())
        processEventsFor(50);
}

/// Returns the screens from left to right. If a screen mirrors another one, as a projector often does, only
/// the first of them is returned.
QList<QScreen*> separateScreens() {
    QList<QScreen*> separate;
    for (QScreen* screen : QGuiApplication::screens()) {
        // Screens that mirror each other have the same position. Their sizes don't help to find them: with a
        // scale below 100 %, Qt's sizes are so large that even screens side by side overlap.
        const bool isMirror = std::ranges::any_of(separate, [screen](const QScreen* earlier) {
            return earlier->geometry().topLeft() == screen->geometry().topLeft();
        });
        if (!isMirror)
            separate += screen;
    }
    std::stable_sort(separate.begin(), separate.end(), [](const QScreen* one, const QScreen* other) {
        return one->availableGeometry().left() < other->availableGeometry().left();
    });
    return separate;
}

} // namespace

std::vector<QRect> tiles(int count, const QRect& area, TileArrangement arrangement) {
    if (count == 0)
        return {};
    int rows = 1;
    if (arrangement == TileArrangement::Horizontal)
        rows = count;
    else if (arrangement == TileArrangement::Grid)
        rows = int(std::ceil(std::sqrt(count)));
    const int columns = (count + rows - 1) / rows;
    const QSize size(area.width() / columns, area.height() / rows);
    std::vector<QRect> result;
    for (int index = 0; index < count; ++index)
        result.emplace_back(
            area.topLeft() + QPoint(index / rows * size.width(), index % rows * size.height()), size);
    return result;
}

std::vector<int> dealOverScreens(int windows, int screens) {
    std::vector<int> result;
    for (int index = 0; index < windows; ++index) {
        const int cycleIndex = index % (2 * screens);
        result.push_back(std::min(cycleIndex, 2 * screens - 1 - cycleIndex));
    }
    return result;
}

void tileOnScreen(const std::vector<QWidget*>& windows, const QScreen& screen, TileArrangement arrangement) {
    makeMovable(windows);
    const std::vector<QRect> frames = tiles(int(windows.size()), screen.availableGeometry(), arrangement);
    for (std::size_t index = 0; index < windows.size(); ++index) {
        QWidget& window = *windows[index];
        const QSize border = window.frameGeometry().size() - window.size();
        window.resize(frames[index].size() - border);
        window.move(frames[index].topLeft());
    }
}

void tileOnAllScreens(const std::vector<QWidget*>& windows) {
    const QList<QScreen*> screens = separateScreens();
    const std::vector<int> screenIndices = dealOverScreens(int(windows.size()), screens.size());
    for (int screenIndex = 0; screenIndex < screens.size(); ++screenIndex) {
        std::vector<QWidget*> here;
        for (std::size_t index = 0; index < windows.size(); ++index)
            if (screenIndices[index] == screenIndex)
                here.push_back(windows[index]);
        tileOnScreen(here, *screens[screenIndex], TileArrangement::Grid);
    }
}

} // namespace Ostrel
