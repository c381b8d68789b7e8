#pragma once

#include "common/data/frame.h"
#include "interfaces/streaming_device_info.h"

#include <cstdint>

/// The functions that a camera driver exports for the program, with C linkage. Their names are those of the
/// types below, but begin with a lowercase letter. Only `qvGetFilterType`, `qvGetFilterLabel`, `sdOpen` and
/// `sdClose` are required.
///
/// The functions must not throw exceptions. Strings are zero-terminated UTF-16. If one side writes a string
/// to a buffer of the other side, this buffer must have space for 256 characters, unless a comment says
/// otherwise.
namespace DeviceDriver {

inline constexpr char16_t filterType[] = u"STREAMING_DEVICE";

/// Identifies the camera to the host. A module receives the handle when it opens the camera or filter, and
/// passes it to the host with every callback.
using HostHandle = std::uint64_t;

/// Requests that a driver or a compression filter can send to its host with `HostCallback`.
enum HostRequest : int {
    CameraName = 3,
    InterfaceVersion = 4,
    CurrentTime = 13,
    /// The module's buffer must have space for 260 characters.
    ProgramFolder = 22,
    ShowMessage = 52,
    /// Main thread only.
    ConfigurationChanged = 54,
    MemoryAvailable = 93,
    NeedsNoConversionEntries = 94,
};
using HostCallback = int (*)(int code, HostHandle host, int value, int unused4, int unused5,
                             std::int64_t flag, void* p1, void* p2, void* p3, int unused10);

/// Values of `code` in `sdNotify`.
enum Notification : int {
    /// Ends the wait for a frame: `sdRecordFrame` must return `stopped`, and `sdRecordFrameEx` no frame. Sent
    /// from any thread, and again until the function has returned.
    Stop = 12,
    BeforeLiveAcquisition = 14,
    AfterLiveAcquisition = 24,
};
/// The low byte of the value that `sdRecordFrame` returns after `Stop`.
inline constexpr int stopped = 254;

/// The error text of a driver that can't start because the user hasn't selected a camera yet. The host then
/// shows this text in place of the picture. It reports an error only if the camera is needed for a recording.
inline constexpr char noCameraSelected[] = "No camera is selected.";

/// Values of `mode` in `sdRecordFrame` and `sdRecordFrameEx`.
enum RecordMode : int { Recording = 0, LiveOnly = 3 };

/// Size of each of the text buffers for `sdOpen`, in bytes.
inline constexpr std::size_t textBufferSize = 8192;

// The eight further arguments of `sdNotify` and `sdGeneralControl` may carry pointers.
using Argument = std::intptr_t;

using QvGetFilterType = void (*)(char16_t* type);
using QvGetFilterLabel = void (*)(char16_t* label);
using QvGetErrorString = void (*)(void* driver, char16_t* text);
using SdOpen = void* (*)(HostHandle host, int newDevice, StreamingDeviceInfo* info, const void* config,
                         void* parentWindow, HostCallback callback, int* created,
                         const char16_t* deviceIdentifier, char16_t* text1, char16_t* text2, char16_t* text3);
using SdClose = int (*)(void* driver);
using SdGetConfig = int (*)(void* driver, void* config);
using SdSetConfig = int (*)(void* driver, const void* config);
using SdShowDialog = int (*)(void* driver, void* parentWindow, StreamingDeviceInfo* info);
/// Returns a `QWidget` for the host to embed in its window, or null. If `recreate` isn't 0, creates a new
/// one. The host's window may delete the widget. Otherwise, the driver deletes it.
using SdEmbedDialog = void* (*)(void* driver, int recreate);
using SdGetFlags = int (*)(void* driver);
using SdGetPingPongInfo = int (*)(void* driver, PingPongInfo* info);
using SdPrepareRecord = int (*)(void* driver, void** buffers, void* scratch, int liveOnly, int unused);
using SdPrepareRecordEx = int (*)(void* driver, Common::DataTypeHandle dataType, int liveOnly, int unused);
using SdRecordFrame = int (*)(void* driver, void** buffers, int* bufferIndex, void* scratch,
                              std::uint64_t* timestamp, int mode);
using SdRecordFrameEx = int (*)(void* driver, Common::FrameHandle* frame, int* hasTimestamp, int mode);
using SdEndRecord = int (*)(void* driver);
using SdNotify = int (*)(void* driver, int code, Argument, Argument, Argument, Argument, Argument, Argument,
                         Argument, Argument);
using SdGeneralControl = int (*)(void* driver, int request, Argument, Argument, Argument, Argument, Argument,
                                 Argument, Argument, Argument);

} // namespace DeviceDriver
