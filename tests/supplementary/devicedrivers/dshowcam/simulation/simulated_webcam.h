#pragma once

#include "tests/supplementary/devicedrivers/dshowcam/simulation/clip_pictures.h"

#include <atomic>
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include <linux/videodev2.h>

/// A capture device without hardware. Whoever has this library before the C library finds it as
/// /dev/video<node> once it is plugged in, and no others there.
class SimulatedWebcam {
public:
    using Bytes = std::vector<std::uint8_t>;
    struct Mode {
        std::uint32_t pixelFormat;
        std::uint32_t width, height;
        /// Pictures a second.
        std::uint32_t rate;
    };
    struct Control {
        std::uint32_t id, type;
        const char* name;
        int minimum, maximum, value;
        /// While this switch or list has the value, nobody can set the control.
        std::uint32_t locker = 0;
        int lockingValue = 0;
        std::vector<const char*> entries{};
    };

    explicit SimulatedWebcam(const std::string& socket = "usb-0000:00:14.0-1") : socket(socket) {}

    // Set before it is plugged in

    std::string name = "Simulated webcam";
    const std::string socket;
    /// The first one is set at the beginning.
    std::vector<Mode> modes{{V4L2_PIX_FMT_YUYV, 640, 480, 30},
                            {V4L2_PIX_FMT_YUYV, 1920, 1080, 5},
                            {V4L2_PIX_FMT_MJPEG, 640, 480, 30},
                            {V4L2_PIX_FMT_MJPEG, 1920, 1080, 30}};
    std::vector<Control> controls = usualControls();
    std::vector<const char*> inputs{"Camera 1"};
    /// Bytes behind each row.
    std::uint32_t rowPadding = 0;
    std::function<Bytes(const Mode&, std::uint64_t number)> picture = [](const Mode& mode,
                                                                         std::uint64_t number) {
        return clipPicture(mode.pixelFormat, mode.width, mode.height, number);
    };
    /// It sends pictures when it is told to, and not by the clock.
    bool isOnDemand = false;
    // What it tells otherwise than it should.
    std::function<void(v4l2_format&)> alterFormat = [](auto&) {};
    std::function<void(v4l2_buffer&)> alterBuffer = [](auto&) {};

    // From any thread

    std::atomic<bool> isForbidden = false;
    /// In use by another program.
    std::atomic<bool> isBusy = false;
    void setSilent(bool isSilent);
    void send(std::uint64_t pictures);
    int controlValue(std::uint32_t id) const;
    int input() const;

    static std::vector<Control> usualControls();

private:
    friend class OpenWebcam;
    friend void plug(int node, const std::shared_ptr<SimulatedWebcam>& webcam);
    friend void unplug(int node);

    Control* control(std::uint32_t id);

    // Guarded by the one lock of the simulation.
    bool m_isSilent = false;
    bool m_isUnplugged = false;
    std::uint64_t m_demanded = 0;
    std::size_t m_mode = 0;
    std::uint32_t m_input = 0;
};

void plug(int node, const std::shared_ptr<SimulatedWebcam>& webcam);
/// Who has it open learns that it is gone.
void unplug(int node);
