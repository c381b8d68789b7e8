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

/// A webcam or frame grabber without hardware. The library with this class defines the C library's functions
/// for /dev/video<n>. A program that loads it before the C library finds the webcams that were plugged in
/// there, and no real ones. plugged_in.cpp explains how to start Ostrel that way.
class SimulatedWebcam {
public:
    using Bytes = std::vector<std::uint8_t>;
    struct Mode {
        std::uint32_t pixelFormat;
        std::uint32_t width, height;
        /// Number of pictures per second.
        std::uint32_t rate;
        bool operator==(const Mode&) const = default;
    };
    struct Control {
        std::uint32_t id, type;
        const char* name;
        int minimum, maximum, value;
        /// The control can't be changed while the control `locker` has the value `lockingValue`.
        std::uint32_t locker = 0;
        int lockingValue = 0;
        std::vector<const char*> entries{};
    };

    struct Standard {
        v4l2_std_id id;
        const char* name;
    };

    explicit SimulatedWebcam(const std::string& busInfo = "usb-0000:00:14.0-1") : busInfo(busInfo) {}

    // Must be set before the webcam is plugged in

    std::string name = "Simulated webcam";
    const std::string busInfo;
    /// At the beginning, the first mode is set.
    std::vector<Mode> modes{{V4L2_PIX_FMT_YUYV, 640, 480, 30},
                            {V4L2_PIX_FMT_YUYV, 1920, 1080, 5},
                            {V4L2_PIX_FMT_MJPEG, 640, 480, 30},
                            {V4L2_PIX_FMT_MJPEG, 1920, 1080, 30}};
    std::vector<Control> controls = usualControls();
    /// If true, all sizes from 16 x 16 to that of the mode are supported, in steps of 2.
    bool takesAnySize = false;
    /// If false, only the current size is supported, as with a frame grabber, which has the size of its
    /// signal.
    bool listsSizes = true;
    std::vector<const char*> inputs{"Camera 1"};
    /// At the beginning, the first standard is set for each input.
    std::vector<Standard> standards;
    /// If not 0, this is a frame grabber for digital signals. Detecting the signal fails with this error
    /// number.
    int signalError = 0;
    /// Sets `V4L2_CAP_IO_MC`, as laptops' built-in cameras do.
    bool usesMediaController = false;
    /// If false, requests for the frame rate fail, as they do with bare sensors.
    bool hasFrameRate = true;
    /// Number of bytes after each row.
    std::uint32_t rowPadding = 0;
    std::function<Bytes(const Mode&, std::uint64_t number)> picture = [](const Mode& mode,
                                                                         std::uint64_t number) {
        return clipPicture(mode.pixelFormat, mode.width, mode.height, number);
    };
    /// If true, pictures are sent only when `send` is called.
    bool isOnDemand = false;
    /// Returns 0, or the error number if the webcam can't start in this mode.
    std::function<int(const Mode&)> startError = [](auto&) { return 0; };
    // These can change what the webcam reports, to simulate a faulty device.
    std::function<void(v4l2_format&)> alterFormat = [](auto&) {};
    std::function<void(v4l2_buffer&)> alterBuffer = [](auto&) {};

    // Thread-safe

    std::atomic<bool> isForbidden = false;
    /// True if another program is using the webcam.
    std::atomic<bool> isBusy = false;
    /// If not 0, fetching the next picture fails with this error number, but only once.
    std::atomic<int> fetchError = 0;
    void setDeliversNoFrames(bool deliversNoFrames);
    /// Simulates a failed transfer: all buffers are returned as faulty, and no more pictures arrive until the
    /// device is restarted.
    void fail();
    /// Replaces all modes with this one, which ends all transfers.
    void changeSignal(const Mode& mode);
    void send(std::uint64_t pictures);
    int controlValue(std::uint32_t id) const;
    int input() const;
    /// Returns the video standard of the current input.
    v4l2_std_id standard() const;

    static std::vector<Control> usualControls();

private:
    friend class OpenWebcam;
    friend void plug(int node, const std::shared_ptr<SimulatedWebcam>& webcam);
    friend void unplug(int node);

    Control* control(std::uint32_t id);

    // Protected by `OpenWebcam::mutex`.
    std::vector<Control> m_presets;
    bool m_deliversNoFrames = false;
    bool m_isUnplugged = false;
    std::uint64_t m_demanded = 0;
    /// The selected mode, if it is still available.
    Mode m_mode{};
    std::uint32_t m_input = 0;
    std::map<std::uint32_t, v4l2_std_id> m_standards;
};

void plug(int node, const std::shared_ptr<SimulatedWebcam>& webcam);
/// Requests from programs that have opened the webcam fail from now on. The webcam forgets its settings.
void unplug(int node);
