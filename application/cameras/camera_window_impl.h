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
    /// Shows a histogram of the same frames, below the picture.
    CommonQt::VideoViewer* const histogram;
    CameraStatusBarBottom* const bottomBar;

    // Frames (camera_window.cpp)

    DisplayQueue queue;
    /// Applies all steps that `decoder` doesn't apply.
    DisplayConversion conversion;
    /// The frame passed to `setFrame`, until it is decoded.
    Common::FrameHandle frameBeingDecoded;
    bool takesFrames = false;
    DisplayRate displayRate;
    /// Time of the last frame passed to `showFrame`.
    std::optional<Common::Timestamp> lastTime;
    std::optional<std::uint64_t> framesRecorded;
    /// The recording under review, or null.
    boost::shared_ptr<RecordingInfo> recording;
    std::optional<Common::Timestamp> recordingStart;
    bool isExporting = false;
    Common::FrameHandle frameBeforeExport;

    void stopFrames();
    void setTakesFrames(bool takes);
    /// Pauses the decoder while the pictures aren't visible.
    void updateSeen();
    /// Thread-safe. Returns false if the frame must be offered again.
    bool offer(const CameraFrame::Handle& frame);
    void onFrameReady();
    /// Shows `frame` in both viewers. If it is null, only the message is visible.
    void display(const Common::FrameHandle& frame);
    void setMessage(const QString& text);
    /// Shows why the camera delivers no frames, if this is known. The bar above the picture doesn't have
    /// enough space for long messages.
    void showMissingFrameReason();
    void onDecoded(const Common::FrameHandle& picture);
    /// Returns false if the frame has already been shown, or if the conversion returns no frame.
    bool showFrame(const Common::FrameHandle& frame, bool force);
    void startExport();
    void showExportProgress(std::uint64_t frameNumber);
    void endExport();
    void onCameraChanged();
    void refreshConversion();
    void onConversionChanged(const Common::Conversion::Sequence& steps);

    // Bars and menus around the picture (camera_window_controls.cpp)

    QElapsedTimer sinceRefresh;
    /// Refreshes the bars later if the last refresh was too recent.
    QTimer lateRefresh;
    boost::optional<QPointF> cursorPoint;
    boost::optional<QPoint> histogramPoint;

    void connectControls();
    /// Updates the border, which shows whether the camera is selected.
    void updateFrame();
    /// Updates which bars are visible, and their contents.
    void updateBars();
    /// Updates the contents of the bars, and how many live frames are shown, because this depends on the
    /// camera's current frame rate.
    void refreshBars();
    QString status() const;
    QString timestamp(const Common::FrameHandle& frame) const;
    QString position(const Common::FrameHandle& frame) const;
    /// Returns the number of frames in the recorded stream, or 0 if no recording is shown.
    std::uint64_t recordedFrameCount() const;
    void refreshPoint();

    void toggleSelection();
    void toggleFullScreen();
    /// Moves the time line to another frame of this camera.
    void stepTo(CameraStatusBarBottom::Step step);
    /// Lets the user enter a frame number. Returns the frame's index in the stream, starting at 0, or nothing
    /// if the user cancels or enters an invalid number.
    std::optional<std::uint64_t> enterFrameNumber() const;
    void showSettingsMenu();
    void showActionsMenu();
    std::vector<CameraView*> allViews() const;

    /// Must be the last member, because its destructor ends a thread that uses the others.
    PictureDecoder decoder;
};

} // namespace Ostrel
