#include "supplementary/devicedrivers/dshowcam/missing_pictures.h"

#include "supplementary/devicedrivers/common/lost_frames.h"

#include <utility>

namespace DirectShow {

void MissingPictures::add(std::uint64_t count) {
    if (count != 0 && m_count == 0)
        tell(DeviceDriver::frameLost());
    m_count += count;
}

void MissingPictures::report() {
    if (const std::uint64_t count = std::exchange(m_count, 0))
        tell(DeviceDriver::framesLost(count,
                                      "This computer was too busy to take them, or they arrived damaged. "
                                      "Choose a smaller picture or a lower frame rate."));
}

void MissingPictures::tell(const DeviceDriver::Problem& loss) const {
    m_host.tell(Common::Log::Warning, loss.title, loss.text);
}

} // namespace DirectShow
