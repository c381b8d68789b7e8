#pragma once

#include "supplementary/devicedrivers/common/host.h"

#include <atomic>
#include <memory>
#include <mutex>
#include <string>

namespace DeviceDriver {

/// How the user learns of an exception: the host asks for the error text, or gets a message for
/// its log and status bar, or a box opens, as the user has just asked for something.
enum class ReportStyle { ErrorText, LogMessage, Dialog };

/// One open camera. A driver derives its camera class from `Device` and from the interfaces in this folder
/// that the camera supports: `FrameProducer`, `HostBufferFiller` or both for frames, `EmbeddedDialog` for
/// settings in the host's window, and `GeneralControl` for special requests.
///
/// The host looks up a driver's exported functions to find out what its cameras support, so a driver must
/// export only the functions of the interfaces that it uses. For this reason, the exported functions of each
/// interface are defined in the same source file as its destructor: the linker takes that file from the
/// static library only if the driver uses the interface.
///
/// The host's main thread opens, configures, prepares and closes the camera. Its acquisition thread waits for
/// frames. Drivers report errors by throwing, even in the destructor. The user sees the text of the
/// exception.
class Device {
public:
    explicit Device(const Host& host) : m_host(host) {}
    Device(const Device&) = delete;
    Device& operator=(const Device&) = delete;
    virtual ~Device() noexcept(false);

    /// The settings, in a block of `StreamingDeviceInfo::configSize` bytes that the host stores.
    virtual void getConfig(void* block) const = 0;
    /// Takes them over even when it throws, for the user to mend.
    virtual void setConfig(const void* block) = 0;
    /// As the host hands them over: a problem is told, and nothing thrown.
    void restoreConfig(const void* block) noexcept;

    /// Describes the format in `info` when anything was changed. Answers as `sdShowDialog`.
    virtual int showDialog(QWidget* parent, StreamingDeviceInfo& info) = 0;
    /// For hosts that show the settings once more with each recording.
    virtual int showSceneSettingsDialog(QWidget*) { return 1; }
    virtual int flags() const { return 0; }

    /// From any thread: ends the wait for a frame, and is told again while that lasts. `isStopped`
    /// is true already.
    virtual void stop() = 0;
    /// From any thread: the other notifications.
    virtual void notify(Notification) {}
    virtual void endRecord() {}

    const Host& host() const { return m_host; }
    /// From the host's stop until the camera is prepared again.
    const std::atomic<bool>& isStopped() const { return m_isStopped; }
    /// Why there is no frame, as the host asks for it.
    std::string errorText() const;
    void setError(const std::string& text);

    // For the exported functions

    /// The exception being handled; the same problem is told once, until it is forgotten.
    void reportException(ReportStyle style) noexcept;
    void clearProblem();
    void beginPreparing();
    void requestStop();

private:
    const Host m_host;
    std::atomic<bool> m_isStopped = false;

    mutable std::mutex m_mutex;
    // Guarded by `m_mutex`.
    std::string m_error;
    std::string m_reportedProblem;
};

/// What `sdOpen` is given besides its host.
struct OpenParameters {
    /// The camera type that the user chose, as the driver's .inf names it.
    std::string model;
    /// Null for a new camera, which the user sets up.
    const void* config;
    QWidget* parent;
    /// Receives the format.
    StreamingDeviceInfo& info;
    /// Receive the settings of the older conversion modules that `info` names; of `textBufferSize` bytes.
    char16_t* legacyConversionSettings[2];
};

// Each driver defines these two.

/// The name that hosts show.
extern const char* const label;
/// Null when the user cancelled. A stored camera that is missing opens all the same.
std::unique_ptr<Device> openDevice(const Host& host, const OpenParameters& parameters);

} // namespace DeviceDriver
