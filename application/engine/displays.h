#pragma once

#include "application/engine/cameras/frame_source.h"

#include <QObject>

#include <memory>
#include <set>
#include <vector>

namespace Ostrel {

/// Shows one camera's picture in one window.
class CameraDisplay : public NotifyCameraFrame {
public:
    /// Returns false while the display is hidden. Only displays that are shown receive frames.
    virtual bool isShown() const = 0;
    /// Ignores all frames until the display is shown again or another operation of the camera starts.
    virtual void blockFrames() = 0;
    /// Reports the number of frames of the camera that have been recorded. Called on the main thread.
    virtual void onRecordStatus(CameraKey camera, std::uint64_t frames) = 0;

protected:
    ~CameraDisplay() = default;
};

/// What the engine needs to know about the windows: which cameras they show or select, and which displays
/// receive a camera's frames.
///
/// The engine uses Qt Core only, so the program installs an implementation before it creates the managers.
/// Tests install their own. This base class is used if none is installed, and behaves as if there were no
/// windows. Main thread only.
class Displays : public QObject {
    Q_OBJECT

public:
    static Displays& instance();
    /// Null restores the base class.
    static void install(std::unique_ptr<Displays> displays);

    /// Returns the cameras selected in the control window.
    virtual std::set<CameraKey> selectedCameras();
    /// Returns the cameras visible in any window.
    virtual std::set<CameraKey> visibleCameras();
    /// Returns the displays of the camera in all windows, both shown and hidden.
    virtual std::vector<CameraDisplay*> displaysOf(CameraKey camera);
    /// Adds the camera's displays that are shown as receivers of `source`.
    void showFrames(CameraKey camera, FrameSource& source);
    /// Makes every camera of the current perspective visible in the control window.
    virtual void showAllCameras();

signals:
    void sigVisibleCamerasChanged();
};

} // namespace Ostrel
