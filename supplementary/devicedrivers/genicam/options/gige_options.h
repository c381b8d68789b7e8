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

/// The transport's settings of a GigE Vision camera, on the page. The signals come from within the
/// controls.
class GigeOptions : public QObject {
    Q_OBJECT

public:
    GigeOptions(GenicamCameraManager& manager, const GigeConfig& config);
    /// What was typed and not applied is gone with it.
    ~GigeOptions() override;

    void addConnection(QFormLayout& form);
    // For the camera in use.
    QGroupBox* makeMulticastGroup();
    QGroupBox* makeForceIpGroup();
    void addMiscellaneous(QFormLayout& form);

    /// What the controls show, where they count at once.
    const GigeConfig& config() const { return m_config; }
    /// An address that is being edited stays.
    void show(const GigeConfig& config);
    void setCameraLive(bool isLive);
    /// Tells when its address isn't the one that was to be forced.
    void onCameraShown(const GenicamCamera* camera, const QString& address);

    bool isMulticastOn() const;
    bool isIpForced() const;
    /// Address and port
    std::pair<QString, QString> multicast() const;
    /// Address and subnet
    std::pair<QString, QString> forcedIp() const;

signals:
    /// Its access or its packets.
    void connectionChanged(bool isOtherAccess);
    void multicastChanged(bool isOn, QString address, QString port, bool isApplied);
    void forceIpSwitchedOff(QString address, QString subnet);
    void forceIpApplied(QString address, QString subnet);
    void heartbeatChanged(int milliseconds);
    void logFrameDropsChanged(bool isOn);

private:
    /// A switch for two fields, which count once they are applied.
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
    /// False: the hint says what is missing.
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
