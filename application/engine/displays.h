#pragma once

#include "application/engine/cameras/frame_source.h"

#include <QObject>

#include <memory>
#include <set>
#include <vector>

namespace Ostrel {

/// One camera's picture in one window.
class CameraDisplay : public NotifyCameraFrame {
public:
    /// False while it lies hidden; only shown ones are given frames.
    virtual bool isShown() const = 0;
    /// Takes no frame until it is shown anew.
    virtual void blockFrames() = 0;
    /// So many of the camera's frames are recorded. In the main thread.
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
    /// Null brings back the base.
    static void install(std::unique_ptr<Displays> displays);

    /// In the control window.
    virtual std::set<CameraKey> selectedCameras();
    /// Those that some window shows.
    virtual std::set<CameraKey> visibleCameras();
    /// The camera in every window that has it, shown or hidden.
    virtual std::vector<CameraDisplay*> displaysOf(CameraKey camera);
    /// Those that show the camera receive a new source's frames from now on.
    void showFrames(CameraKey camera, FrameSource& source);
    /// Makes every camera of the current perspective visible in the control window.
    virtual void showAllCameras();

signals:
    void sigVisibleCamerasChanged();
};

} // namespace Ostrel
