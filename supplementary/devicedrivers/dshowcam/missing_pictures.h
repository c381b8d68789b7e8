#pragma once

#include "supplementary/devicedrivers/common/host.h"

#include <cstdint>

namespace DirectShow {

/// Notifies the user of pictures that are missing in a recording: immediately when the first one is lost, and
/// with their total number at the end.
class MissingPictures {
public:
    explicit MissingPictures(const DeviceDriver::Host& host) : m_host(host) {}

    void add(std::uint64_t count);
    /// Must be called when the recording has ended.
    void reportTotal();

private:
    void warn(const DeviceDriver::Problem& loss) const;

    const DeviceDriver::Host& m_host;
    std::uint64_t m_count = 0;
};

} // namespace DirectShow
