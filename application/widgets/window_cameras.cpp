/*
 * Keeps the state of one window's cameras: the selection, one set of shown cameras for each of the
 * record and review perspectives, the full-screen camera and the order. `load` and `save` exchange
 * the sets and the order with the window's configuration, and `update` adapts them to the cameras
 * that exist. `setSelected`, `setShown` and `setCameraOrder` store the new state before they emit
 * their signal, so receivers already read the new state. The perspective decides which shown set
 * is used and whether the selection can change.
 */
#include "application/widgets/window_cameras.h"

#include "application/engine/cameras/camera_manager.h"
#include "application/engine/settings.h"
#include "application/widgets/window_configuration.h"

#include <algorithm>

namespace Ostrel {

namespace {

std::set<CameraKey> allCameras(bool review) {
    return keysOf(theApplication->cameraManager()->cameras(review));
}

// Accepts both a set and a vector. The list keeps the order of the container, which matters for
// "CameraOrder".
template <typename Cameras>
void writeCameras(ConfigurationFile& file, const QString& name, const Cameras& cameras) {
    QVector<ConfigurationFile::Values> keys;
    for (const CameraKey camera : cameras)
        keys.push_back({{"Key", qulonglong(camera)}});
    file.setList(name, keys);
}

// Keeps the order and any duplicates, and skips entries without a key.
QVector<CameraKey> readCameras(const ConfigurationFile& file, const QString& name) {
    QVector<CameraKey> cameras;
    for (const ConfigurationFile::Values& camera : file.list(name))
        if (camera.contains("Key"))
            cameras += camera.value("Key").toULongLong();
    return cameras;
}

std::set<CameraKey> toSet(const QVector<CameraKey>& cameras) {
    return {cameras.begin(), cameras.end()};
}

} // namespace

WindowCameras::WindowCameras(WindowId window, bool isControlWindow)
    : m_window(window), m_isControlWindow(isControlWindow) {}

// Replaces the state without emitting signals. Only the cameras for the record perspective are
// checked for existence here.
void WindowCameras::load() {
    const WindowConfiguration file(m_window);
    m_selected = toSet(readCameras(file, "Selected_Cameras"));
    m_shownInReview = toSet(readCameras(file, "Visible_Cameras_Review"));
    // Must be emptied even if the setting is off, since the loop below only adds cameras.
    m_shownInRecord.clear();
    if (theApplication->settings().RetainCameraWindowsOnStartup)
        for (const CameraKey camera : readCameras(file, "Visible_Cameras_Record"))
            if (theApplication->cameraManager()->hasCamera(camera))
                m_shownInRecord.insert(camera);
    m_order = readCameras(file, "CameraOrder");
}

void WindowCameras::save() const {
    WindowConfiguration file(m_window);
    writeCameras(file, "Selected_Cameras", m_selected);
    // Written regardless of `RetainCameraWindowsOnStartup`, which only matters in `load`.
    writeCameras(file, "Visible_Cameras_Record", m_shownInRecord);
    writeCameras(file, "Visible_Cameras_Review", m_shownInReview);
    writeCameras(file, "CameraOrder", m_order);
}

// Drops removed cameras and appends new ones to the order by ascending key. With the cameras 1, 3
// and 4, the order 3, 1, 2 becomes 3, 1, 4. The set for the review perspective isn't touched, and
// only a changed order is signalled.
void WindowCameras::update() {
    const std::set<CameraKey> cameras = allCameras(false);
    const auto isRemoved = [&](CameraKey camera) { return !cameras.contains(camera); };
    std::erase_if(m_selected, isRemoved);
    std::erase_if(m_shownInRecord, isRemoved);
    QVector<CameraKey> order = m_order;
    for (const CameraKey camera : cameras)
        if (!order.contains(camera))
            order += camera;
    order.erase(std::remove_if(order.begin(), order.end(), isRemoved), order.end());
    setCameraOrder(order);
}

// The selection

void WindowCameras::setSelected(std::set<CameraKey> cameras) {
    m_selected = std::move(cameras);
    emit sigSelectedCameraSetChanged();
}

// Emits the signal even if the selection stays the same, unlike `selectCameras`.
void WindowCameras::selectCamera(CameraKey camera, bool exclusive) {
    if (!theApplication->isRecordPerspective())
        return;
    // Works on a copy, because `m_selected` has to stay unchanged until `setSelected` replaces it.
    std::set<CameraKey> selection = exclusive ? std::set<CameraKey>() : m_selected;
    selection.insert(camera);
    setSelected(std::move(selection));
}

void WindowCameras::selectCameras(const std::set<CameraKey>& cameras, bool exclusive) {
    if (!theApplication->isRecordPerspective())
        return;
    std::set<CameraKey> selection = exclusive ? std::set<CameraKey>() : m_selected;
    selection.insert(cameras.begin(), cameras.end());
    if (selection != m_selected)
        setSelected(std::move(selection));
}

void WindowCameras::selectCameraGroup(std::uint64_t group) {
    const std::set<CameraKey> cameras = theApplication->cameraManager()->cameraGroup(group)->cameraKeys();
    // An empty group leaves the selection as it is instead of clearing it.
    if (!cameras.empty())
        selectCameras(cameras, true);
}

void WindowCameras::selectAllCameras() {
    if (theApplication->isRecordPerspective())
        setSelected(allCameras(false));
}

void WindowCameras::deselectCamera(CameraKey camera) {
    if (!theApplication->isRecordPerspective())
        return;
    std::set<CameraKey> selection = m_selected;
    selection.erase(camera);
    setSelected(std::move(selection));
}

void WindowCameras::deselectAllCameras() {
    if (theApplication->isRecordPerspective())
        setSelected({});
}

// The cameras shown

const std::set<CameraKey>& WindowCameras::shown() const {
    return theApplication->isReviewPerspective() ? m_shownInReview : m_shownInRecord;
}

void WindowCameras::setShown(std::set<CameraKey> cameras) {
    // Compares with the set of the current perspective, the same one that is replaced below.
    if (cameras == shown())
        return;
    (theApplication->isReviewPerspective() ? m_shownInReview : m_shownInRecord) = std::move(cameras);
    emit sigVisibleCameraSetChanged();
}

std::set<CameraKey> WindowCameras::visibleCameras() const {
    // A hidden video area takes precedence over the full-screen camera, but only in the record
    // perspective.
    if (theApplication->isRecordPerspective() && !m_isVideoAreaShown)
        return {};
    // The full-screen camera is returned alone, whether or not it's in the shown set. 0 means that
    // there is none.
    if (m_fullScreenCamera)
        return {m_fullScreenCamera};
    return shown();
}

void WindowCameras::setCameraVisible(CameraKey camera, bool visible) {
    // The key 0 stands for the whole video area. Its flag is stored in both perspectives, but a
    // change is only signalled in the record perspective and if cameras are shown there, because
    // otherwise the flag hides nothing.
    if (camera == 0) {
        if (std::exchange(m_isVideoAreaShown, visible) != visible && theApplication->isRecordPerspective() &&
            !m_shownInRecord.empty())
            emit sigVisibleCameraSetChanged();
        return;
    }
    setCamerasVisible({camera}, visible);
}

void WindowCameras::setCamerasVisible(const std::set<CameraKey>& cameras, bool visible) {
    // All changes are collected in one copy, so that there is at most one signal for the whole
    // set.
    std::set<CameraKey> changed = shown();
    for (const CameraKey camera : cameras)
        if (visible)
            changed.insert(camera);
        else
            changed.erase(camera);
    setShown(std::move(changed));
}

void WindowCameras::showAllCameras() {
    setShown(allCameras(theApplication->isReviewPerspective()));
}

void WindowCameras::hideAllCameras() {
    setShown({});
}

void WindowCameras::showCameraGroup(std::uint64_t group) {
    const std::set<CameraKey> cameras = theApplication->cameraManager()->cameraGroup(group)->cameraKeys();
    if (!cameras.empty())
        setShown(cameras);
}

void WindowCameras::setFullScreen(CameraKey camera) {
    // `std::exchange` stores the new camera and returns the previous one for the comparison.
    if (camera == std::exchange(m_fullScreenCamera, camera))
        return;
    emit sigFullScreenChanged();
    // The full-screen camera also determines the result of `visibleCameras`.
    emit sigVisibleCameraSetChanged();
}

// The order of the cameras

void WindowCameras::setCameraOrder(const QVector<CameraKey>& order) {
    if (order == m_order)
        return;
    m_order = order;
    emit sigCameraOrderChanged();
}

// `m_order` contains the keys of live cameras, so each one is translated to its review camera by
// name. Keys without a live camera are left out.
QVector<CameraKey> WindowCameras::reviewCameraOrder() const {
    const CameraManager& manager = *theApplication->cameraManager();
    const auto liveCameras = manager.cameras(false);
    QVector<CameraKey> order;
    for (const CameraKey key : m_order)
        if (const auto camera = liveCameras.find(key); camera != liveCameras.end())
            order += manager.findReviewCamera(camera->second->name());
    return order;
}

void WindowCameras::moveCamera(CameraKey camera, CameraKey after) {
    QVector<CameraKey> order = m_order;
    // Removed first, so that the index below counts only the other cameras. With the order 1, 2,
    // 3, 4, moving 1 after 3 leaves 2, 3, 4, gives the index 2 and results in 2, 3, 1, 4. If
    // `after` is 0, the camera moves to the front.
    order.removeAll(camera);
    // If there is no camera `after`, move `camera` to the end.
    const int index = after == 0 ? 0 : order.contains(after) ? order.indexOf(after) + 1 : order.size();
    order.insert(index, camera);
    setCameraOrder(order);
}

} // namespace Ostrel
