#pragma once

#include "supplementary/devicedrivers/common/host.h"
#include "supplementary/devicedrivers/rtspcam/camera_config.h"

#include <QDialog>

class QCheckBox;
class QLineEdit;
class QSpinBox;

/// Edits a camera's settings. Saves the password in the password store.
class ConfigurationDialog : public QDialog {
    Q_OBJECT
public:
    ConfigurationDialog(const DeviceDriver::Host& host, const IpCameraConfig& config, QWidget* parent);

    const IpCameraConfig& config() const { return m_config; }

private slots:
    void acceptSettings();

private:
    void useInput();
    QSpinBox* createNumber(const char* name, int value, int minValue, int maxValue);

    const DeviceDriver::Host& m_host;
    IpCameraConfig m_config;
    QLineEdit* m_url;
    QLineEdit* m_password;
    QSpinBox* m_timeout;
    QLineEdit* m_imageBufferSize;
    QCheckBox* m_allKeyFrames;
    QSpinBox* m_cachedFrames;
    // Null if the host detects the size itself.
    QSpinBox* m_width = nullptr;
    QSpinBox* m_height = nullptr;
};
