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

/// Lets the user change a device's settings. Changes take effect immediately. If the host isn't showing the
/// device's pictures, the dialog shows them.
class VideoSourceDialog : public QDialog {
public:
    /// Executes a request while the device isn't streaming. The request returns 0 or an error number.
    using SignalChange = std::function<void(const std::function<int()>&)>;

    /// Stores the user's changes in `settings`. Without `change`, the signal of a frame grabber can't be
    /// changed.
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
    /// Updates all controls, because changing one of them may change or lock others.
    void refresh();

    const DeviceDriver::Host& m_host;
    const VideoNode& m_node;
    SourceSettings& m_settings;
    const SignalChange m_change;
    // Null if the device doesn't have them
    QComboBox* m_input = nullptr;
    QComboBox* m_standard = nullptr;
    QLabel* m_timings = nullptr;
    std::vector<Control> m_controls;
    LivePicture* m_picture = nullptr;
};

} // namespace DirectShow
