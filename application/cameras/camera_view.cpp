/*
 * Connects a video viewer to the stored settings of one camera in one window. Changes go through
 * `setSettings`, which applies them to the viewer, saves them and then emits `sigSettingsChanged`.
 * The viewer's own changes of fit and zoom come back as signals and take the same path, so
 * `setSettings` can be entered again while it is still applying. The comparison with the current
 * settings ends that loop.
 */
#include "application/cameras/camera_view.h"

#include "application/engine/questions.h"
#include "application/engine/settings.h"
#include "application/widgets/window_cameras.h"
#include "common/system/raise.h"

#include <QClipboard>
#include <QCoreApplication>
#include <QGuiApplication>

namespace Ostrel {

namespace {

bool isAlwaysFitted() {
    return theApplication->settings().AutoFit;
}

CameraViewSettings storedSettings(CameraKey camera, const WindowCameras& cameras) {
    CameraViewSettings settings;
    settings.load(cameras.window(), camera);
    // The program's setting overrides a stored `false`, so the view starts fitted.
    settings.autoFit |= isAlwaysFitted();
    return settings;
}

} // namespace

// Delegates, because the base class already needs the loaded settings, before `m_settings` exists.
CameraView::CameraView(CameraKey camera, const WindowCameras& cameras)
    : CameraView(camera, cameras, storedSettings(camera, cameras)) {}

CameraView::CameraView(CameraKey camera, const WindowCameras& cameras, const CameraViewSettings& settings)
    : VideoViewer(nullptr, Common::Log::instance(), theApplication->settings().UseOpenGl.value,
                  settings.backgroundColor, false, int(settings.pixelBase), int(settings.pixelTextSize),
                  settings.imageUnderlay),
      m_camera(camera),
      m_cameras(cameras),
      m_settings(settings) {
    // Runs before the signals are connected, so the first setup can't change or save the settings.
    apply();
    connect(this, &VideoViewer::sigFitChanged, this, &CameraView::onFitChanged);
    connect(this, &VideoViewer::sigNewZoomSelect, this, [this] {
        // While the picture is fitted, the stored factor stays as it is.
        if (!m_settings.autoFit)
            set(&CameraViewSettings::zoomFactor, zoomLevel());
    });
}

void CameraView::setSettings(CameraViewSettings settings) {
    // Don't show a second histogram below the main one.
    settings.secondaryViewer &= settings.displayMode != CameraViewSettings::Histogram;
    if (settings == m_settings)
        return;
    // The member is replaced before `apply`, so a nested call compares with the new settings, not
    // the old ones.
    const CameraViewSettings previous = std::exchange(m_settings, settings);
    apply();
    for (const auto& [mode, pan] : {std::pair(DisplayMode::Image, &CameraViewSettings::imageViewerPan),
                                    {DisplayMode::PixelValue, &CameraViewSettings::pixelViewerPan}})
        if (const auto& position = settings.*pan; position && position != previous.*pan)
            setScrollPosition(mode, {position->first, position->second});
    // Saves the member instead of the parameter, because a nested call may have changed it in the
    // meantime.
    m_settings.save(m_cameras.window(), m_camera);
    emit sigSettingsChanged();
}

void CameraView::apply() {
    // Copy the settings, because the viewer's signals can change them during the calls below.
    const CameraViewSettings settings = m_settings;
    // The cast relies on both enums using the same numbers for the modes.
    setDisplayMode(DisplayMode(settings.displayMode));
    setAntiAlias(settings.antiAlias);
    setDragMode(settings.cursorMode == CameraViewSettings::ZoomSelect ? QGraphicsView::RubberBandDrag
                                                                      : QGraphicsView::ScrollHandDrag);
    setPixelValueBase(int(settings.pixelBase));
    setPixelValueTextSize(int(settings.pixelTextSize));
    setImageUnderlay(settings.imageUnderlay);
    setBackgroundColor(settings.backgroundColor);
    setFit(settings.autoFit);
    if (settings.zoomFactor != zoomLevel())
        setZoomLevel(settings.zoomFactor);
}

bool CameraView::showsPictures() const {
    return m_settings.displayMode == CameraViewSettings::Image ||
           m_settings.displayMode == CameraViewSettings::Waterfall;
}

bool CameraView::canZoom() const {
    // The program's setting is tested too, because it can be switched on after this view has
    // loaded its settings.
    return showsPictures() && !m_settings.autoFit && !isAlwaysFitted();
}

void CameraView::zoomBy(double factor) {
    if (canZoom())
        setZoomLevel(zoomLevel() * factor);
}

void CameraView::zoomIn() {
    zoomBy(theApplication->settings().ZoomAdjust);
}

void CameraView::zoomOut() {
    // The reciprocal makes a step out undo a step in: with a factor of 1.25, a zoom of 2 goes to
    // 2.5 and back to 2.
    zoomBy(1 / theApplication->settings().ZoomAdjust);
}

void CameraView::resetZoom() {
    if (canZoom())
        setZoomLevel(1);
}

// Called for changes by the user and for those that `apply` causes. The latter store the value
// that is already set, so `setSettings` returns at once.
void CameraView::onFitChanged(bool fit) {
    // Zooming into a selected part ends the fit of this window, unless the program's settings fit all
    // pictures.
    if (!fit && isAlwaysFitted())
        setFit(true);
    else
        set(&CameraViewSettings::autoFit, fit);
}

void CameraView::copyToClipboard() {
    // Errors become a message here, because Qt doesn't support exceptions that pass through its
    // event loop. Without a current image, the clipboard keeps its content.
    try {
        if (const auto image = currentImage())
            QGuiApplication::clipboard()->setImage(image->copy());
    } catch (...) {
        Questions::instance().complain(QCoreApplication::applicationName(),
                                       QString::fromStdString(Common::currentExceptionText()));
    }
}

} // namespace Ostrel
