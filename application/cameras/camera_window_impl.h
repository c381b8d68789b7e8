#pragma once

#include "application/cameras/camera_status_bar_bottom.h"
#include "application/cameras/camera_status_bar_top.h"
#include "application/cameras/camera_view.h"
#include "application/cameras/camera_window.h"
#include "application/cameras/display_conversion.h"
#include "application/cameras/display_queue.h"
#include "application/cameras/display_rate.h"
#include "application/cameras/picture_decoder.h"
#include "application/engine/settings.h"
#include "application/widgets/connections.h"
#include "application/widgets/window_cameras.h"

#include <QElapsedTimer>
#include <QTimer>

namespace Ostrel {

/// The parts of a camera window, and a frame's path to the screen.
///
/// Frames arrive on the thread of the acquisition or review. `queue` passes them to the main thread, where
/// `conversion` applies the steps of the camera's conversion and `view` draws the result. Compressed frames
/// of a network camera pass through `decoder` before they reach `queue`. The frames of an export aren't
/// drawn: they only update the displayed progress.
///
/// Everything except `queue` and `decoder` is used on the main thread only.
struct CameraWindow::Impl {
    Impl(CameraWindow& owner, VideoArea& itsArea, const CameraHandle& itsCamera);

    CameraWindow& window;
    VideoArea& area;
    WindowCameras& cameras;
    const CameraHandle camera;
    const CameraKey key;
    Connections connections;

    // Owned by the window.
    CameraStatusBarTop* const topBar;
    CameraView* const view;
    /// Of the same frames, below the picture.
    CommonQt::VideoViewer* const histogram;
    CameraStatusBarBottom* const bottomBar;

    // Its frames: camera_window.cpp

    DisplayQueue queue;
    /// Of what comes from the decoder, if it is needed.
    DisplayConversion conversion;
    /// Chosen, but not decoded yet.
    Common::FrameHandle frameBeingDecoded;
    bool takesFrames = false;
    DisplayRate displayRate;
    /// Of the last frame that came to be shown.
    std::optional<Common::Timestamp> lastTime;
    std::optional<std::uint64_t> framesRecorded;
    /// Of the one under review; null: none.
    boost::shared_ptr<RecordingInfo> recording;
    std::optional<Common::Timestamp> recordingStart;
    bool isExporting = false;
    Common::FrameHandle frameBeforeExport;

    void stopFrames();
    void setTakesFrames(bool takes);
    /// Nothing is decoded for a window that nobody sees.
    void updateSeen();
    /// On any thread; false when it is to be offered again.
    bool offer(const CameraFrame::Handle& frame);
    void onFrameReady();
    /// Both viewers; null: only the message.
    void display(const Common::FrameHandle& frame);
    void setMessage(const QString& text);
    /// Why the camera shows nothing, if it says so: the bar above has no room for that.
    void showMissingFrameReason();
    void onDecoded(const Common::FrameHandle& picture);
    /// False for one that was shown before, or that the conversion takes away.
    bool showFrame(const Common::FrameHandle& frame, bool force);
    void startExport();
    void showExportProgress(std::uint64_t frameNumber);
    void endExport();
    void onCameraChanged();
    void refreshConversion();
    void onConversionChanged(const Common::Conversion::Sequence& steps);

    // What stands around them: camera_window_controls.cpp

    QElapsedTimer sinceRefresh;
    /// Makes up for a refresh that was left out.
    QTimer lateRefresh;
    boost::optional<QPointF> cursorPoint;
    boost::optional<QPoint> histogramPoint;

    void connectControls();
    /// The border, which tells whether the camera is selected.
    void updateFrame();
    /// Which bars are shown, and what they tell.
    void updateBars();
    /// With them goes how many of the live frames are shown, as that follows the camera's rate.
    void refreshBars();
    QString status() const;
    QString timestamp(const Common::FrameHandle& frame) const;
    QString position(const Common::FrameHandle& frame) const;
    /// Of the recorded stream; 0: none is shown.
    std::uint64_t recordedFrameCount() const;
    void refreshPoint();

    void toggleSelection();
    void toggleFullScreen();
    /// Moves the time line to another frame of this camera.
    void stepTo(CameraStatusBarBottom::Step step);
    /// Of the stream, from 0.
    std::optional<std::uint64_t> enterFrameNumber() const;
    void showSettingsMenu();
    void showActionsMenu();
    std::vector<CameraView*> allViews() const;

    /// Ends before what its thread uses goes.
    PictureDecoder decoder;
};

} // namespace Ostrel
