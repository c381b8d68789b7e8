#include "supplementary/devicedrivers/dshowcam/capture_devices.h"

#include "supplementary/devicedrivers/dshowcam/video_node.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include <linux/videodev2.h>

namespace DirectShow {

namespace {

/// The system has at most this many video device files.
constexpr int nodeCount = 256;

std::vector<DeviceLocation>& reservedDevices() {
    static std::vector<DeviceLocation> devices;
    return devices;
}

/// Returns true if the device delivers only the raw data of a sensor, like the built-in cameras of laptops
/// with Intel IPU6 or IPU7. These have dozens of device files, and none of them works as a webcam.
///
/// `V4L2_CAP_IO_MC` isn't enough to recognize a bare sensor: AMD's built-in cameras set it too, but work like
/// any webcam. Unlike bare sensors, they support requests for the frame rate.
bool isBareSensor(const VideoNode& node, std::uint32_t capabilities) {
    if (!(capabilities & V4L2_CAP_IO_MC))
        return false;
    v4l2_streamparm rate{};
    rate.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    return node.request(VIDIOC_G_PARM, &rate) == ENOTTY;
}

/// Returns the device at `path`, or nothing if there is none or if it doesn't deliver pictures. Webcams, for
/// example, have a second device file for metadata. If the user has no permission to open the device, it is
/// returned with `isForbidden` set, because there is no way to find out what it delivers.
std::optional<CaptureDevice> deviceAt(const std::string& path) {
    CaptureDevice device{.path = path, .name = path, .location = {}};
    const VideoNode node(path);
    v4l2_capability capability{};
    const int error = node.request(VIDIOC_QUERYCAP, &capability);
    if (error == EACCES || error == EPERM) {
        device.isForbidden = true;
        path.copy(device.location.bus, sizeof device.location.bus - 1);
        return device;
    }
    const auto capabilities =
        capability.capabilities & V4L2_CAP_DEVICE_CAPS ? capability.device_caps : capability.capabilities;
    if (error || !(capabilities & V4L2_CAP_VIDEO_CAPTURE) || !(capabilities & V4L2_CAP_STREAMING) ||
        isBareSensor(node, capabilities))
        return {};
    device.name = videoText(capability.card);
    std::memcpy(device.location.bus, capability.bus_info, sizeof device.location.bus - 1);
    return device;
}

} // namespace

bool DeviceLocation::operator==(const DeviceLocation& other) const {
    return std::strncmp(bus, other.bus, sizeof bus) == 0 && number == other.number;
}

std::vector<CaptureDevice> captureDevices() {
    std::vector<CaptureDevice> devices, forbiddenDevices;
    for (int node = 0; node < nodeCount; ++node) {
        const auto device = deviceAt("/dev/video" + std::to_string(node));
        if (device && device->isForbidden)
            forbiddenDevices.push_back(*device);
        else if (device)
            devices.push_back(*device);
    }
    if (devices.empty())
        return forbiddenDevices;
    std::stable_sort(devices.begin(), devices.end(), [](const CaptureDevice& a, const CaptureDevice& b) {
        return std::strcmp(a.location.bus, b.location.bus) < 0;
    });
    for (std::size_t i = 1; i < devices.size(); ++i) {
        const DeviceLocation& previous = devices[i - 1].location;
        if (std::strcmp(previous.bus, devices[i].location.bus) == 0)
            devices[i].location.number = previous.number + 1;
    }
    return devices;
}

bool DeviceReservation::isReserved(const DeviceLocation& device) {
    const auto& reserved = reservedDevices();
    return std::find(reserved.begin(), reserved.end(), device) != reserved.end();
}

bool DeviceReservation::tryReserve(const DeviceLocation& device) {
    if (m_device == device)
        return true;
    if (isReserved(device))
        return false;
    release();
    reservedDevices().push_back(device);
    m_device = device;
    return true;
}

void DeviceReservation::release() {
    if (m_device)
        std::erase(reservedDevices(), *m_device);
    m_device.reset();
}

} // namespace DirectShow
