#pragma once

#include "application/engine/review_time_line.h"

namespace Ostrel {

/// Connects reviews to the control window's time line. The pictures in all windows follow the review.
class WindowTimeLine : public ReviewTimeLine {
public:
    ReviewManager::Span span() override;
    void attachClock(ReviewManager& clock) override;
    void detachClock(ReviewManager& clock) override;
    void reviewStopped() override;
};

} // namespace Ostrel
