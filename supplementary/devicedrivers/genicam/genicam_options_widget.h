#pragma once

#include <QWidget>

#include <cstdint>
#include <memory>

class GenicamCameraManager;

/// The settings of a driver's camera: which one it is, its transport and its features. The driver
/// connects the signals to the camera's manager, whose answers to them may delete the page.
class GenICamOptionsWidget : public QWidget {
    Q_OBJECT

public:
    /// Opens on the tab that was chosen last. With `selectionOnly` it chooses the camera of a new device, and
    /// connects the first free one.
    GenICamOptionsWidget(std::shared_ptr<GenicamCameraManager> manager, bool selectionOnly, bool cameraLive);
    ~GenICamOptionsWidget() override;

    /// "None", or its name, with "(selected)", "(in use)" or "(disconnected)".
    QString selectedCameraText() const;
    /// Empty: none.
    QString selectedCamera() const;
    // False: they are off.
    bool forceIpRequest(QString& address, QString& subnet, std::uint64_t& deviceKey) const;
    bool multicastRequest(QString& address, QString& port) const;

signals:
    /// `settings` is the transport's part of the configuration block.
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
