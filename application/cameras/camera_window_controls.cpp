/*
 * Builds the window from two bars, the picture and the histogram, and turns clicks into changes of
 * the view settings, the selection, full screen or the time under review. `updateBars` decides
 * which parts are visible and then calls `refreshBars`, which fills in the values from the camera,
 * the settings and the displayed frame. `refreshPoint` updates just the mouse position, so that
 * moving the mouse doesn't refresh everything. Stepping through a recording works out a frame
 * number, looks up its time and emits `sigTimeChosen`; it doesn't display the frame itself.
 */
#include "application/cameras/camera_settings_menu.h"
#include "application/cameras/camera_state_icon.h"
#include "application/cameras/camera_window_impl.h"
#include "application/cameras/video_area.h"
#include "application/engine/blocking_work.h"
#include "application/engine/operation_manager.h"
#include "application/engine/questions.h"
#include "application/engine/status_messages.h"
#include "application/widgets/load_icon.h"
#include "common/data/video_data_type.h"
#include "common/system/time_span.h"

#include <QColorDialog>
#include <QCoreApplication>
#include <QMenu>
#include <QMouseEvent>
#include <QPointer>
#include <QVBoxLayout>

#include <cmath>

// The part of the camera window around the picture: bars and menus.

namespace Ostrel {

// Runs while the window's `m_impl` is still null. Code called from here may use this object, but
// not those methods of `window` that go through `m_impl`.
CameraWindow::Impl::Impl(CameraWindow& owner, VideoArea& itsArea, const CameraHandle& itsCamera)
    : window(owner),
      area(itsArea),
      cameras(*itsArea.cameras()),
      camera(itsCamera),
      key(itsCamera->key()),
      topBar(new CameraStatusBarTop),
      view(new CameraView(key, cameras)),
      histogram(
          new CommonQt::VideoViewer(nullptr, Common::Log::instance(), false, Qt::black, false, 10, 1, false)),
      bottomBar(new CameraStatusBarBottom),
      conversion(itsCamera),
      decoder(
          itsCamera, [this](const CameraFrame::Handle& picture) { return offer(picture); },
          [this](const Common::FrameHandle& picture) { emit window.sigDecoded(picture, {}); }) {
    auto* layout = new QVBoxLayout(&window);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    // The widgets were created without a parent. Adding them to the layout makes them children of
    // the window, which then deletes them.
    layout->addWidget(topBar);
    // The picture gets four times the height of the histogram, and the bars keep their own height.
    // When the histogram is hidden, the picture takes its space.
    layout->addWidget(view, 8);
    layout->addWidget(histogram, 2);
    layout->addWidget(bottomBar);
    histogram->setDisplayMode(CommonQt::VideoViewer::DisplayMode::Histogram);
    connectControls();
    onCameraChanged();
    updateFrame();
    updateBars();
}

// These connections last while the window is hidden, unlike those made in `connectSignals`.
void CameraWindow::Impl::connectControls() {
    connect(view, &CameraView::sigSettingsChanged, &window, [this] { updateBars(); });
    connect(view, &CameraView::sigError, &window, [this](const QString& text) {
        showMessage(Common::Log::Error, Common::text(camera->name().toStdString(), ": ", text.toStdString()));
    });
    connect(view, &CameraView::sigMouseDoubleClick, &window, [this](const QMouseEvent* event) {
        if (event->button() == Qt::LeftButton)
            toggleFullScreen();
    });
    connect(view, &CameraView::sigNewCursorPoint, &window, [this](const boost::optional<QPointF>& point) {
        cursorPoint = point;
        refreshPoint();
    });
    // The cursor can be over either viewer's histogram, and both report to the same point. The
    // cast gives the list a single element type.
    for (const CommonQt::VideoViewer* viewer : {static_cast<CommonQt::VideoViewer*>(view), histogram})
        connect(viewer, &CommonQt::VideoViewer::sigNewHistogramPoint, &window,
                [this](const boost::optional<QPoint>& point) {
                    histogramPoint = point;
                    refreshPoint();
                });

    connect(topBar, &CameraStatusBarTop::sigClicked, &window, [this] { toggleSelection(); });
    connect(topBar, &CameraStatusBarTop::sigSettings, &window, [this] { showSettingsMenu(); });
    connect(topBar, &CameraStatusBarTop::sigActions, &window, [this] { showActionsMenu(); });
    connect(topBar, &CameraStatusBarTop::sigFit, &window,
            [this](bool fit) { view->set(&CameraViewSettings::autoFit, fit); });
    connect(topBar, &CameraStatusBarTop::sigNoZoom, view, &CameraView::resetZoom);
    connect(topBar, &CameraStatusBarTop::sigZoomIn, view, &CameraView::zoomIn);
    connect(topBar, &CameraStatusBarTop::sigZoomOut, view, &CameraView::zoomOut);
    connect(topBar, &CameraStatusBarTop::sigHide, &window, [this] { cameras.setCameraVisible(key, false); });

    connect(bottomBar, &CameraStatusBarBottom::sigStep, &window,
            [this](CameraStatusBarBottom::Step step) { stepTo(step); });

    // This signal is also emitted when full screen starts or ends.
    connect(&cameras, &WindowCameras::sigVisibleCameraSetChanged, &window, [this] {
        updateFrame();
        updateBars();
    });
}

// Bars

void CameraWindow::Impl::updateFrame() {
    // The blue border marks cameras chosen for recording, so it appears only in the control window
    // and in the record perspective.
    const bool isSelected =
        camera->isSelected() && theApplication->isRecordPerspective() && cameras.isControlWindow();
    const QString look =
        cameras.fullScreenCamera() == key
            ? "#cameraWindow { border: none; }"
            : QString("#cameraWindow { border: 2px solid %1; }").arg(isSelected ? "blue" : "darkgray");
    // Setting a style sheet makes Qt restyle the window and its children, even if the text is the
    // same.
    if (look != window.styleSheet())
        window.setStyleSheet(look);
}

void CameraWindow::Impl::updateBars() {
    const bool isFullScreen = cameras.fullScreenCamera() == key;
    const bool isShown = view->settings().statusBars && !isFullScreen;
    view->setFullScreen(isFullScreen);
    topBar->setVisible(isShown);
    bottomBar->setVisible(isShown && !isExporting);
    // The histogram depends on its setting alone, so it stays visible in full screen, where both
    // bars disappear.
    histogram->setVisible(view->settings().secondaryViewer);
    refreshBars();
}

void CameraWindow::Impl::refreshBars() {
    // Every refresh, whatever its cause, starts the interval in `onFrameReady` anew and makes a
    // pending late one unnecessary.
    sinceRefresh.start();
    lateRefresh.stop();
    // The queue learns of changed rates only here, so they take effect with the next refresh.
    queue.setRates(camera->frameRate(false), camera->maxDisplayFrameRate());
    const CameraViewSettings& settings = view->settings();
    topBar->setIcon(cameraStateIcon(*camera));
    topBar->setStatus(status());
    topBar->setZoom({settings.zoomFactor, view->showsPictures(), settings.autoFit,
                     theApplication->settings().AutoFit, settings.zoomButtons});

    const Common::FrameHandle frame = view->currentFrame();
    // These stay empty if there is no frame or if it isn't video, which clears the fields in the
    // bar.
    QString size, format, depth;
    if (frame && frame->getDataType()->getType() == Common::DataType::Type::Video) {
        const Common::DataTypeHandle type = frame->getDataType();
        // Prefers the original size, where 0 means that none is known. An original width of 1920
        // and a current one of 960 give 1920, while 0 and 960 give 960.
        const auto either = [](std::uint32_t original, std::uint32_t now) {
            return original ? original : now;
        };
        size = QString("%1x%2")
                   .arg(either(getOriginalWidth(type), getWidth(type)))
                   .arg(either(getOriginalHeight(type), getHeight(type)));
        format = QString::fromUtf8(videoFormatToString(getVideoFormat(type)).c_str());
        depth = QString("%1-bit").arg(getBitDepth(type));
    }
    using Bar = CameraStatusBarBottom;
    bottomBar->setValue(Bar::Resolution, size, settings.recordResolution);
    bottomBar->setValue(Bar::Format, format, settings.videoFormat);
    bottomBar->setValue(Bar::BitDepth, depth, settings.bitDepth);
    bottomBar->setValue(Bar::Timestamp, timestamp(frame), settings.timestamp);
    // A count of 0 is shown as "0", and the field is empty only if there is no count.
    bottomBar->setValue(Bar::FrameCount, framesRecorded ? QString::number(*framesRecorded) : QString(),
                        settings.frameCount);
    bottomBar->setValue(Bar::Position, position(frame), settings.framePosition);
    bottomBar->setNavigation(settings.navigationButtons, recordedFrameCount() > 0);
    refreshPoint();
}

void CameraWindow::Impl::refreshPoint() {
    // The position in the picture takes precedence over the one in the histogram. Pixels are
    // counted from 1 here, so an x of 12.7 is cut to 12 and shown as 13.
    QString text = "X: Y:";
    if (cursorPoint)
        text = QString("X:%1 Y:%2").arg(qint64(cursorPoint->x()) + 1).arg(qint64(cursorPoint->y()) + 1);
    else if (histogramPoint)
        text = QString("Val:%1 Cnt:%2").arg(histogramPoint->x()).arg(histogramPoint->y());
    bottomBar->setValue(CameraStatusBarBottom::Point, text, view->settings().mousePosition);
}

namespace {

// Uses two decimals below 1 and one from there on: 0.25 gives "0.25", and 29.97 gives "30.0".
// Rates below 0.005 would appear as "0.00", so they become a plain "0".
QString rateText(double framesPerSecond) {
    if (!std::isfinite(framesPerSecond))
        return "???";
    if (framesPerSecond < 0.005)
        return "0";
    return QString::number(framesPerSecond, 'f', framesPerSecond < 1 ? 2 : 1);
}

} // namespace

// Returns the camera's name with the most important news: first an error from starting, then
// missing frames, and only without these the rates, as in "Name  (Detected: 30.0 fps - Display:
// 25.0 fps)".
QString CameraWindow::Impl::status() const {
    const CameraState state = camera->state();
    QStringList rates;
    const bool isReceiving = state.isLive() && camera->status() == Camera::Status::Detected;
    if (!state.isLive() && theApplication->isRecordPerspective() && !camera->startError().isEmpty())
        return camera->name() + ": " + camera->startError();
    if (state.isLive() && camera->deliversNoFrames())
        return camera->name() + ": No frames come.";
    if (!state.isReviewing() && !state.isExporting() && view->settings().showCameraRate && isReceiving &&
        theApplication->isRecordPerspective())
        rates += "Detected: " + rateText(camera->frameRate(true)) + " fps";
    // When no frames are coming in and none are reviewed, this shows 0 instead of the last
    // measured rate.
    if (!state.isExporting() && view->settings().showDisplayRate)
        rates +=
            "Display: " + rateText(isReceiving || state.isReviewing() ? displayRate.framesPerSecond() : 0) +
            " fps";
    return rates.isEmpty() ? camera->name() : camera->name() + "  (" + rates.join(" - ") + ")";
}

QString CameraWindow::Impl::timestamp(const Common::FrameHandle& frame) const {
    if (!frame)
        return {};
    const Application::Settings settings = theApplication->settings();
    // A relative time needs the setting, a known start and a camera that is recording. Otherwise,
    // the absolute time is shown.
    if (settings.UseRelativeTime && recordingStart && camera->state().isRecording())
        return QString::fromUtf8(Common::TimeSpan(*recordingStart, frame->getTimestamp())
                                     .toString(unsigned(settings.TimestampPrecision), false)
                                     .c_str());
    return Application::timestampToString(frame->getTimestamp());
}

QString CameraWindow::Impl::position(const Common::FrameHandle& frame) const {
    if (!frame || recordedFrameCount() == 0)
        return {};
    // Frame numbers start at 0, but the user sees them from 1. The first of 250 frames is "1/250".
    return QString("%1/%2").arg(frame->getFrameNumber() + 1).arg(recordedFrameCount());
}

std::uint64_t CameraWindow::Impl::recordedFrameCount() const {
    // Zero means that there is nothing to step through, so callers need no other check for an open
    // recording. This also holds during acquisition, even if a recording is still set.
    if (!recording || !recording->cameraData || recording->cameraData->size() < key ||
        theApplication->operationManager()->isAcquiring(0))
        return 0;
    return (*recording->cameraData)[streamOfReviewCamera(key)]->frameCount;
}

// User actions

void CameraWindow::Impl::toggleSelection() {
    // Only the control window can change this, because its selection determines which cameras are recorded.
    if (!theApplication->isRecordPerspective() || !cameras.isControlWindow())
        return;
    const bool select = !camera->isSelected();
    camera->setSelected(select);
    if (select)
        cameras.selectCamera(key, false);
    else
        cameras.deselectCamera(key);
}

void CameraWindow::Impl::toggleFullScreen() {
    const bool isFullScreen = cameras.fullScreenCamera() == key;
    // Key 0 ends full screen. The border and the bars follow through `sigVisibleCameraSetChanged`.
    cameras.setFullScreen(isFullScreen ? 0 : key);
    window.setFocus();
}

void CameraWindow::Impl::stepTo(CameraStatusBarBottom::Step step) {
    using Bar = CameraStatusBarBottom;
    const std::uint64_t count = recordedFrameCount();
    if (count == 0)
        return;
    // During both waits below, the user can close the video window, which destroys this object.
    const QPointer<CameraWindow> isOpen(&window);
    // If the user steps faster than the pictures are decoded, continue from the frame that is being decoded.
    const Common::FrameHandle frame = frameBeingDecoded ? frameBeingDecoded : view->currentFrame();
    std::optional<std::uint64_t> number = frame ? frame->getFrameNumber() : 0;
    if (step == Bar::First)
        number = 0;
    else if (step == Bar::Previous)
        number = std::max<std::uint64_t>(*number, 1) - 1;
    else if (step == Bar::Next)
        number = std::min(*number + 1, count - 1);
    else if (step == Bar::Last)
        number = count - 1;
    else
        number = enterFrameNumber();
    // Either the window was closed while the user was asked for a number, or the user gave no
    // valid one.
    if (!isOpen || !number)
        return;
    // The work gets its own copies of the camera handle and the number, not `this`, because the
    // window may be destroyed before it ends.
    const auto time = runWithProgress("Looking for the frame", [camera = camera, number] {
        Common::Timestamp found;
        return camera->frameTime(*number, &found) ? Common::OptTimestamp(found) : Common::OptTimestamp();
    });
    // Check `isOpen` first, because `window` must not be used once it is destroyed. The time is
    // optional twice: the outer value can be missing if the work gave no result, and the inner one
    // if the camera found no time for the frame.
    if (isOpen && time && *time)
        emit window.sigTimeChosen(**time);
}

std::optional<std::uint64_t> CameraWindow::Impl::enterFrameNumber() const {
    // Read before the question is asked. The window may be closed during it, so the code after it
    // uses only local variables.
    const std::uint64_t count = recordedFrameCount();
    const Common::FrameHandle frame = view->currentFrame();
    // Suggests the frame after the current one, counted from 1. Frame number 9 is the tenth, so
    // this gives 11, but never more than the count.
    const std::uint64_t next = frame ? std::min(frame->getFrameNumber() + 2, count) : 1;
    const std::optional<QString> entry =
        Questions::instance().enterText("Navigation", "Please enter a frame index:", QString::number(next));
    if (!entry)
        return {};
    bool isNumber = false;
    // Entries that aren't whole numbers leave `isNumber` false and lead to the warning. A valid
    // entry is turned back into a number counted from 0, so 11 becomes 10.
    const std::uint64_t index = entry->toULongLong(&isNumber);
    if (isNumber && index <= count)
        return std::max<std::uint64_t>(index, 1) - 1;
    Questions::instance().warn(
        QCoreApplication::applicationName(),
        QString("Not a valid frame index. Must be an integer between 1 and %1.").arg(count));
    return {};
}

void CameraWindow::Impl::showSettingsMenu() {
    auto* menu = new CameraSettingsMenu(*view);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    connect(menu, &CameraSettingsMenu::sigBackgroundColor, &window,
            [this] { window.chooseBackgroundColor(false); });
    connect(menu, &CameraSettingsMenu::sigApplyToAll, &window, [this] {
        for (CameraView* other : allViews())
            other->setSettings(view->settings());
    });
    // `popup` returns at once, so the menu has to outlive this method. It deletes itself when it
    // closes.
    menu->popup(QCursor::pos());
}

void CameraWindow::Impl::showActionsMenu() {
    auto* menu = new QMenu(view);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    menu->addAction(QIcon(":/images/graphics/fullscreen.png"), "Full screen (Double click to exit)", &window,
                    [this] { toggleFullScreen(); });
    // Copying is offered only while the view shows an image, not in its other display modes.
    if (view->settings().displayMode == CameraViewSettings::Image)
        menu->addAction(loadIcon("copy.ico"), "Copy frame to clipboard", view, &CameraView::copyToClipboard);
    menu->popup(QCursor::pos());
}

// Includes this window's own view, because the area lists the windows of all its cameras.
std::vector<CameraView*> CameraWindow::Impl::allViews() const {
    std::vector<CameraView*> views;
    for (const auto& [camera, cameraWindow] : area.cameraWindows())
        views.push_back(&cameraWindow->view());
    return views;
}

void CameraWindow::chooseBackgroundColor(bool forAll) {
    auto* dialog = new QColorDialog(view().settings().backgroundColor, this);
    dialog->setWindowTitle("Select Image Viewer Background Color");
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    connect(dialog, &QColorDialog::colorSelected, this, [this, forAll](const QColor& color) {
        // The views are collected when the color is chosen, not when the dialog opens, so windows
        // created or removed in the meantime are taken into account. If the user cancels, Qt
        // doesn't emit `colorSelected`, and nothing changes.
        for (CameraView* changed : forAll ? m_impl->allViews() : std::vector<CameraView*>{&view()})
            changed->set(&CameraViewSettings::backgroundColor, color);
    });
    // `open` doesn't wait for the answer, so the dialog lives on the heap and deletes itself when
    // it closes.
    dialog->open();
}

} // namespace Ostrel
