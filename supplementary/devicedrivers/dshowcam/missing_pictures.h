#pragma once

#include "supplementary/devicedrivers/common/host.h"

#include <cstdint>

namespace DirectShow {

/// Tells the user of pictures that a recording misses: of the first one at once, of their number at
/// the end.
class MissingPictures {
public:
    explicit MissingPictures(const DeviceDriver::Host& host) : m_host(host) {}

    void add(std::uint64_t count);
    /// The recording has ended.
    void reportTotal();

private:
    void warn(const DeviceDriver::Problem& loss) const;

    const DeviceDriver::Host& m_host;
    std::uint64_t m_count = 0;
};

} // namespace DirectShow
