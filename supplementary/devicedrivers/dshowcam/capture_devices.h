#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace DirectShow {

/// The socket into which a device is plugged. Cameras recognize their device by its socket, because the order
/// of the devices depends on which others are plugged in.
struct DeviceLocation {
    char bus[32] = "";
    /// Among the devices of the same bus address, as the inputs of a grabber with several.
    std::int32_t number = 0;

    bool isKnown() const { return bus[0] != 0; }
    bool operator==(const DeviceLocation& other) const;
};

struct CaptureDevice {
    std::string path;
    /// The device's own name, or its path if `isForbidden`.
    std::string name;
    /// If `isForbidden`, this has the path in place of the bus address, which can't be read.
    DeviceLocation location;
    /// True if the user has no permission to open the device.
    bool isForbidden = false;
};

/// Returns all devices that capture video, sorted by bus address. Devices that the user has no permission to
/// open are returned only if there are no others.
std::vector<CaptureDevice> captureDevices();

/// A camera's hold on a device, as one camera alone may use it. The main thread's own.
class DeviceReservation {
public:
    DeviceReservation() = default;
    DeviceReservation(const DeviceReservation&) = delete;
    DeviceReservation& operator=(const DeviceReservation&) = delete;
    ~DeviceReservation() { release(); }

    static bool isReserved(const DeviceLocation& device);
    /// False, leaving things as they are, when another camera has it.
    bool tryReserve(const DeviceLocation& device);
    void release();

private:
    std::optional<DeviceLocation> m_device;
};

} // namespace DirectShow
