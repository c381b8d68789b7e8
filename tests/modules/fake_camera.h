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

/// One camera of the test drivers "fake_camera", which writes into the host's buffers, and
/// "fake_frame_camera", which hands over frames of its own. The device identifier names it.
/// Tests write its script while no driver function runs, and read afterwards what happened.
struct FakeCamera {
    /// Of one call that asks for a frame.
    struct Response {
        int result = 1;
        /// Stands in every 32-bit word of the image.
        std::uint32_t value = 0;
        std::uint64_t timestamp = 0;
        std::chrono::milliseconds wait{0};
        /// The buffer that the driver says it has filled.
        int bufferIndex = 0;
    };

    // The script
    bool opens = true;
    /// As if the user had set up a new device in the driver's dialog.
    bool createsDevice = false;
    bool arms = true;
    int flags = 0;
    std::u16string error;
    /// What `sdOpen` and `sdShowDialog` tell.
    StreamingDeviceInfo info{};
    std::array<std::uint8_t, StreamingDeviceInfo::configSize> config{};
    PingPongInfo pingPong{sizeof(PingPongInfo), 2, 0, 0};
    std::deque<Response> responses;
    /// When `responses` is empty, frames with rising values come at this distance; 0: none
    /// until the host says stop.
    std::chrono::microseconds period{0};
    /// A call that asks for a frame doesn't return, whatever the host says.
    bool hangs = false;
    /// Runs inside each driver function but the ones for frames, with its name.
    std::function<void(const std::string& function)> during;
    /// Writes a frame in place of its value: of a camera that compresses its images itself.
    std::function<void(std::uint8_t* image)> compress;
    /// The function that throws at its next call, and at no further one.
    std::string throwing;

    // What happened
    /// The driver functions called, with what matters of their arguments; not those for frames.
    std::vector<std::string> calls;
    StreamingDeviceInfo openedWith{};
    /// Empty when none was given.
    std::vector<std::uint8_t> openedWithConfig;
    DeviceDriver::HostHandle host = 0;
    DeviceDriver::HostCallback callback = nullptr;

    // The driver's own; `mutex` guards the calls and these.
    std::mutex mutex;
    std::condition_variable changed;
    bool isStopped = false;
    bool isFetching = false;
    std::uint32_t nextValue = 0;
    std::vector<std::vector<std::uint8_t>> ownBuffers;

    void setFormat(const Common::DataTypeHandle& dataType) {
        fillDeviceInfo(dataType, &info, nullptr, {}, nullptr, nullptr, true);
    }
    /// Until a call for a frame waits in the driver.
    void waitUntilFetching() {
        std::unique_lock lock(mutex);
        changed.wait(lock, [this] { return isFetching; });
    }
    /// Answers what the script has in `throwing`, once.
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
