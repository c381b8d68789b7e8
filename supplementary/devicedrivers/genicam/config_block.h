#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <iterator>
#include <string_view>

/// The settings of a GigE Vision or USB3 Vision camera, as the program stores them with the camera. Numbers
/// are little-endian, the structs are packed, and strings are zero-terminated ASCII.
#pragma pack(push, 1)

struct GigeConfig {
    enum AccessMode : std::uint32_t { Exclusive = 0, Control = 1, ReadOnly = 2 };

    std::uint8_t forceIpEnabled = 0;
    char forceIpAddress[256] = "192.168.0.99";
    char forceIpSubnet[256] = "255.255.255.0";
    std::uint8_t reserved513[3] = {};
    std::uint32_t accessMode = Exclusive;
    std::uint8_t multicastEnabled = 0;
    char multicastAddress[259] = "";
    std::int32_t multicastPort = -1;
    std::uint32_t packetSize = 1444;
    std::uint8_t logFrameDrops = 0;
    std::uint8_t reserved789[3] = {};
    /// In milliseconds.
    std::uint32_t heartbeatTimeout = 1000;
};

/// Times are in milliseconds, except for the exposure time.
struct U3VConfig {
    std::uint8_t maxTransferSizeEnabled = 0;
    std::uint8_t reserved1[3] = {};
    /// Maximum size of a transfer in bytes. 0: each image is one transfer.
    std::int32_t transferSize = 0;
    std::uint8_t restartOnReadError = 1;
    std::uint8_t reserved9[3] = {};
    /// Longest time for a USB transfer, in milliseconds. 0 means no limit.
    std::int32_t transferTimeout = 0;
    std::int32_t stallRecoveryDelay = 0;
    std::uint8_t logFrameDrops = 0;
    std::uint8_t logAcquisitionReadError = 0;
    std::uint8_t forceExposure = 0;
    std::uint8_t reserved23 = 0;
    /// In microseconds.
    std::int32_t forceExposureValue = 10000;
    std::uint8_t useCameraTimestamp = 0;
    std::uint8_t enableEvents = 0;
    std::uint8_t maxQueuedTransfersEnabled = 0;
    std::uint8_t reserved31 = 0;
    std::int32_t maxQueuedTransfers = 32;
    std::uint8_t restartOnNoData = 0;
    std::uint8_t reserved37[3] = {};
    std::int32_t noDataTimeout = 2000;
    std::uint8_t allowShortTransfers = 1;
    std::uint8_t reserved45[3] = {};
};

struct GenicamConfigBlock {
    static constexpr std::uint64_t currentRevision = 2;

    char cameraIdentifier[256] = "";
    char displayName[256] = "";
    /// Value of the camera's "UserSetSelector" for the user set that is loaded when the camera is opened. -1:
    /// none.
    std::int64_t startupUserSet = -1;
    GigeConfig gige;
    U3VConfig usb3;
    std::uint8_t reserved1364[4] = {};
    std::uint64_t revision = currentRevision;
};
#pragma pack(pop)

/// Copies `text` to `field`, which is one of the strings above. If `text` is too long, its end is cut off.
template <std::size_t size>
void setConfigText(char (&field)[size], std::string_view text) {
    text = text.substr(0, size - 1);
    std::fill(std::copy(text.begin(), text.end(), field), std::end(field), '\0');
}

static_assert(sizeof(GigeConfig) == 796);
static_assert(offsetof(GigeConfig, accessMode) == 516);
static_assert(offsetof(GigeConfig, multicastPort) == 780);
static_assert(offsetof(GigeConfig, heartbeatTimeout) == 792);
static_assert(sizeof(U3VConfig) == 48);
static_assert(offsetof(U3VConfig, forceExposureValue) == 24);
static_assert(offsetof(U3VConfig, noDataTimeout) == 40);
static_assert(sizeof(GenicamConfigBlock) == 1376);
static_assert(offsetof(GenicamConfigBlock, gige) == 520);
static_assert(offsetof(GenicamConfigBlock, usb3) == 1316);
static_assert(offsetof(GenicamConfigBlock, revision) == 1368);
