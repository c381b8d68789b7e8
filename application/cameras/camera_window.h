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
    /// Raises when there is no such camera. It starts hidden.
    CameraWindow(CameraKey camera, VideoArea* area);
    ~CameraWindow() override;

    CameraKey cameraKey() const;
    CameraView& view() const;
    /// The time of the frame that is shown.
    std::optional<Common::Timestamp> displayedTimestamp() const;

    /// Shows the frame, converted by the camera's conversion. Without `force` not when its time
    /// is that of the last one. Empty: none. One that has to be decoded appears when that is done,
    /// unless another has been set meanwhile.
    void setFrame(const Common::FrameHandle& frame, bool force);
    void clearFrame() { setFrame({}, false); }
    /// Without forgetting what was shown; `resetView` scrolls to the origin.
    void clearDisplay(bool resetView);

    /// Asks for it, for this picture or for all in the video window.
    void chooseBackgroundColor(bool forAll);

    /// Another recording is open for review; empty: none.
    void setActiveRecording(const RecordingKey& recording);

    /// Showing it connects it as well, and hiding it disconnects it.
    void connectSignals();
    void disconnectSignals();

    // From the video area

    void onStartOperation(Operation operation, CameraKey camera);
    void onStopOperation(Operation operation, CameraKey camera);

    // CameraDisplay

    bool notifyFrame(CameraFrame::Handle frame) override;
    bool isShown() const override;
    void blockFrames() override;
    void onRecordStatus(CameraKey camera, std::uint64_t frames) override;

signals:
    /// The user has stepped to another frame of the recording.
    void sigTimeChosen(Common::Timestamp time);
    /// Every frame that is shown, as the camera's conversion has made it.
    void sigFrameReceived(Ostrel::CameraKey camera, Common::FrameHandle frame, Ostrel::Operation operation);
    /// Emitted by whoever delivers the frames.
    void sigFrameReady(QPrivateSignal);
    /// Emitted by the decoder.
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
