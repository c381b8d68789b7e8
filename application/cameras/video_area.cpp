#include "application/cameras/video_area.h"

#include "application/cameras/camera_window.h"
#include "application/engine/application.h"
#include "application/engine/operations/camera_manager.h"
#include "application/engine/operations/operation_manager.h"
#include "application/shell/connections.h"
#include "application/shell/help_filter.h"
#include "application/shell/video_window.h"

#include <QPainter>

#include <cmath>

namespace Ostrel {

namespace {
constexpr int usualSpacing = 2;
}

struct VideoArea::Impl {
    Impl(VideoArea& owner, VideoWindow& videoWindow) : area(owner), window(videoWindow) {}

    VideoArea& area;
    VideoWindow& window;
    std::map<CameraKey, CameraWindow*> cameraWindows;
    int spacing = usualSpacing;
    Connections connections;

    /// Makes the windows of the perspective's cameras, and takes away those of others.
    void onCameraMapChanged();
    /// Shows the visible ones in equal tiles. Those that stay are only moved: a hidden one ends
    /// its camera's acquisition.
    void tile();
};

VideoArea::VideoArea(VideoWindow* window) : m_impl(new Impl(*this, *window)) {
    HelpFilter::addHelp(this, "Video Viewer");
    setToolTip("Video Area");
    if (theApplication->isInitialized())
        m_impl->onCameraMapChanged();
}

VideoArea::~VideoArea() = default;

void VideoArea::connectSignals() {
    Connections& connections = m_impl->connections;
    if (!connections.isEmpty())
        return;
    const auto onCameraMapChanged = [this] { m_impl->onCameraMapChanged(); };
    const auto tile = [this] { m_impl->tile(); };
    CameraManager* cameras = theApplication->cameraManager();
    connections +=
        connect(theApplication.get(), &Application::sigPerspectiveChanged, this, onCameraMapChanged);
    connections += connect(cameras, &CameraManager::sigCameraMapChanged, this, onCameraMapChanged);
    connections += connect(cameras, &CameraManager::sigReviewCameraMapChanged, this, onCameraMapChanged);
    connections += connect(&m_impl->window, &VideoWindow::sigVisibleCameraSetChanged, this, tile);
    connections += connect(&m_impl->window, &VideoWindow::sigCameraOrderChanged, this, tile);
    OperationManager* operations = theApplication->operationManager();
    connections += connect(
        operations, &OperationManager::sigStartOperation, this,
        [this](Operation operation, CameraKey camera) {
            for (const auto& [key, cameraWindow] : m_impl->cameraWindows)
                cameraWindow->onStartOperation(operation, camera);
        },
        Qt::QueuedConnection);
    connections += connect(
        operations, &OperationManager::sigStopOperation, this,
        [this](Operation operation, CameraKey camera) {
            for (const auto& [key, cameraWindow] : m_impl->cameraWindows)
                cameraWindow->onStopOperation(operation, camera);
        },
        Qt::QueuedConnection);
    for (const auto& [key, cameraWindow] : m_impl->cameraWindows)
        cameraWindow->connectSignals();
}

void VideoArea::disconnectSignals() {
    m_impl->connections.clear();
    for (const auto& [key, cameraWindow] : m_impl->cameraWindows)
        cameraWindow->disconnectSignals();
}

CameraWindow* VideoArea::cameraWindow(CameraKey camera) const {
    const auto found = m_impl->cameraWindows.find(camera);
    return found == m_impl->cameraWindows.end() ? nullptr : found->second;
}

std::map<CameraKey, CameraWindow*> VideoArea::cameraWindows() const {
    return m_impl->cameraWindows;
}

void VideoArea::setWindowSpacing(int spacing) {
    m_impl->spacing = spacing < 0 ? usualSpacing : spacing;
    m_impl->tile();
}

void VideoArea::Impl::onCameraMapChanged() {
    const auto cameras = theApplication->cameraManager()->cameras(theApplication->isReviewPerspective());
    std::erase_if(cameraWindows, [&](const auto& entry) {
        const bool isGone = !cameras.contains(entry.first);
        if (isGone) {
            entry.second->hide();
            entry.second->deleteLater();
        }
        return isGone;
    });
    for (const auto& [key, camera] : cameras)
        if (!cameraWindows.contains(key)) {
            cameraWindows[key] = new CameraWindow(key, &window, &area);
            cameraWindows[key]->connectSignals();
        }
    tile();
}

void VideoArea::Impl::tile() {
    std::set<CameraKey> visible = window.visibleCameras();
    std::vector<CameraWindow*> tiles;
    const auto take = [&](CameraKey key) {
        if (visible.erase(key) > 0 && cameraWindows.contains(key))
            tiles.push_back(cameraWindows.at(key));
    };
    const int count = int(visible.size());
    for (const CameraKey key : window.cameraOrder())
        take(key);
    for (const CameraKey key : std::set(visible))
        take(key);

    for (const auto& [key, cameraWindow] : cameraWindows)
        if (std::ranges::find(tiles, cameraWindow) == tiles.end())
            cameraWindow->hide();
    if (tiles.empty())
        return;
    const int columns = int(std::ceil(std::sqrt(count)));
    const int rows = (count + columns - 1) / columns;
    const QSize size((area.width() - (columns + 1) * spacing) / columns,
                     (area.height() - (rows + 1) * spacing) / rows);
    for (int index = 0; index < int(tiles.size()); ++index) {
        tiles[index]->setFixedSize(size);
        tiles[index]->move(spacing + index % columns * (size.width() + spacing),
                           spacing + index / columns * (size.height() + spacing));
        tiles[index]->show();
    }
}

void VideoArea::paintEvent(QPaintEvent*) {
    QPainter(this).fillRect(rect(), Qt::black);
}

void VideoArea::resizeEvent(QResizeEvent*) {
    m_impl->tile();
}

void VideoArea::showEvent(QShowEvent*) {}
void VideoArea::hideEvent(QHideEvent*) {}

} // namespace Ostrel
