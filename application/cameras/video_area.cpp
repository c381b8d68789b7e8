/*
 * Lays out the camera windows of one application window as tiles on a black page and, for an open
 * recording, fetches the frames that they show. Changes of the cameras, the perspective, the
 * visible set and the user's order end in tile(), which places the windows and asks showFrames()
 * for pictures of those that newly appear. The shared state is the map of windows and
 * `reviewTime`: without a time, no frame is read. A running operation supplies the frames itself,
 * so reads mostly wait for the idle state. Signals of the engine arrive only between
 * connectSignals() and disconnectSignals().
 */
#include "application/cameras/video_area.h"

#include "application/cameras/camera_view.h"
#include "application/cameras/camera_window.h"
#include "application/cameras/frame_retriever.h"
#include "application/engine/application.h"
#include "application/engine/cameras/camera_manager.h"
#include "application/engine/library/recordings_manager.h"
#include "application/engine/operation_manager.h"
#include "application/engine/questions.h"
#include "application/engine/settings.h"
#include "application/widgets/connections.h"
#include "application/widgets/help_filter.h"
#include "application/widgets/window_cameras.h"
#include "application/widgets/window_keys.h"
#include "common/system/raise.h"

#include <QPainter>

#include <algorithm>
#include <cmath>

namespace Ostrel {

namespace {
constexpr int usualSpacing = 2;
}

struct VideoArea::Impl {
    Impl(VideoArea& owner, WindowCameras& itsCameras) : area(owner), cameras(itsCameras) {}

    VideoArea& area;
    WindowCameras& cameras;
    // Holds hidden windows, too. The windows are children of the area, which owns them as their Qt
    // parent, so an entry that is erased here also needs its window deleted.
    std::map<CameraKey, CameraWindow*> cameraWindows;
    int spacing = usualSpacing;
    /// Time of the displayed frames of the recording. Not set while no recording is open.
    std::optional<Common::Timestamp> reviewTime;
    // The window is looked up when the frame arrives, so a frame for a camera that has been
    // removed since the request is dropped.
    FrameRetriever retriever{[this](CameraKey camera, const Common::FrameHandle& frame) {
        if (CameraWindow* cameraWindow = area.cameraWindow(camera))
            cameraWindow->setFrame(frame, true);
    }};
    Connections connections;
    /// True if the program's settings fit all pictures into their windows.
    bool isFitted = theApplication->settings().AutoFit;

    // The pictures

    void applySettings();
    /// Creates the keyboard shortcuts that change all pictures.
    void addPictureKeys();

    /// Creates the windows of the current perspective's cameras, and deletes those of other cameras.
    void onCameraMapChanged();
    void createCameraWindow(CameraKey key);
    std::vector<CameraWindow*> visibleWindows() const;
    /// Arranges the visible camera windows in tiles of equal size. Windows that stay visible are only moved,
    /// because hiding one stops its camera's acquisition.
    void tile();

    // Frames of the recording under review

    void onActiveRecordingChanged(const RecordingKey& recording);
    void onStopOperation(Operation operation, CameraKey camera);
    /// Reads and shows the recording's frames at `reviewTime`. Must not be called for cameras in use, because
    /// they get their frames from the running operation.
    void showFrames(const std::set<CameraKey>& keys);
    static bool isIdle() { return theApplication->operationManager()->isIdle(0); }
};

// `cameras` is dereferenced at once and kept as a reference, so it must not be null and must
// outlive the area.
VideoArea::VideoArea(WindowCameras* cameras) : m_impl(new Impl(*this, *cameras)) {
    HelpFilter::addHelp(this, "Video Viewer");
    setToolTip("Video Area");
    // Qt no longer clears the background before painting, so paintEvent() has to fill the whole
    // rectangle, including the gaps between the tiles.
    setAttribute(Qt::WA_OpaquePaintEvent);
    m_impl->addPictureKeys();
    // Before the application is initialized there are no cameras to ask for. The windows are then
    // created by the first camera map or perspective signal after connectSignals().
    if (theApplication->isInitialized())
        m_impl->onCameraMapChanged();
}

// Defined here because the unique_ptr can only delete Impl where its definition is known.
VideoArea::~VideoArea() = default;

void VideoArea::connectSignals() {
    Connections& connections = m_impl->connections;
    // A second call would otherwise connect everything twice, and each signal would then be
    // handled twice.
    if (!connections.isEmpty())
        return;
    const auto onCameraMapChanged = [this] { m_impl->onCameraMapChanged(); };
    const auto tile = [this] { m_impl->tile(); };
    const CameraManager* manager = theApplication->cameraManager();
    const WindowCameras* cameras = &m_impl->cameras;
    connections += connect(theApplication.get(), &Application::sigSettingsChanged, this,
                           [this] { m_impl->applySettings(); });
    connections +=
        connect(theApplication.get(), &Application::sigPerspectiveChanged, this, onCameraMapChanged);
    connections += connect(manager, &CameraManager::sigCameraMapChanged, this, onCameraMapChanged);
    connections += connect(manager, &CameraManager::sigReviewCameraMapChanged, this, onCameraMapChanged);
    // Neither change creates or deletes a window, so arranging the existing ones again is enough.
    connections += connect(cameras, &WindowCameras::sigVisibleCameraSetChanged, this, tile);
    connections += connect(cameras, &WindowCameras::sigCameraOrderChanged, this, tile);

    // Queued, so that the operation manager has finished its own work.
    const OperationManager* operations = theApplication->operationManager();
    connections += connect(
        operations, &OperationManager::sigStartOperation, this,
        [this](Operation operation, CameraKey camera) {
            // Each window is told about the operations of all cameras, and gets the camera's key
            // to tell whether it is concerned.
            for (const auto& [key, cameraWindow] : m_impl->cameraWindows)
                cameraWindow->onStartOperation(operation, camera);
        },
        Qt::QueuedConnection);
    connections += connect(
        operations, &OperationManager::sigStopOperation, this,
        [this](Operation operation, CameraKey camera) { m_impl->onStopOperation(operation, camera); },
        Qt::QueuedConnection);
    connections += connect(operations, &OperationManager::sigReviewConversionSequenceChanged, this,
                           [this](CameraKey camera) {
                               // The time hasn't changed, but the picture has to be read again to
                               // be shown with the new conversion.
                               if (m_impl->isIdle())
                                   m_impl->showFrames({camera});
                           });

    const RecordingsManager* recordings = theApplication->recordingsManager();
    connections +=
        connect(recordings, &RecordingsManager::sigActiveRecordingChanged, this,
                [this](const RecordingKey& recording) { m_impl->onActiveRecordingChanged(recording); });

    for (const auto& [key, cameraWindow] : m_impl->cameraWindows)
        cameraWindow->connectSignals();
}

void VideoArea::disconnectSignals() {
    // Empties the list that connectSignals() tests, so that the area can be connected again later.
    m_impl->connections.clear();
    for (const auto& [key, cameraWindow] : m_impl->cameraWindows)
        cameraWindow->disconnectSignals();
}

WindowCameras* VideoArea::cameras() const {
    return &m_impl->cameras;
}

CameraWindow* VideoArea::cameraWindow(CameraKey camera) const {
    const auto found = m_impl->cameraWindows.find(camera);
    return found == m_impl->cameraWindows.end() ? nullptr : found->second;
}

// Returns a copy, so that a caller's loop isn't disturbed when cameras come and go. The windows
// still belong to the area.
std::map<CameraKey, CameraWindow*> VideoArea::cameraWindows() const {
    return m_impl->cameraWindows;
}

// The pictures

void VideoArea::setWindowSpacing(int spacing) {
    // Zero is kept and lets the pictures touch.
    m_impl->spacing = spacing < 0 ? usualSpacing : spacing;
    m_impl->tile();
}

void VideoArea::Impl::applySettings() {
    const bool fit = theApplication->settings().AutoFit;
    // Stores the new value and compares the old one. The signal comes for any changed setting, and
    // passing the value on each time would overwrite what the user has chosen for single pictures.
    if (std::exchange(isFitted, fit) == fit)
        return;
    for (const auto& [key, cameraWindow] : cameraWindows)
        cameraWindow->view().set(&CameraViewSettings::autoFit, fit);
}

void VideoArea::Impl::addPictureKeys() {
    // The loop runs when the keys are pressed, not when they are added, so it also reaches windows
    // that are created later.
    const auto add = [this](const QString& keys, auto change) {
        onKeys(keys, &area, &area, [this, change] {
            for (const auto& [key, cameraWindow] : cameraWindows)
                change(cameraWindow->view());
        });
    };
    add("Ctrl+Plus", [](CameraView& view) { view.zoomIn(); });
    add("Ctrl+Minus", [](CameraView& view) { view.zoomOut(); });
    add("Ctrl+N", [](CameraView& view) { view.resetZoom(); });
    add("Ctrl+U", [](CameraView& view) {
        view.set(&CameraViewSettings::cursorMode, unsigned(CameraViewSettings::Scroll));
    });
    add("Ctrl+I", [](CameraView& view) {
        view.set(&CameraViewSettings::cursorMode, unsigned(CameraViewSettings::ZoomSelect));
    });
    // Only the first window in the map opens the choice, so that the user is asked once and not
    // once per camera.
    onKeys("Ctrl+B", &area, &area, [this] {
        if (!cameraWindows.empty())
            cameraWindows.begin()->second->chooseBackgroundColor(true);
    });
}

void VideoArea::onEscape() {
    // Escape does one thing at a time: the first press leaves full screen, and only a further one
    // brings back the bars.
    if (m_impl->cameras.fullScreenCamera() != 0) {
        m_impl->cameras.setFullScreen(0);
        return;
    }
    for (const auto& [key, cameraWindow] : m_impl->cameraWindows)
        cameraWindow->view().set(&CameraViewSettings::statusBars, true);
}

void VideoArea::Impl::onCameraMapChanged() {
    const auto present = theApplication->cameraManager()->cameras(theApplication->isReviewPerspective());
    // The entry goes at once, so that no lookup finds the window any more, but the window itself
    // is deleted only when control is back in the event loop. It may still be handling an event
    // that led here.
    std::erase_if(cameraWindows, [&](const auto& entry) {
        const bool isRemoved = !present.contains(entry.first);
        if (isRemoved) {
            entry.second->hide();
            entry.second->deleteLater();
        }
        return isRemoved;
    });
    for (const auto& [key, camera] : present)
        if (!cameraWindows.contains(key))
            createCameraWindow(key);
    // Needed even if no window was created or removed, because the perspective decides which order
    // applies.
    tile();
}

void VideoArea::Impl::createCameraWindow(CameraKey key) try {
    const WaitCursor wait;
    // If the constructor throws, nothing has been added to the map yet, and visibleWindows() skips
    // the camera.
    auto* cameraWindow = new CameraWindow(key, &area);
    cameraWindows[key] = cameraWindow;
    connect(cameraWindow, &CameraWindow::sigTimeChosen, &area, &VideoArea::sigTimeChosen);
    cameraWindow->connectSignals();
    // A recording can stay open while the live cameras are shown.
    if (theApplication->isReviewPerspective())
        cameraWindow->setActiveRecording(theApplication->recordingsManager()->activeRecordingKey());
} catch (const Common::GeneralException&) {
    // The camera has been removed in the meantime.
}

/// Returns the windows of the visible cameras in the user's order, followed by those that aren't in that
/// order.
std::vector<CameraWindow*> VideoArea::Impl::visibleWindows() const {
    // A copy, from which each key is erased once it has been taken. With the order 3, 1, 2 and the
    // visible cameras 1, 3, 4, the loop takes 3 and 1, skips 2, and leaves 4 for the end. A key
    // that occurs twice in the order is taken only once.
    std::set<CameraKey> visible = cameras.visibleCameras();
    std::vector<CameraWindow*> windows;
    // A visible camera may have no window, for example because it was removed while its window was
    // being created.
    const auto take = [&](CameraKey key) {
        if (const auto found = cameraWindows.find(key); found != cameraWindows.end())
            windows.push_back(found->second);
    };
    const bool isReview = theApplication->isReviewPerspective();
    for (const CameraKey key : isReview ? cameras.reviewCameraOrder() : cameras.cameraOrder())
        if (visible.erase(key) > 0)
            take(key);
    for (const CameraKey key : visible)
        take(key);
    return windows;
}

void VideoArea::Impl::tile() {
    const std::vector<CameraWindow*> tiles = visibleWindows();
    // Comes before the test for an empty list, so that the last window disappears, too, when no
    // camera is visible.
    for (const auto& [key, cameraWindow] : cameraWindows)
        if (!std::ranges::count(tiles, cameraWindow))
            cameraWindow->hide();
    if (tiles.empty())
        return;

    const int count = int(tiles.size());
    // The grid is as square as possible, with columns preferred to rows. Five windows give
    // ceil(2.24) = 3 columns and (5 + 2) / 3 = 2 rows, the last one with a free place.
    const int columns = int(std::ceil(std::sqrt(count)));
    const int rows = (count + columns - 1) / columns;
    // There is one gap more than there are tiles, because the gaps also run along the edges. With
    // 3 columns, a spacing of 2 and a width of 1000, a tile is (1000 - 8) / 3 = 330 pixels wide.
    // Pixels left over by the division stay black at the right and bottom.
    const QSize size((area.width() - (columns + 1) * spacing) / columns,
                     (area.height() - (rows + 1) * spacing) / rows);
    std::set<CameraKey> shown;
    for (int index = 0; index < count; ++index) {
        CameraWindow* tile = tiles[index];
        tile->setFixedSize(size);
        // Fills row by row. In the example, index 4 is in column 1 of row 1, so its left edge is
        // at 2 + 1 * 332 = 334.
        tile->move(spacing + index % columns * (size.width() + spacing),
                   spacing + index / columns * (size.height() + spacing));
        // isHidden() stays false for a shown window while only the area around it is invisible. So
        // switching pages doesn't make all windows count as new and read their frames again.
        if (tile->isHidden()) {
            tile->show();
            shown.insert(tile->cameraKey());
        }
    }
    // Windows that were already shown keep their frames, so resizing the area causes no reads.
    if (isIdle())
        showFrames(shown);
}

void VideoArea::paintEvent(QPaintEvent*) {
    QPainter(this).fillRect(rect(), Qt::black);
}

void VideoArea::resizeEvent(QResizeEvent*) {
    m_impl->tile();
}

void VideoArea::showEvent(QShowEvent*) {
    emit sigVisibilityChanged(true);
}

void VideoArea::hideEvent(QHideEvent*) {
    emit sigVisibilityChanged(false);
}

// Frames of the recording under review

void VideoArea::Impl::showFrames(const std::set<CameraKey>& keys) {
    // An open recording can have a time while the live cameras are shown. Their windows must not
    // get its frames.
    if (keys.empty() || !reviewTime || !theApplication->isReviewPerspective())
        return;
    retriever.retrieve(keys, *reviewTime);
}

void VideoArea::onFrameLocatorChanged(Common::Timestamp time) {
    // A time that isn't set differs from every time, so the first move always passes. During an
    // operation the time isn't stored either; the operation reports its own through
    // onReviewTimeChanged().
    if (time == m_impl->reviewTime || !m_impl->isIdle())
        return;
    m_impl->reviewTime = time;
    m_impl->showFrames(m_impl->cameras.visibleCameras());
}

void VideoArea::onReviewTimeChanged(Common::Timestamp time) {
    // Frames requested for an earlier time would otherwise replace those of the running review.
    m_impl->retriever.abandonReads();
    m_impl->reviewTime = time;
}

void VideoArea::Impl::onActiveRecordingChanged(const RecordingKey& recording) {
    if (!theApplication->isReviewPerspective())
        return;
    // The time and the pending reads go first, so that no frame of the previous recording gets
    // into a picture that has just been cleared.
    reviewTime.reset();
    retriever.abandonReads();
    for (const auto& [key, cameraWindow] : cameraWindows) {
        cameraWindow->clearFrame();
        cameraWindow->setActiveRecording(recording);
    }
    // Has to be set before the visible cameras change below, because tile() then reads the frames
    // of newly shown windows at this time. Without recording information it stays unset, and the
    // pictures stay empty.
    if (const auto info = theApplication->recordingsManager()->recordingInfo(recording))
        reviewTime = info->start;
    // Hiding all cameras first makes their windows count as newly shown afterwards, so that tile()
    // reads their first frames. In other windows than the control window, the user starts without
    // pictures.
    cameras.hideAllCameras();
    if (cameras.isControlWindow())
        cameras.showAllCameras();
}

void VideoArea::Impl::onStopOperation(Operation operation, CameraKey camera) {
    // The windows hear of the end before a frame is requested, so that they have left the
    // operation when it arrives.
    for (const auto& [key, cameraWindow] : cameraWindows)
        cameraWindow->onStopOperation(operation, camera);
    // Show the recording's frame at the current time again. During an export, the progress was shown instead
    // of the picture, and a review may have ended with another frame. For an export, don't wait until the
    // program is idle, because other cameras may still be exporting.
    const bool hasEnded = operation == Operation::Review && isIdle();
    if ((operation == Operation::Export || hasEnded) && cameraWindows.contains(camera))
        showFrames({camera});
}

} // namespace Ostrel
