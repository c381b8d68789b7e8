#include "supplementary/devicedrivers/dshowcam/capture_devices.h"

#include "supplementary/devicedrivers/dshowcam/video_node.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include <linux/videodev2.h>

namespace DirectShow {

namespace {

/// The system has no more.
constexpr int nodeCount = 256;

std::vector<DeviceSocket>& heldDevices() {
    static std::vector<DeviceSocket> devices;
    return devices;
}

/// Empty for what isn't there, and for files without pictures: a webcam has one for other things.
std::optional<CaptureDevice> deviceAt(const std::string& path) {
    CaptureDevice device{.path = path, .name = path, .socket = {}};
    v4l2_capability capability{};
    const int error = VideoNode(path).request(VIDIOC_QUERYCAP, &capability);
    if (error == EACCES || error == EPERM) {
        path.copy(device.socket.bus, sizeof device.socket.bus - 1);
        return device;
    }
    const auto capabilities =
        capability.capabilities & V4L2_CAP_DEVICE_CAPS ? capability.device_caps : capability.capabilities;
    if (error || !(capabilities & V4L2_CAP_VIDEO_CAPTURE) || !(capabilities & V4L2_CAP_STREAMING))
        return {};
    device.name = videoText(capability.card);
    std::memcpy(device.socket.bus, capability.bus_info, sizeof device.socket.bus - 1);
    return device;
}

} // namespace

bool DeviceSocket::operator==(const DeviceSocket& other) const {
    return std::strncmp(bus, other.bus, sizeof bus) == 0 && number == other.number;
}

std::vector<CaptureDevice> captureDevices() {
    std::vector<CaptureDevice> devices;
    for (int node = 0; node < nodeCount; ++node) {
        if (auto device = deviceAt("/dev/video" + std::to_string(node)))
            devices.push_back(std::move(*device));
    }
    std::stable_sort(devices.begin(), devices.end(), [](const CaptureDevice& a, const CaptureDevice& b) {
        return std::strcmp(a.socket.bus, b.socket.bus) < 0;
    });
    for (std::size_t i = 1; i < devices.size(); ++i) {
        const DeviceSocket& previous = devices[i - 1].socket;
        if (std::strcmp(previous.bus, devices[i].socket.bus) == 0)
            devices[i].socket.number = previous.number + 1;
    }
    return devices;
}

bool DeviceHold::isHeld(const DeviceSocket& device) {
    const auto& held = heldDevices();
    return std::find(held.begin(), held.end(), device) != held.end();
}

bool DeviceHold::take(const DeviceSocket& device) {
    if (m_device == device)
        return true;
    if (isHeld(device))
        return false;
    release();
    heldDevices().push_back(device);
    m_device = device;
    return true;
}

void DeviceHold::release() {
    if (m_device)
        std::erase(heldDevices(), *m_device);
    m_device.reset();
}

} // namespace DirectShow
