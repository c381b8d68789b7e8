#pragma once

#include "application/engine/displays.h"
#include "application/engine/operation.h"
#include "application/engine/recording_info.h"

#include <QFrame>

#include <memory>
#include <optional>

namespace Ostrel {

class CameraView;
class VideoArea;

/// Shows one camera's picture, live or from a recording, with a bar above and one below. The video area
/// creates one for each of its cameras.
///
/// While the window is shown, it receives the camera's frames. It registers with a source that is already
/// running when it appears, and the engine registers it with sources that start later
/// (`Displays::showFrames`).
class CameraWindow : public QFrame, public CameraDisplay {
    Q_OBJECT

public:
    /// Creates a hidden window. Throws if there is no such camera.
    CameraWindow(CameraKey camera, VideoArea* area);
    ~CameraWindow() override;

    CameraKey cameraKey() const;
    CameraView& view() const;
    /// Returns the time of the displayed frame.
    std::optional<Common::Timestamp> displayedTimestamp() const;

    /// Shows `frame` after applying the camera's conversion, or no picture if it is null. Unless `force` is
    /// true, a frame with the same time as the previous one is ignored. A frame that has to be decoded first
    /// appears later, unless another one is set in the meantime.
    void setFrame(const Common::FrameHandle& frame, bool force);
    void clearFrame() { setFrame({}, false); }
    /// Removes the picture, but remembers the time of the last frame. If `resetView` is true, also scrolls to
    /// the origin.
    void clearDisplay(bool resetView);

    /// Lets the user choose the background color of this picture or, if `forAll` is true, of all pictures in
    /// the video window.
    void chooseBackgroundColor(bool forAll);

    /// Called when another recording is opened for review. The key is empty if none is open.
    void setActiveRecording(const RecordingKey& recording);

    /// Showing the window also connects its signals, and hiding it disconnects them.
    void connectSignals();
    void disconnectSignals();

    // Called by the video area

    void onStartOperation(Operation operation, CameraKey camera);
    void onStopOperation(Operation operation, CameraKey camera);

    // CameraDisplay

    bool notifyFrame(CameraFrame::Handle frame) override;
    bool isShown() const override;
    void blockFrames() override;
    void onRecordStatus(CameraKey camera, std::uint64_t frames) override;

signals:
    /// Emitted when the user steps to another frame of the recording.
    void sigTimeChosen(Common::Timestamp time);
    /// Emitted for each frame that is shown, after applying the camera's conversion.
    void sigFrameReceived(Ostrel::CameraKey camera, Common::FrameHandle frame, Ostrel::Operation operation);
    /// Wakes up the main thread when a frame is waiting for it. Emitted on any thread, mostly on the one that
    /// delivers the frames.
    void sigFrameReady(QPrivateSignal);
    /// Emitted on the decoder's thread.
    void sigDecoded(Common::FrameHandle picture, QPrivateSignal);

protected:
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;
    bool eventFilter(QObject* object, QEvent* event) override;

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
