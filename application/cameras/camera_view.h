#pragma once

#include "application/cameras/camera_view_settings.h"
#include "common/common_qt/video_viewer.h"

namespace Ostrel {

class WindowCameras;

/// A camera's picture with everything that the user can choose about it (`CameraViewSettings`).
///
/// To change a setting, call `set`. This applies and saves the new value, and the bars around the picture
/// follow `sigSettingsChanged`.
class CameraView : public CommonQt::VideoViewer {
    Q_OBJECT

public:
    CameraView(CameraKey camera, const WindowCameras& cameras);

    const CameraViewSettings& settings() const { return m_settings; }
    void setSettings(CameraViewSettings settings);
    template <typename Value>
    void set(Value CameraViewSettings::*field, const Value& value) {
        CameraViewSettings settings = m_settings;
        settings.*field = value;
        setSettings(settings);
    }

    /// Returns true if the display mode shows pictures, not a table or chart.
    bool showsPictures() const;
    /// Returns true if the display mode shows pictures and they aren't fitted to the view.
    bool canZoom() const;
    // These two zoom by the factor set in the program's settings. They do nothing if `canZoom` returns false.
    void zoomIn();
    void zoomOut();
    void resetZoom();

    void copyToClipboard();

signals:
    void sigSettingsChanged();

private:
    CameraView(CameraKey camera, const WindowCameras& cameras, const CameraViewSettings& settings);
    void apply();
    void zoomBy(double factor);
    void onFitChanged(bool fit);

    const CameraKey m_camera;
    const WindowCameras& m_cameras;
    CameraViewSettings m_settings;
};

} // namespace Ostrel
