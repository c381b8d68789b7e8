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
    /// Index among the devices with the same bus address, such as the inputs of a frame grabber.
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

/// Reserves a device for one camera, because only one camera can use it at a time. Main thread only.
class DeviceReservation {
public:
    DeviceReservation() = default;
    DeviceReservation(const DeviceReservation&) = delete;
    DeviceReservation& operator=(const DeviceReservation&) = delete;
    ~DeviceReservation() { release(); }

    static bool isReserved(const DeviceLocation& device);
    /// Returns false and changes nothing if another camera is using the device.
    bool tryReserve(const DeviceLocation& device);
    void release();

private:
    std::optional<DeviceLocation> m_device;
};

} // namespace DirectShow
