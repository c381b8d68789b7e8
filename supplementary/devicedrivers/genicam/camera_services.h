#pragma once

#include "supplementary/devicedrivers/genicam/config_block.h"

#include <QList>
#include <QString>

#include <cstdint>

class GenICamOptionsWidget;
class QFormLayout;
class QWidget;

/// What a person may set for all cameras of a driver, in its genicam.ini.
struct GenicamSettings {
    bool downloadXml = true;
    /// Numbers separated by ","; empty: all devices.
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

    // From any thread

    /// For the person.
    virtual void logToHost(Severity severity, const QString& title, const QString& text) = 0;
    /// Only with "VerboseLogging".
    virtual void logVerbose(const QString& text) = 0;
    virtual const GenicamSettings& settings() const = 0;
    /// 100-ns ticks
    virtual std::uint64_t hostTime() = 0;
    /// False: frames that wait for the host are to be dropped.
    virtual bool hasMemoryForFrames() = 0;
    /// False while the host still waits for the driver to open.
    virtual bool isDriverOpenFinished() const = 0;
    /// Of this device, among the host's; -1: not known.
    virtual int streamingDeviceId() const = 0;

    // In the main thread

    /// What the host stores.
    virtual GenicamConfigBlock& config() = 0;
    /// Tells the host what has changed, and the camera's format: it arms a live camera anew before this
    /// returns. With `renewWidget` it asks for a new settings page, too. False, with a message for the
    /// person: the format can't be used.
    virtual bool notifyConfigChanged(bool renewWidget) = 0;
    /// The driver's own, on the page below the choice of the camera. Returns their controls, which are off
    /// while the camera is live.
    virtual QList<QWidget*> addSettings(QFormLayout& /*form*/) { return {}; }
    /// The dialog's or the page's; null while there is none.
    virtual GenICamOptionsWidget* optionsWidget() const = 0;

protected:
    ~CameraServices() = default;
};
