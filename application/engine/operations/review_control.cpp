#include "application/engine/operations/review_control.h"

#include "application/engine/operations/operation_manager.h"
#include "common/system/raise.h"

namespace Ostrel {

ReviewControl::ReviewControl(OperationManager& manager) : m_manager(manager) {}

bool ReviewControl::isReviewing(CameraKey camera) const {
    return camera == 0 ? !m_playbacks.empty() : m_playbacks.count(camera) > 0;
}

boost::shared_ptr<FrameSource> ReviewControl::playback(CameraKey camera) const {
    const auto found = m_playbacks.find(camera);
    return found == m_playbacks.end() ? nullptr : found->second;
}

void ReviewControl::start(bool) {
    if (m_manager.isRecording(0))
        Common::raiseUnlogged("Can't start review. The application is recording.");
}

void ReviewControl::stop(const std::set<CameraKey>&) {}

void ReviewControl::stopAll() {}

} // namespace Ostrel
