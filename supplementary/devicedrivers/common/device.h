#pragma once

#include "supplementary/devicedrivers/common/host.h"

#include <atomic>
#include <memory>
#include <mutex>
#include <string>

namespace DeviceDriver {

/// How the user learns about an exception:
/// - `ErrorText`: the host reads the text with `qvGetErrorString`.
/// - `LogMessage`: the host shows the text in its log and status bar.
/// - `Dialog`: a message box opens, because the user has just requested something that failed.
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

    /// Writes the settings to `block`, which the host stores. The block has `StreamingDeviceInfo::configSize`
    /// bytes.
    virtual void getConfig(void* block) const = 0;
    /// Applies settings from `getConfig`. Throws if they can't be used, but keeps them, so that the user can
    /// correct them.
    virtual void setConfig(const void* block) = 0;
    /// Calls `setConfig` with settings stored by the host. Reports exceptions instead of throwing them.
    void restoreConfig(const void* block) noexcept;

    /// Shows the settings dialog. Writes the format to `info` if anything was changed. Returns the result of
    /// `sdShowDialog`.
    virtual int showDialog(QWidget* parent, StreamingDeviceInfo& info) = 0;
    /// For hosts that show the settings again for each recording.
    virtual int showSceneSettingsDialog(QWidget*) { return 1; }
    virtual int flags() const { return 0; }

    /// Ends the wait for a frame. `isStopped` already returns true when this is called. The host calls this
    /// again until the wait has ended. Called on any thread.
    virtual void stop() = 0;
    /// Receives all notifications except `Stop`. Called on any thread.
    virtual void notify(Notification) {}
    virtual void endRecord() {}

    const Host& host() const { return m_host; }
    /// Returns true from the host's request to stop until the camera is prepared again.
    const std::atomic<bool>& isStopped() const { return m_isStopped; }
    /// Returns the latest error, which the host shows if there are no frames.
    std::string errorText() const;
    void setError(const std::string& text);

    // For the exported functions

    /// Reports the exception that is being handled. The same message or dialog isn't repeated until
    /// `clearProblem` is called or another problem is reported.
    void reportException(ReportStyle style) noexcept;
    void clearProblem();
    void beginPreparing();
    void requestStop();

private:
    const Host m_host;
    std::atomic<bool> m_isStopped = false;

    mutable std::mutex m_mutex;
    // Protected by `m_mutex`.
    std::string m_error;
    std::string m_reportedProblem;
};

/// The arguments of `sdOpen`, except for the host.
struct OpenParameters {
    /// The camera type selected by the user, as named in the driver's .inf file.
    std::string model;
    /// The stored settings; null for a new camera, which the user sets up first.
    const void* config;
    QWidget* parent;
    /// Receives the format of the frames.
    StreamingDeviceInfo& info;
    /// Buffers of `textBufferSize` bytes. They receive the settings for the older conversion modules that are
    /// named in `info`.
    char16_t* legacyConversionSettings[2];
};

// Each driver defines the following two.

/// The driver's name, as shown by hosts.
extern const char* const label;
/// Opens a camera. Returns null if the user cancels this. A stored camera can be opened even if it isn't
/// connected.
std::unique_ptr<Device> openDevice(const Host& host, const OpenParameters& parameters);

} // namespace DeviceDriver
