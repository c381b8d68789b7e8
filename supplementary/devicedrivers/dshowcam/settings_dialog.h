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

/// Shows a camera's settings on two pages.
class SettingsDialog : public QDialog {
public:
    SettingsDialog(const DeviceDriver::Host& host, const DirectShowConfig& config, QWidget* parent);

    /// Lists the devices. `chosen` is the camera's device, if it is connected. `used` is the device that the
    /// camera has opened, or null.
    void showDevices(const std::vector<CaptureDevice>& devices, std::optional<std::size_t> chosen,
                     const DeviceLocation* used);
    void showFrameSize(const FrameFormat& format);
    /// Selects the pixel type of a gray device. For other devices, selects the type chosen by the user.
    void proposePixelType();
    bool isDeviceGray() const { return m_grayType.has_value(); }
    /// Sets what the buttons "Configure Video Source" and "Configure Capture Pin" do. Both are disabled while
    /// another device is selected.
    void allowSourceDialogs(const std::function<void()>& configureSource,
                            const std::function<void()>& configurePin);
    /// Disables the settings that can't be changed while the camera is being recorded.
    void lockFormat();

    void accept() override;
    void apply(DirectShowConfig& config) const;
    /// Returns the selected device if it differs from the one selected at first.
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
