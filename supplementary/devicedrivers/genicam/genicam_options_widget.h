#pragma once

#include <QWidget>

#include <cstdint>
#include <memory>

class GenicamCameraManager;

/// The settings page of a camera. The tab "Connect" has the list of cameras and the settings of the
/// transport, which are implemented in options/. The tabs "Basic" and "Advanced" have the camera's features
/// (`FeaturePages`). The host shows the page in its own window. When the user adds a camera,
/// `GenicamRivoraDialog` shows it.
///
/// The signals are connected to the camera's manager (`settingsDialogCreated`). When the manager connects or
/// changes a camera, the host may delete this page and create a new one before the call returns. So the page
/// never does this directly in a slot of one of its controls, but queues the call. Otherwise the control
/// could be deleted while it is still emitting its signal.
class GenICamOptionsWidget : public QWidget {
    Q_OBJECT

public:
    /// Opens the tab that was opened last. If `selectionOnly` is true, the page is for choosing the camera of
    /// a new device, and connects to the first camera that isn't in use.
    GenICamOptionsWidget(std::shared_ptr<GenicamCameraManager> manager, bool selectionOnly, bool cameraLive);
    ~GenICamOptionsWidget() override;

    /// Returns "None" or the name of the selected camera, which may be followed by "(selected)", "(in use)"
    /// or "(disconnected)".
    QString selectedCameraText() const;
    /// Returns the identifier of the selected camera, or an empty string if none is selected.
    QString selectedCamera() const;
    // Both functions return false if the user hasn't enabled this setting.
    bool forceIpRequest(QString& address, QString& subnet, std::uint64_t& deviceKey) const;
    bool multicastRequest(QString& address, QString& port) const;

signals:
    /// `settings` points to the transport's part of the configuration block.
    void sigCameraSettingsChanged(QString identifier, bool restartsAcquisition, bool isOtherCamera,
                                  void* settings);

    // GigE Vision
    void sigApplyForceIP(QString address, QString subnet, quint64 key, bool isApplied);
    void sigForceIPCheckStateChanged(bool isOn, QString address, QString subnet);
    void sigLogFrameDropsStateChanged(bool isOn);
    void sigHeartbeatTimeoutValueChanged(int milliseconds);
    void sigMulticast(bool isOn, QString address, QString port, bool isApplied);

    // USB3 Vision
    void sigClearHalt(QString identifier);
    void sigSetHalt(QString identifier);
    void sigGetHaltStatus(QString identifier);
    void sigForceReconnection();

protected:
    void showEvent(QShowEvent* event) override;

private:
    struct Impl;
    const std::unique_ptr<Impl> m_impl;
};
