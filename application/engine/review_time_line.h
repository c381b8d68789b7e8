#pragma once

#include "application/engine/review/review_manager.h"

#include <memory>

namespace Ostrel {

/// The time line as the engine sees it: it determines which part of a recording is reviewed, and follows the
/// review.
///
/// The program installs an implementation before a review can start, and tests install their own. This base
/// class is used if none is installed. It has no time line, so no review can start. Main thread only.
class ReviewTimeLine {
public:
    virtual ~ReviewTimeLine() = default;

    static ReviewTimeLine& instance();
    /// Null restores the base class.
    static void install(std::unique_ptr<ReviewTimeLine> timeLine);

    /// Returns the selection or, without one, the range that the time line shows, and the current time within
    /// it. Throws if there is none.
    virtual ReviewManager::Span span();
    /// Connects the review's clock to the time line and the windows. They then follow the review, and the
    /// review jumps to the new time when the user moves the time line.
    virtual void attachClock(ReviewManager& clock);
    /// Removes the connections to the clock, because it is about to be destroyed on another thread.
    virtual void detachClock(ReviewManager& clock);
    virtual void reviewStopped();
};

} // namespace Ostrel
