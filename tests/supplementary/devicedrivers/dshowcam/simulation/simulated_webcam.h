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
        /// Pictures a second.
        std::uint32_t rate;
        bool operator==(const Mode&) const = default;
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

    struct Standard {
        v4l2_std_id id;
        const char* name;
    };

    explicit SimulatedWebcam(const std::string& busInfo = "usb-0000:00:14.0-1") : busInfo(busInfo) {}

    // Set before it is plugged in

    std::string name = "Simulated webcam";
    const std::string busInfo;
    /// The first one is set at the beginning.
    std::vector<Mode> modes{{V4L2_PIX_FMT_YUYV, 640, 480, 30},
                            {V4L2_PIX_FMT_YUYV, 1920, 1080, 5},
                            {V4L2_PIX_FMT_MJPEG, 640, 480, 30},
                            {V4L2_PIX_FMT_MJPEG, 1920, 1080, 30}};
    std::vector<Control> controls = usualControls();
    /// It takes all sizes from 16 x 16 to that of the mode, in steps of 2.
    bool takesAnySize = false;
    /// Else it has the one that is set, as a grabber has its signal's.
    bool listsSizes = true;
    std::vector<const char*> inputs{"Camera 1"};
    /// The first one is set at each input.
    std::vector<Standard> standards;
    /// A grabber for digital signals, with the error's number that it answers when asked for its own.
    int signalError = 0;
    /// Sets `V4L2_CAP_IO_MC`, as laptops' built-in cameras do.
    bool usesMediaController = false;
    /// If false, requests for the frame rate fail, as they do with bare sensors.
    bool hasFrameRate = true;
    /// Bytes behind each row.
    std::uint32_t rowPadding = 0;
    std::function<Bytes(const Mode&, std::uint64_t number)> picture = [](const Mode& mode,
                                                                         std::uint64_t number) {
        return clipPicture(mode.pixelFormat, mode.width, mode.height, number);
    };
    /// It sends pictures when it is told to, and not by the clock.
    bool isOnDemand = false;
    /// 0, or why it can't start in this mode.
    std::function<int(const Mode&)> startError = [](auto&) { return 0; };
    // What it tells otherwise than it should.
    std::function<void(v4l2_format&)> alterFormat = [](auto&) {};
    std::function<void(v4l2_buffer&)> alterBuffer = [](auto&) {};

    // From any thread

    std::atomic<bool> isForbidden = false;
    /// In use by another program.
    std::atomic<bool> isBusy = false;
    /// The error's number that it answers instead of the next picture, once.
    std::atomic<int> fetchError = 0;
    void setDeliversNoFrames(bool deliversNoFrames);
    /// A transfer fails: all buffers come back as faulty, and nothing more until it is started anew.
    void fail();
    /// It has only this one from now on, which ends all transfers.
    void changeSignal(const Mode& mode);
    void send(std::uint64_t pictures);
    int controlValue(std::uint32_t id) const;
    int input() const;
    /// Of the present input.
    v4l2_std_id standard() const;

    static std::vector<Control> usualControls();

private:
    friend class OpenWebcam;
    friend void plug(int node, const std::shared_ptr<SimulatedWebcam>& webcam);
    friend void unplug(int node);

    Control* control(std::uint32_t id);

    // Guarded by the one lock of the simulation.
    std::vector<Control> m_presets;
    bool m_deliversNoFrames = false;
    bool m_isUnplugged = false;
    std::uint64_t m_demanded = 0;
    /// As it was chosen, if it is there.
    Mode m_mode{};
    std::uint32_t m_input = 0;
    std::map<std::uint32_t, v4l2_std_id> m_standards;
};

void plug(int node, const std::shared_ptr<SimulatedWebcam>& webcam);
/// Who has it open learns that it is gone. It forgets what was set.
void unplug(int node);
