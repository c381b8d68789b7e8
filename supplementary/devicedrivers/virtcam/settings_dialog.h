#pragma once

#include "supplementary/devicedrivers/common/host.h"
#include "supplementary/devicedrivers/virtcam/camera_config.h"

#include <QDialog>

#include <functional>
#include <vector>

class QComboBox;
class QLineEdit;
class QRadioButton;

namespace VirtualCamera {

/// Shows a camera's settings. If `readOnly` is true, they can't be changed.
class SettingsDialog : public QDialog {
public:
    SettingsDialog(const DeviceDriver::Host& host, const CameraConfig& config, bool readOnly,
                   QWidget* parent);

    /// `use` receives the changed settings. If it returns false, the dialog stays open.
    void onAccept(std::function<bool(const CameraConfig&)> use) { m_use = std::move(use); }
    void accept() override;

private:
    /// A number in the configuration, with its input field and the pixel formats that use it.
    struct NumberField {
        std::int32_t CameraConfig::*number;
        QLineEdit* edit;
        std::vector<int> pixelFormats;
    };

    QWidget* createSourceGroup();
    QWidget* createFormatGroup();
    QLineEdit* createNumber(int identifier, std::int32_t value, int digits);
    void browse();
    void enableFields();
    void proposeLayout();
    CameraConfig enteredConfig() const;

    const DeviceDriver::Host& m_host;
    CameraConfig m_config;
    const bool m_isReadOnly;
    std::function<bool(const CameraConfig&)> m_use;

    QLineEdit* m_path = nullptr;
    QRadioButton* m_useFileRate = nullptr;
    QRadioButton* m_useOwnRate = nullptr;
    QLineEdit* m_frameRate = nullptr;
    QComboBox* m_pixelFormat = nullptr;
    std::vector<NumberField> m_numbers;
};

} // namespace VirtualCamera
