#pragma once

#include "supplementary/devicedrivers/genicam/config_block.h"

#include <QList>
#include <QString>

#include <cstdint>

class GenICamOptionsWidget;
class QFormLayout;
class QWidget;

/// Settings for all GenICam cameras. Users can change them in the file genicam.ini.
struct GenicamSettings {
    bool downloadXml = true;
    /// Comma-separated numbers of the GigE Vision devices that use a local file if `downloadXml` is false.
    /// Empty: all devices.
    QString localXmlDeviceIds;
    bool isLocalXmlUnzipped = true;
    bool verboseLogging = false;
    bool streamingDebug = false;
    bool isLeaderSizeSet = false;
    bool isTrailerSizeSet = false;
    int leaderSize = 0;
    int trailerSize = 0;
};

/// What a camera and its manager need from the driver that uses them. They know nothing else about the
/// driver, because two drivers share the cameras in this folder: genicam (in driver/) and baslercam.
class CameraServices {
public:
    enum Severity : int { Information = 0, Warning = 1, Error = 2 };

    // Thread-safe

    /// Reports a message to the user.
    virtual void logToHost(Severity severity, const QString& title, const QString& text) = 0;
    /// Reports a message only if "VerboseLogging" is enabled.
    virtual void logVerbose(const QString& text) = 0;
    virtual const GenicamSettings& settings() const = 0;
    /// Returns the host's time in ticks of 100 ns.
    virtual std::uint64_t hostTime() = 0;
    /// Returns false if frames that are waiting for the host must be discarded because memory is short.
    virtual bool hasMemoryForFrames() = 0;
    /// Returns false while the host is still waiting for the driver to open the device.
    virtual bool isDriverOpenFinished() const = 0;
    /// Returns the host's number for this device, or -1 if it is unknown.
    virtual int streamingDeviceId() const = 0;

    // Main thread only

    /// Returns the settings that the host stores.
    virtual GenicamConfigBlock& config() = 0;
    /// Notifies the host that the settings or the format of the camera have changed. The host restarts a live
    /// camera before this function returns. If `renewWidget` is true, the host also requests a new settings
    /// page. Returns false and reports a message to the user if the program can't use the camera's format.
    virtual bool notifyConfigChanged(bool renewWidget) = 0;
    /// Adds settings of the driver to the settings page, below the list of cameras. Returns their controls,
    /// which are disabled while the camera is live.
    virtual QList<QWidget*> addSettings(QFormLayout& /*form*/) { return {}; }
    /// Returns the current settings page, which is in the host's window or in a dialog. Returns null if there
    /// is none.
    virtual GenICamOptionsWidget* optionsWidget() const = 0;

protected:
    ~CameraServices() = default;
};
