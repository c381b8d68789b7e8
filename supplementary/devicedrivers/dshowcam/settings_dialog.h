#pragma once

#include "supplementary/devicedrivers/common/host.h"
#include "supplementary/devicedrivers/dshowcam/direct_show_config.h"
#include "supplementary/devicedrivers/dshowcam/pixel_type.h"

#include <QDialog>

#include <functional>
#include <optional>
#include <vector>

class QCheckBox;
class QComboBox;
class QLabel;
class QLineEdit;
class QPushButton;

namespace DirectShow {

/// A camera's settings, on two pages.
class SettingsDialog : public QDialog {
public:
    SettingsDialog(const DeviceDriver::Host& host, const DirectShowConfig& config, QWidget* parent);

    /// `chosen` is the camera's own, if it is there, and `used` the one that it holds.
    void showDevices(const std::vector<CaptureDevice>& devices, std::optional<std::size_t> chosen,
                     const DeviceLocation* used);
    void showFrameSize(const FrameFormat& format);
    /// A gray device's own; else what the user wants.
    void proposePixelType();
    bool isDeviceGray() const { return m_grayType.has_value(); }
    /// What the two buttons do, as long as no other device is chosen.
    void allowSourceDialogs(const std::function<void()>& configureSource,
                            const std::function<void()>& configurePin);
    /// While the camera is recorded.
    void lockFormat();

    void accept() override;
    void apply(DirectShowConfig& config) const;
    /// Another than at first.
    std::optional<std::size_t> chosenDevice() const;

private:
    QWidget* createGeneralPage(const DirectShowConfig& config);
    QWidget* createPortPage(const DirectShowConfig& config);
    void enableSourceDialogs();
    void readGrayType();
    void guarded(const std::function<void()>& action);

    const DeviceDriver::Host& m_host;
    std::vector<CaptureDevice> m_devices;
    std::optional<std::int32_t> m_grayType;
    int m_wantedType;
    int m_firstDevice = -1;
    bool m_hasSourceDialogs = false;
    bool m_isFormatLocked = false;

    QComboBox* m_device;
    QLabel* m_frameSize;
    QPushButton* m_configureSource;
    QPushButton* m_configurePin;
    QComboBox* m_rotation;
    QLineEdit* m_timeout;
    QComboBox* m_pixelType;
    QCheckBox* m_showsErrors;
    QCheckBox* m_restarts;
    QCheckBox* m_discardsZeros;

    QCheckBox* m_sendsText;
    QLineEdit* m_text;
    QComboBox* m_baudRate;
    QLineEdit* m_port;
};

} // namespace DirectShow
