#include "supplementary/devicedrivers/dshowcam/missing_pictures.h"

#include <utility>

namespace DirectShow {

void MissingPictures::add(std::uint64_t count) {
    if (count != 0 && m_count == 0)
        m_host.tell(Common::Log::Warning, "Frame dropped during acquisition.",
                    "At least one frame was dropped during acquisition.  The total frame drops will "
                    "be logged at the end of acquisition.");
    m_count += count;
}

void MissingPictures::report() {
    if (const std::uint64_t count = std::exchange(m_count, 0))
        m_host.tell(Common::Log::Warning, "Frame drops during acquisition.",
                    "Dropped " + std::to_string(count) +
                        " frames. This computer was too busy to take them, or they came damaged.");
}

} // namespace DirectShow
