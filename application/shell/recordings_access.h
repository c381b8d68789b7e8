#pragma once

#include "application/engine/recordings.h"

namespace Ostrel {

/// Reviews go by the control window's time line, and all windows follow them.
class RecordingsAccess : public Recordings {
public:
    ReviewManager::Span span() override;
    void reviewStarts(ReviewManager& clock) override;
    void reviewStopped() override;
};

} // namespace Ostrel
