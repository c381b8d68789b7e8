/*
 * Keeps two sets of entries, one for live cameras and one for the cameras of a recording, and
 * shows at most one of them, depending on the perspective. When a camera map changes, the matching
 * set is filled again and arranged in the window's order, and refresh() then adapts visibility and
 * buttons. Clicks on live entries take the opposite way: they change the selection in
 * WindowCameras, whose signal then marks the entries. So the selection itself is not stored here,
 * only the anchor for ranges. The constructor builds the widgets, but the list follows the cameras
 * only after connectSignals().
 */
#include "application/cameras/all_cameras_widget.h"

#include "application/cameras/camera_drop.h"
#include "application/cameras/camera_entries.h"
#include "application/cameras/camera_list_header.h"
#include "application/cameras/camera_widget.h"
#include "application/cameras/video_area.h"
#include "application/engine/cameras/camera_manager.h"
#include "application/engine/settings.h"
#include "application/widgets/connections.h"
#include "application/widgets/help_filter.h"
#include "application/widgets/window_cameras.h"

#include <QDropEvent>
#include <QVBoxLayout>

namespace Ostrel {

struct AllCamerasWidget::Impl {
    Impl(AllCamerasWidget& owner, VideoArea* pictures, bool expanded)
        : widget(owner),
          cameras(*pictures->cameras()),
          live(new CameraEntries(pictures)),
          review(new CameraEntries(pictures)),
          isExpanded(expanded) {}

    AllCamerasWidget& widget;
    // Looked up once, so the video area must already have its WindowCameras, and that object must
    // outlive this list, whose lambdas use the reference.
    WindowCameras& cameras;
    // The header and both sets are created without a parent. Adding them to the list's layout
    // makes them its children, so Qt deletes them and Impl must not.
    CameraListHeader* header = new CameraListHeader(30, 22);
    CameraEntries* const live;
    CameraEntries* const review;
    bool isExpanded;
    /// The camera at which range selections start: the last one that the user selected individually, with or
    /// without Ctrl.
    CameraKey anchor = 0;
    // The three actions are null until buildHeader() has run.
    QAction* selectAll = nullptr;
    QAction* selectNone = nullptr;
    QAction* toggleList = nullptr;
    // Also tells whether the list is connected: connectSignals() does its work only while this is
    // empty.
    Connections connections;

    void buildHeader();
    void refresh();

    void onCameraMapChanged();
    void onReviewCameraMapChanged();

    void onSelectEvent(CameraKey camera, SelectionType type);
    void onSelectedCameraSetChanged();
};

AllCamerasWidget::AllCamerasWidget(VideoArea* pictures, bool expanded)
    : m_impl(new Impl(*this, pictures, expanded)) {
    HelpFilter::addHelp(this, "All Cameras");
    setAcceptDrops(true);
    setFrameShape(QFrame::Box);
    setLineWidth(2);
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    setToolTip("Camera list");
    setContextMenuPolicy(Qt::PreventContextMenu);

    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 1);
    layout->setSpacing(1);
    // Must come before refresh(), which dereferences the actions created here.
    m_impl->buildHeader();
    layout->addWidget(m_impl->header);
    layout->addWidget(m_impl->live);
    layout->addWidget(m_impl->review);
    m_impl->refresh();
}

AllCamerasWidget::~AllCamerasWidget() = default;

void AllCamerasWidget::Impl::buildHeader() {
    header->name()->setText("Cameras");
    ToolBar* toolBar = header->toolBar();
    toolBar->add("Show All Cameras", "show_camera.ico", "Show all cameras", &widget,
                 [this] { cameras.showAllCameras(); });
    toolBar->add("Hide All Cameras", "hide_camera.ico", "Hide all cameras", &widget,
                 [this] { cameras.hideAllCameras(); });
    selectAll = toolBar->add("Select All Cameras", "select_all.ico", "Select all cameras", &widget,
                             [this] { cameras.selectAllCameras(); });
    selectNone = toolBar->add("Deselect All Cameras", "select_none.ico", "Deselect all cameras", &widget,
                              [this] { cameras.deselectAllCameras(); });
    // The flag applies to both sets, so a list collapsed among the live cameras is still collapsed
    // after a switch to the review perspective.
    toggleList = header->addToggle("Show Cameras", "cameras", [this] {
        isExpanded = !isExpanded;
        refresh();
    });
}

/// Updates what depends on the perspective, on the existing cameras, and on whether the list is expanded.
void AllCamerasWidget::Impl::refresh() {
    const bool isReview = theApplication->isReviewPerspective();
    live->setVisible(isExpanded && !isReview);
    review->setVisible(isExpanded && isReview);
    header->setExpanded(isExpanded);
    // Without entries in the current perspective there is nothing to expand. This depends on the
    // contents of the sets, so refresh() has to run after setCameras().
    toggleList->setVisible(!(isReview ? review : live)->isEmpty());
    for (QAction* action : {selectAll, selectNone})
        action->setEnabled(cameras.isControlWindow() && !isReview);
}

void AllCamerasWidget::connectSignals() {
    Connections& connections = m_impl->connections;
    // A second call would connect everything again, and each signal would then be handled twice.
    if (!connections.isEmpty())
        return;
    m_impl->live->connectSignals();
    m_impl->review->connectSignals();
    const CameraManager* manager = theApplication->cameraManager();
    const WindowCameras* cameras = &m_impl->cameras;
    connections += connect(theApplication.get(), &Application::sigPerspectiveChanged, this,
                           [this] { m_impl->refresh(); });
    connections +=
        connect(manager, &CameraManager::sigCameraMapChanged, this, [this] { m_impl->onCameraMapChanged(); });
    connections += connect(manager, &CameraManager::sigReviewCameraMapChanged, this,
                           [this] { m_impl->onReviewCameraMapChanged(); });
    connections += connect(cameras, &WindowCameras::sigCameraOrderChanged, this, [this] {
        m_impl->live->arrange(m_impl->cameras.cameraOrder());
        m_impl->review->arrange(m_impl->cameras.reviewCameraOrder());
    });
    connections += connect(cameras, &WindowCameras::sigSelectedCameraSetChanged, this,
                           [this] { m_impl->onSelectedCameraSetChanged(); });
    // In a window opened after the program has started, the cameras already exist, and no signal announces
    // them.
    if (theApplication->isInitialized()) {
        m_impl->onCameraMapChanged();
        m_impl->onReviewCameraMapChanged();
    }
}

// Empties the collection, which lets connectSignals() connect again later. The connections to the
// single entries, made in onCameraMapChanged(), are not part of it and last as long as the entry.
void AllCamerasWidget::disconnectSignals() {
    m_impl->connections.clear();
    m_impl->live->disconnectSignals();
    m_impl->review->disconnectSignals();
}

// The entries

void AllCamerasWidget::Impl::onCameraMapChanged() {
    // Collected in the loop, so that one call can show or hide all new cameras together. Stays
    // empty outside the control window.
    std::set<CameraKey> newCameras;
    // Every entry returned here gets connected, so setCameras() must not return one that is
    // connected already: its clicks would be handled twice.
    for (CameraWidget* entry : live->setCameras(keysOf(theApplication->cameraManager()->cameras(false)))) {
        connect(
            entry, &CameraWidget::sigSelectEvent, &widget,
            [this](CameraWidget* clicked, SelectionType type) { onSelectEvent(clicked->cameraKey(), type); });
        // The other windows only need the entries and their clicks. Selecting and showing cameras
        // on arrival is left to the control window.
        if (!cameras.isControlWindow())
            continue;
        const CameraKey key = entry->cameraKey();
        // Only new cameras are shown or hidden here. For the others, the window remembers what the user
        // chose, if the settings allow this.
        const bool isNew = !cameras.cameraOrder().contains(key);
        if (isNew)
            newCameras.insert(key);
        // Passing false keeps the rest of the selection. Example: camera 1 is in the order but not
        // selected, and camera 2 is new. Then 2 is selected and shown or hidden according to the
        // settings, while 1 merely gets its entry.
        if (isNew || cameras.isCameraSelected(key))
            cameras.selectCamera(key, false);
    }
    cameras.setCamerasVisible(newCameras, theApplication->settings().ShowCameraWindowOnCreation);
    // The new entries have to exist before they can be arranged, and refresh() comes last because
    // the set may have become empty or stopped being so.
    live->arrange(cameras.cameraOrder());
    refresh();
}

// Unlike live entries, these are not connected to onSelectEvent(), so clicking them doesn't change
// the selection here.
void AllCamerasWidget::Impl::onReviewCameraMapChanged() {
    review->setCameras(keysOf(theApplication->cameraManager()->cameras(true)));
    review->arrange(cameras.reviewCameraOrder());
    refresh();
}

// The selection

void AllCamerasWidget::Impl::onSelectEvent(CameraKey camera, SelectionType type) {
    switch (type) {
    case SelectionType::None:
        return;
    // Deselecting doesn't move the anchor. Example: Toggle on 5, on 3 and again on 3 leaves the
    // anchor at 3, although 3 is no longer selected.
    case SelectionType::Toggle:
        if (cameras.isCameraSelected(camera)) {
            cameras.deselectCamera(camera);
            return;
        }
        anchor = camera;
        cameras.selectCamera(camera, false);
        return;
    case SelectionType::Single:
        anchor = camera;
        cameras.selectCamera(camera, true);
        return;
    case SelectionType::Range:
    case SelectionType::AddRange:
        // The anchor stays put, so after a click on camera 2, ranges to 5 and then to 3 both start
        // at 2. An empty range leaves the selection as it is instead of clearing it.
        if (const std::set<CameraKey> range = live->range(anchor, camera); !range.empty())
            cameras.selectCameras(range, type == SelectionType::Range);
        return;
    }
}

// Asks for the state of each live entry instead of tracking differences, so it doesn't matter
// whether a click, a button or another widget changed the selection.
void AllCamerasWidget::Impl::onSelectedCameraSetChanged() {
    for (const auto& [key, entry] : live->entries())
        entry->setSelected(cameras.isCameraSelected(key));
}

// Cameras dropped next to the entries

void AllCamerasWidget::dragEnterEvent(QDragEnterEvent* event) {
    // The object lives only for this call. dropEvent() creates another one with the same
    // arguments, so entering and dropping refer to the same target.
    CameraDrop(event->mimeData(), &m_impl->cameras, {}, 0).onEnter(event);
}

void AllCamerasWidget::dropEvent(QDropEvent* event) {
    CameraDrop(event->mimeData(), &m_impl->cameras, {}, 0).onDrop(event);
}

} // namespace Ostrel
