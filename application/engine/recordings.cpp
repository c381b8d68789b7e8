/*
 * Keeps the one replaceable recordings object; without one, a base object ignores review starts
 * and stops and raises for a span.
 */
#include "application/engine/recordings.h"

#include "common/system/raise.h"

namespace Ostrel {

namespace {
std::unique_ptr<Recordings> installed;
}

Recordings& Recordings::instance() {
    static Recordings none;
    return installed ? *installed : none;
}

void Recordings::install(std::unique_ptr<Recordings> recordings) {
    // Destroys the previous object, so references to it end here.
    installed = std::move(recordings);
}

ReviewManager::Span Recordings::span() {
    Common::raiseUnlogged("Cannot start review without a window");
}
void Recordings::reviewStarts(ReviewManager&) {}
void Recordings::reviewStopped() {}

} // namespace Ostrel
