#include "supplementary/devicedrivers/dshowcam/missing_pictures.h"

#include "supplementary/devicedrivers/common/lost_frames.h"

#include <utility>

namespace DirectShow {

void MissingPictures::add(std::uint64_t count) {
    if (count != 0 && m_count == 0)
        warn(DeviceDriver::firstFrameLostProblem());
    m_count += count;
}

void MissingPictures::reportTotal() {
    if (const std::uint64_t count = std::exchange(m_count, 0))
        warn(DeviceDriver::totalFramesLostProblem(
            count, "This computer was too busy to take them, or they arrived damaged. "
                   "Choose a smaller picture or a lower frame rate."));
}

void MissingPictures::warn(const DeviceDriver::Problem& loss) const {
    m_host.logMessage(Common::Log::Warning, loss.title, loss.text);
}

} // namespace DirectShow
