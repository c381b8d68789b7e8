#pragma once

#include "application/engine/review/review_manager.h"

#include <memory>

namespace Ostrel {

/// What the engine asks of the time line, by which recordings are reviewed. The program installs an
/// implementation before a review can start, tests one of their own; this base has no time line.
/// Called in the main thread only.
class ReviewTimeLine {
public:
    virtual ~ReviewTimeLine() = default;

    static ReviewTimeLine& instance();
    /// Null brings back the base.
    static void install(std::unique_ptr<ReviewTimeLine> timeLine);

    /// The selection, or the range that is shown, and the current time in it. Raises when there is none.
    virtual ReviewManager::Span span();
    /// From now on the time line moves with this clock, and the clock with it.
    virtual void attachClock(ReviewManager& clock);
    /// The clock ends on another thread: nothing is tied to it any more.
    virtual void detachClock(ReviewManager& clock);
    virtual void reviewStopped();
};

} // namespace Ostrel
