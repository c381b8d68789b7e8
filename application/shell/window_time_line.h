#pragma once

#include "application/engine/review_time_line.h"

namespace Ostrel {

/// Reviews go by the control window's time line, and all windows follow them.
class WindowTimeLine : public ReviewTimeLine {
public:
    ReviewManager::Span span() override;
    void attachClock(ReviewManager& clock) override;
    void detachClock(ReviewManager& clock) override;
    void reviewStopped() override;
};

} // namespace Ostrel
