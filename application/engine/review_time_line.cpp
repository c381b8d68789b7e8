/*
 * Keeps the one installed time line and falls back to a plain base object, whose `span` throws and
 * whose other methods do nothing.
 */
#include "application/engine/review_time_line.h"

#include "common/system/raise.h"

namespace Ostrel {

namespace {
std::unique_ptr<ReviewTimeLine> installed;
}

ReviewTimeLine& ReviewTimeLine::instance() {
    static ReviewTimeLine none;
    return installed ? *installed : none;
}

void ReviewTimeLine::install(std::unique_ptr<ReviewTimeLine> timeLine) {
    // This destroys the previous time line, so references to it from `instance` end here.
    installed = std::move(timeLine);
}

ReviewManager::Span ReviewTimeLine::span() {
    Common::raiseUnlogged("Cannot start review without a window");
}
void ReviewTimeLine::attachClock(ReviewManager&) {}
void ReviewTimeLine::detachClock(ReviewManager&) {}
void ReviewTimeLine::reviewStopped() {}

} // namespace Ostrel
