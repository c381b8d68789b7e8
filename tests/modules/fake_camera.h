#pragma once

#include "interfaces/device_data_type.h"
#include "interfaces/device_driver.h"

#include <array>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

/// A camera of the test drivers "fake_camera", which writes to the host's buffers, and "fake_frame_camera",
/// which delivers its own frames. The device identifier is the camera's name. Tests change its script only
/// while no driver function is running. Afterwards, they can read what happened.
struct FakeCamera {
    /// The result of a call that requests a frame.
    struct Response {
        int result = 1;
        /// The value of each 32-bit word in the image.
        std::uint32_t value = 0;
        std::uint64_t timestamp = 0;
        std::chrono::milliseconds wait{0};
        /// The buffer that the driver claims to have filled.
        int bufferIndex = 0;
    };

    // The script
    bool opens = true;
    /// True to behave as if the user had set up a new device in the driver's dialog.
    bool createsDevice = false;
    bool arms = true;
    int flags = 0;
    std::u16string error;
    /// The description that `sdOpen` and `sdShowDialog` write to their `info`.
    StreamingDeviceInfo info{};
    std::array<std::uint8_t, StreamingDeviceInfo::configSize> config{};
    PingPongInfo pingPong{sizeof(PingPongInfo), 2, 0, 0};
    std::deque<Response> responses;
    /// The time between frames if `responses` is empty. The values of these frames increase. If this is 0,
    /// there are no frames until the host stops the camera.
    std::chrono::microseconds period{0};
    /// If this is true, calls that request a frame don't return, even if the host stops the camera.
    bool hangs = false;
    /// Called with the function's name during each driver function in `calls`, except `sdNotify`.
    std::function<void(const std::string& function)> during;
    /// Writes a frame to the buffer, instead of `value`. For cameras that compress their images themselves.
    std::function<void(std::uint8_t* image)> compress;
    /// The function that throws the next time it is called, and only then.
    std::string throwing;

    // What happened
    /// The driver functions called, with their most important arguments. Doesn't include those for frames and
    /// simple queries.
    std::vector<std::string> calls;
    StreamingDeviceInfo openedWith{};
    /// Empty if there was no configuration.
    std::vector<std::uint8_t> openedWithConfig;
    DeviceDriver::HostHandle host = 0;
    DeviceDriver::HostCallback callback = nullptr;

    // Used by the driver. `mutex` protects these and `calls`.
    std::mutex mutex;
    std::condition_variable changed;
    bool isStopped = false;
    bool isFetching = false;
    std::uint32_t nextValue = 0;
    std::vector<std::vector<std::uint8_t>> ownBuffers;

    void setFormat(const Common::DataTypeHandle& dataType) {
        fillDeviceInfo(dataType, &info, nullptr, {}, nullptr, nullptr, true);
    }
    /// Waits until a call that requests a frame is waiting in the driver.
    void waitUntilFetching() {
        std::unique_lock lock(mutex);
        changed.wait(lock, [this] { return isFetching; });
    }
    /// Returns true once for the function in `throwing`.
    bool throws(const std::string& function) {
        const std::lock_guard lock(mutex);
        const bool isMeant = throwing == function;
        if (isMeant)
            throwing.clear();
        return isMeant;
    }
    void note(const std::string& call) {
        const std::lock_guard lock(mutex);
        calls.push_back(call);
    }
};

/// Exported by both drivers under this name.
using GetFakeCamera = FakeCamera& (*)(const std::string& identifier);
