#pragma once

#include "supplementary/devicedrivers/common/host.h"
#include "supplementary/devicedrivers/dshowcam/capture_source.h"

#include <QDialog>

#include <functional>
#include <vector>

#include <linux/videodev2.h>

class QComboBox;
class QFormLayout;
class QLabel;

namespace DirectShow {

class LivePicture;

/// All that a device lets be set about its pictures. It acts at once, and shows here when the host has
/// stopped the pictures.
class VideoSourceDialog : public QDialog {
public:
    /// Carries out a request, which answers 0 or an error's number, while the device doesn't stream.
    using SignalChange = std::function<void(const std::function<int()>&)>;

    /// Notes in `settings` what the user sets. Without `change` a grabber's signal can't be chosen.
    VideoSourceDialog(const DeviceDriver::Host& host, CaptureSource& source, SourceSettings& settings,
                      const SignalChange& change, QWidget* parent);

private:
    struct Control {
        std::uint32_t id;
        QWidget* editor;
        std::function<void(int)> show;
    };

    void addSignal(QFormLayout& form);
    QComboBox* addList(QFormLayout& form, const char* label, const std::function<int(int)>& choose);
    void addDetection(QFormLayout& form);
    void addControls(QFormLayout& form);
    Control createControl(const v4l2_queryctrl& control);
    Control createNumber(const v4l2_queryctrl& control);
    Control createList(const v4l2_queryctrl& control);

    void showSignal();
    void changeSignal(const std::function<int()>& request);
    void set(std::uint32_t id, int value);
    /// One may change or lock others.
    void refresh();

    const DeviceDriver::Host& m_host;
    const VideoNode& m_node;
    SourceSettings& m_settings;
    const SignalChange m_change;
    // Null for what the device doesn't have
    QComboBox* m_input = nullptr;
    QComboBox* m_standard = nullptr;
    QLabel* m_timings = nullptr;
    std::vector<Control> m_controls;
    LivePicture* m_picture = nullptr;
};

} // namespace DirectShow
