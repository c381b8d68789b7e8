#pragma once

#include "supplementary/devicedrivers/dshowcam/capture_devices.h"

#include <array>
#include <cstddef>
#include <cstdint>

namespace DirectShow {

enum class FlipMode : std::int32_t { Automatic, Never, Always };

/// A camera's settings, as stored by hosts and in the file with the latest settings: little-endian, with a
/// fixed layout.
struct DirectShowConfig {
    /// How long to wait for a frame before reporting an error, in milliseconds.
    std::uint32_t timeout = 3000;
    FlipMode flipMode = FlipMode::Automatic;
    /// Index into `pixelTypes`.
    std::int32_t pixelType = 0;
    std::int32_t showsErrors = 0;
    /// Not 0 if the device must be stopped and started again after every frame.
    std::int32_t restarts = 0;
    /// Index in the list of connected devices.
    std::int32_t deviceIndex = 0;
    // The format selected by the user. -1 for each value that wasn't selected.
    std::int32_t width = -1;
    std::int32_t height = -1;
    /// Time between two frames, in units of 100 ns.
    std::int32_t interval = -1;
    std::int32_t bitRate = -1;
    std::int32_t discardsZeros = 0;

    std::int32_t sendsText = 0;
    char text[128] = "usb 1";
    /// Index into `baudRates`.
    std::int32_t baudRate = 8;
    char port[32] = "COM5";
};
static_assert(sizeof(DirectShowConfig) == 212);
static_assert(offsetof(DirectShowConfig, width) == 24 && offsetof(DirectShowConfig, baudRate) == 176);

/// Settings that the user has changed in the device itself. The device forgets them without power.
struct SourceSettings {
    struct Control {
        std::uint32_t id;
        std::int32_t value;
    };

    void set(std::uint32_t control, std::int32_t value);

    /// The device's model name. Another model in the same socket has its own settings.
    char model[32] = "";
    /// Counted from 1; 0 if the user hasn't selected an input.
    std::int32_t input = 0;
    std::int32_t controlCount = 0;
    /// 0 if the user hasn't selected a standard.
    std::uint64_t standard = 0;
    /// The control that was set last is at the end, because some can be set only after others.
    std::array<Control, 64> controls{};
};

/// What the host stores for a camera. Besides the settings, this identifies the device by its location,
/// because its index changes when other devices are connected or disconnected.
struct StoredConfig {
    DirectShowConfig settings;
    DeviceLocation device;
    SourceSettings source;
};
static_assert(offsetof(StoredConfig, source) == 248 && sizeof(StoredConfig) == 808);

inline constexpr std::array baudRates{2400,  4800,   7200,   9600,   14400,  19200, 38400,
                                      57600, 115200, 128000, 230400, 460800, 921600};

/// Returns the settings with which the next new camera starts.
DirectShowConfig latestConfig();
void saveLatestConfig(const DirectShowConfig& config);

} // namespace DirectShow
