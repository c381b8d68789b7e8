#pragma once

#include "supplementary/devicedrivers/genicam/genicam_camera_manager.h"

#include <utility>

class IPCtrl;
class NumberField;
class QCheckBox;
class QComboBox;
class QFormLayout;
class QGroupBox;
class QLabel;
class QPushButton;

/// The GigE Vision settings on a camera's settings page. The signals are emitted while a control is
/// processing an event, so the page must not be deleted during them.
class GigeOptions : public QObject {
    Q_OBJECT

public:
    GigeOptions(GenicamCameraManager& manager, const GigeConfig& config);
    /// Discards changes that haven't been applied.
    ~GigeOptions() override;

    void addConnection(QFormLayout& form);
    // These two groups are only used for existing devices, not when choosing the camera of a new one.
    QGroupBox* makeMulticastGroup();
    QGroupBox* makeForceIpGroup();
    void addMiscellaneous(QFormLayout& form);

    /// Returns the settings that the controls show, except for addresses and ports that haven't been applied.
    const GigeConfig& config() const { return m_config; }
    /// Shows `config`. Addresses that the user is editing stay the same.
    void show(const GigeConfig& config);
    void setCameraLive(bool isLive);
    /// Called when the page shows a camera. Shows a hint if its IP address isn't the one that was to be
    /// forced.
    void onCameraShown(const GenicamCamera* camera, const QString& address);

    bool isMulticastOn() const;
    bool isIpForced() const;
    /// Returns the address and the port.
    std::pair<QString, QString> multicast() const;
    /// Returns the address and the subnet mask.
    std::pair<QString, QString> forcedIp() const;

signals:
    /// The access mode or the packet size has changed.
    void connectionChanged(bool isOtherAccess);
    void multicastChanged(bool isOn, QString address, QString port, bool isApplied);
    void forceIpSwitchedOff(QString address, QString subnet);
    void forceIpApplied(QString address, QString subnet);
    void heartbeatChanged(int milliseconds);
    void logFrameDropsChanged(bool isOn);

private:
    /// A group with a checkbox and two fields. The fields take effect only when the user clicks "Apply".
    struct NetworkGroup {
        QGroupBox* box = nullptr;
        QCheckBox* isOn = nullptr;
        QPushButton* apply = nullptr;
        QLabel* hint = nullptr;
        IPCtrl* address = nullptr;
        bool isEdited = false;
    };

    QFormLayout* makeGroup(NetworkGroup& group, const QString& title, const QString& toolTip);
    void setEdited(NetworkGroup& group, bool isEdited);
    void onNetworkEdited(NetworkGroup& group, const char* hint);
    /// Returns false and shows `problem` if the fields are incomplete.
    bool beginApplying(NetworkGroup& group, bool isComplete, const char* problem);
    void updateEnabled();

    GenicamCameraManager& m_manager;
    GigeConfig m_config;
    bool m_isLive = false;

    QComboBox* m_access = nullptr;
    QComboBox* m_packetSize = nullptr;
    NetworkGroup m_multicast, m_forceIp;
    NumberField* m_port = nullptr;
    IPCtrl* m_subnet = nullptr;
    NumberField* m_heartbeat = nullptr;
    QCheckBox* m_logFrameDrops = nullptr;
};
