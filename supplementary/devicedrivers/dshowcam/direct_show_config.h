#pragma once

#include "supplementary/devicedrivers/dshowcam/capture_devices.h"

#include <array>
#include <cstddef>
#include <cstdint>

namespace DirectShow {

enum class FlipMode : std::int32_t { Automatic, Never, Always };

/// A camera's settings as hosts and the file of the latest ones store them: little-endian, of fixed
/// layout.
struct DirectShowConfig {
    /// Milliseconds until a missing frame is told.
    std::uint32_t timeout = 3000;
    FlipMode flipMode = FlipMode::Automatic;
    /// Index into `pixelTypes`.
    std::int32_t pixelType = 0;
    std::int32_t showsErrors = 0;
    /// Stop and start the device after every frame.
    std::int32_t restarts = 0;
    /// Place among the devices that are there.
    std::int32_t deviceIndex = 0;
    // What the user chose of the device's formats, else -1.
    std::int32_t width = -1;
    std::int32_t height = -1;
    /// Between two frames, in 100 ns.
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

/// What the user has set of a device itself, which forgets it without power.
struct SourceSettings {
    struct Control {
        std::uint32_t id;
        std::int32_t value;
    };

    void set(std::uint32_t control, std::int32_t value);

    /// As the device calls itself: another one in the same socket has its own settings.
    char model[32] = "";
    /// Counted from 1; 0 when none was chosen.
    std::int32_t input = 0;
    std::int32_t controlCount = 0;
    /// 0 when none was chosen.
    std::uint64_t standard = 0;
    /// The latest last, as some can be set only after others.
    std::array<Control, 64> controls{};
};

/// What the host stores: behind the settings the device itself, as others may come and go before it.
struct StoredConfig {
    DirectShowConfig settings;
    DeviceLocation device;
    SourceSettings source;
};
static_assert(offsetof(StoredConfig, source) == 248 && sizeof(StoredConfig) == 808);

inline constexpr std::array baudRates{2400,  4800,   7200,   9600,   14400,  19200, 38400,
                                      57600, 115200, 128000, 230400, 460800, 921600};

/// What the next new camera starts with.
DirectShowConfig latestConfig();
void saveLatestConfig(const DirectShowConfig& config);

} // namespace DirectShow
