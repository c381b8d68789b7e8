/*
 * Passes calls about recordings on to the recordings manager and creates the clock that drives a
 * review. The clock takes its range and position from the control window's time line. After that,
 * the two inform each other of time changes, while the video areas of all windows only listen to
 * the clock. Creating a clock therefore needs a control window whose time line has a start and a
 * stop, and raises an error otherwise.
 */
#include "application/shell/recordings_access.h"

#include "application/cameras/video_area.h"
#include "application/engine/operations/camera_manager.h"
#include "application/engine/review/recordings_manager.h"
#include "application/engine/review/review_manager.h"
#include "application/recordings/frame_locator.h"
#include "application/shell/bottom_pane.h"
#include "application/shell/right_pane.h"
#include "application/shell/window_manager.h"
#include "common/system/raise.h"

#include <boost/make_shared.hpp>

namespace Ostrel {

namespace {

RecordingsManager& manager() {
    return *theApplication->recordingsManager();
}

/// Null once the control window has closed.
FrameLocator* frameLocator() {
    const VideoWindow* control = theApplication->windowManager()->controlWindow();
    return control ? control->bottomPane()->frameLocator() : nullptr;
}

// Tells whether some camera still has a frame to show later than `time` and no later than `stop`.
bool hasFrameAfter(Common::Timestamp time, Common::Timestamp stop) {
    return std::ranges::any_of(theApplication->cameraManager()->cameras(true), [&](const auto& entry) {
        std::uint64_t number = 0;
        Common::Timestamp next;
        if (!entry.second->frameNumberAtTime(time, &number, &next))
            return false;
        // The frame found may lie at or before `time`, so step on to the first later one. If the
        // lookup gives 90 for time 100 and the next frames are at 100 and 110, the loop ends at
        // 110.
        while (next <= time && entry.second->frameTime(++number, &next)) {
        }
        return next > time && next <= stop;
    });
}

// A selection takes precedence over the whole time line. The current position is kept if it lies
// in the range and a frame follows it. With a selection from 10 to 20, a position of 25 is
// outside, and at 20 no frame can follow, so both begin at 10.
ReviewManager::Span reviewedSpan(const FrameLocator& locator, bool fromBeginning) {
    if (!locator.rangeStart())
        Common::raiseUnlogged("Cannot start review because the timeline has no start time");
    if (!locator.rangeStop())
        Common::raiseUnlogged("Cannot start review because the timeline has no stop time");
    ReviewManager::Span span{*locator.rangeStart(), *locator.rangeStop(), {}};
    if (locator.hasSelection())
        span = {*locator.selectionStart(), *locator.selectionStop(), {}};
    span.current = locator.currentTime().value_or(span.start);
    const bool isOutside = locator.hasSelection() && (span.current < span.start || span.current > span.stop);
    if (fromBeginning || isOutside || !hasFrameAfter(span.current, span.stop))
        span.current = span.start;
    return span;
}

} // namespace

RecordingKey RecordingsAccess::activeRecordingKey() {
    return manager().activeRecordingKey();
}
boost::shared_ptr<RecordingInfo> RecordingsAccess::activeRecordingInfo() {
    return manager().activeRecordingInfo();
}
void RecordingsAccess::addRecording(const QString& path, const boost::shared_ptr<FileSink>& reader, bool open,
                                    int directoryIndex) {
    manager().addRecording(path, reader, open, directoryIndex);
}
void RecordingsAccess::addMemoryRecording(const boost::shared_ptr<MemoryFileSink>& recording,
                                          Common::Timestamp start, bool open) {
    manager().addMemoryRecording(recording, start, open);
}
bool RecordingsAccess::closeMemoryRecording() {
    return manager().closeMemoryRecording();
}
int RecordingsAccess::reviewDirectoryIndex(const QString& folder) {
    return manager().reviewDirectoryIndex(folder);
}

// Raises an error without a control window, because the span can't be determined then.
boost::shared_ptr<ReviewClock> RecordingsAccess::createReviewClock(bool applyStartFromBeginning) {
    FrameLocator* locator = frameLocator();
    if (!locator)
        Common::raiseUnlogged("Cannot start review without a window");
    // The caller must allow the setting to apply; otherwise the review continues at the current
    // position if it can.
    const bool fromBeginning = applyStartFromBeginning && theApplication->reviewSettings().StartFromBeginning;
    const auto clock = boost::make_shared<ReviewManager>(reviewedSpan(*locator, fromBeginning));
    QObject::connect(clock.get(), &ReviewManager::sigReviewTimeChanged, locator,
                     &FrameLocator::onReviewTimeChanged);
    // This connects the windows that are open now.
    for (const VideoWindow* window : theApplication->windowManager()->videoWindows())
        QObject::connect(clock.get(), &ReviewManager::sigReviewTimeChanged, window->rightPane()->videoArea(),
                         &VideoArea::onReviewTimeChanged);
    // The clock is the context object, so the connection ends with it and the raw pointer stays
    // valid. Capturing the shared pointer instead would let the connection keep its own clock
    // alive. Whether there is a selection is fixed here for the whole review.
    QObject::connect(
        locator, &FrameLocator::sigCurrentTimeChanged, clock.get(),
        [locator, review = clock.get(), isSelection = locator->hasSelection()](Common::Timestamp time) {
            // Beside the range that was shown the time line has turned the page.
            if (!isSelection && locator->rangeStart())
                review->setSpan(*locator->rangeStart(), *locator->rangeStop());
            // The time comes after the span, so that the clock judges it by the range now shown.
            review->onFrameLocatorChanged(time);
        });
    return clock;
}

// Unlike starting a review, this is silently skipped when the control window is gone.
void RecordingsAccess::setReviewing(bool reviewing) {
    if (FrameLocator* locator = frameLocator())
        locator->setReviewing(reviewing);
}

} // namespace Ostrel
