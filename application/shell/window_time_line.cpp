/*
 * Supplies a review with its time span and links its clock to the control window's time line in
 * both directions. `attachClock` sets up these links and puts the time line into review mode,
 * `detachClock` cuts the link back to the clock, and `reviewStopped` ends review mode. Without a
 * control window, `span` falls back to the base class and the other methods do nothing.
 */
#include "application/shell/window_time_line.h"

#include "application/cameras/video_area.h"
#include "application/recordings/frame_locator.h"
#include "application/shell/bottom_pane.h"
#include "application/shell/right_pane.h"
#include "application/shell/window_manager.h"
#include "common/system/raise.h"

namespace Ostrel {

namespace {

/// Returns null after the control window has closed.
FrameLocator* frameLocator() {
    const VideoWindow* control = theApplication->windowManager()->controlWindow();
    return control ? control->bottomPane()->frameLocator() : nullptr;
}

} // namespace

ReviewManager::Span WindowTimeLine::span() {
    const FrameLocator* locator = frameLocator();
    if (!locator)
        return ReviewTimeLine::span();
    if (!locator->rangeStart())
        Common::raiseUnlogged("Cannot start review because the timeline has no start time");
    if (!locator->rangeStop())
        Common::raiseUnlogged("Cannot start review because the timeline has no stop time");
    const Common::OptTimestamp current = locator->currentTime();
    if (!locator->hasSelection())
        return {*locator->rangeStart(), *locator->rangeStop(), current.value_or(*locator->rangeStart())};
    // A current time outside the selection is replaced by its start: for a selection from 10 to
    // 20, 15 is kept but 25 becomes 10.
    const Common::Timestamp start = *locator->selectionStart(), stop = *locator->selectionStop();
    return {start, stop, current && *current >= start && *current <= stop ? *current : start};
}

void WindowTimeLine::attachClock(ReviewManager& clock) {
    FrameLocator* const locator = frameLocator();
    if (!locator)
        return;
    QObject::connect(&clock, &ReviewManager::sigReviewTimeChanged, locator,
                     &FrameLocator::onReviewTimeChanged);
    for (const VideoWindow* window : theApplication->windowManager()->videoWindows())
        QObject::connect(&clock, &ReviewManager::sigReviewTimeChanged, window->rightPane()->videoArea(),
                         &VideoArea::onReviewTimeChanged);
    // Whether there is a selection is captured once, when the clock is attached. A review of a
    // selection keeps its span; otherwise the span is updated before the new time is passed on.
    QObject::connect(locator, &FrameLocator::sigCurrentTimeChanged, &clock,
                     [locator, &clock, isSelection = locator->hasSelection()](Common::Timestamp time) {
                         // If the new time was outside the visible range, the time line has moved that range.
                         if (!isSelection && locator->rangeStart())
                             clock.setSpan(*locator->rangeStart(), *locator->rangeStop());
                         clock.onFrameLocatorChanged(time);
                     });
    locator->setReviewing(true);
}

void WindowTimeLine::detachClock(ReviewManager& clock) {
    // This removes only connections from the time line to the clock, not those in the other
    // direction.
    if (FrameLocator* locator = frameLocator())
        locator->disconnect(&clock);
}

void WindowTimeLine::reviewStopped() {
    if (FrameLocator* locator = frameLocator())
        locator->setReviewing(false);
}

} // namespace Ostrel
