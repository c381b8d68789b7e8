/*
 * Stacks the list of all cameras and one widget per camera group in an area that scrolls only
 * vertically. updateGroups() compares the existing widgets with the camera manager's groups, in
 * the constructor and whenever the group map changes, and creates or deletes only what differs.
 * Groups are shown in the record perspective alone, whereas the list of all cameras adapts itself.
 */
#include "application/cameras/camera_area.h"

#include "application/cameras/all_cameras_widget.h"
#include "application/cameras/camera_group_widget.h"
#include "application/engine/application.h"
#include "application/engine/cameras/camera_manager.h"
#include "application/widgets/connections.h"
#include "application/widgets/help_filter.h"
#include "common/system/raise.h"

#include <QKeyEvent>
#include <QScrollBar>
#include <QVBoxLayout>

namespace Ostrel {

struct CameraArea::Impl {
    Impl(VideoArea* itsPictures) : pictures(itsPictures) {}

    VideoArea* const pictures;
    // Must be declared after `pictures`, because members are initialized in the order of
    // declaration.
    AllCamerasWidget* allCameras = new AllCamerasWidget(pictures, true);
    QVBoxLayout* layout = nullptr;
    // Doesn't own the widgets. They are children of the scrolled content, so an entry must be
    // erased when its widget is deleted.
    std::map<std::uint64_t, CameraGroupWidget*> groups;
    Connections connections;

    void updateGroups();
    void addGroup(std::uint64_t key);
    /// Recordings have no groups, so the groups are hidden in the review perspective.
    void showGroups() {
        for (const auto& [key, group] : groups)
            group->setVisible(theApplication->isRecordPerspective());
    }
};

CameraArea::CameraArea(VideoArea* pictures) : m_impl(new Impl(pictures)) {
    HelpFilter::addHelp(this, "Camera Area");
    auto* content = new QWidget;
    m_impl->layout = new QVBoxLayout(content);
    m_impl->layout->setContentsMargins(0, 0, 0, 0);
    m_impl->layout->setSpacing(1);
    m_impl->layout->setAlignment(Qt::AlignTop);
    m_impl->layout->addWidget(m_impl->allCameras);
    // QScrollArea also installs itself as an event filter on this widget, which is how
    // eventFilter() gets to see its layout requests.
    setWidget(content);
    setWidgetResizable(true);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    // If the scroll bar appeared only when needed, all buttons would move away from under the mouse.
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOn);
    m_impl->updateGroups();
}

CameraArea::~CameraArea() = default;

void CameraArea::connectSignals() {
    Connections& connections = m_impl->connections;
    if (!connections.isEmpty())
        return;
    m_impl->allCameras->connectSignals();
    // Groups created by the constructor were already connected in addGroup(), so a group's
    // connectSignals() must tolerate a second call.
    for (const auto& [key, group] : m_impl->groups)
        group->connectSignals();
    connections += connect(theApplication.get(), &Application::sigPerspectiveChanged, this,
                           [this] { m_impl->showGroups(); });
    connections += connect(theApplication->cameraManager(), &CameraManager::sigCameraGroupMapChanged, this,
                           [this] { m_impl->updateGroups(); });
    // Don't scroll horizontally, not even when a widget gets the focus and Qt tries to scroll it into view.
    connections += connect(horizontalScrollBar(), &QScrollBar::valueChanged, this,
                           [this] { horizontalScrollBar()->setValue(horizontalScrollBar()->minimum()); });
}

void CameraArea::disconnectSignals() {
    m_impl->connections.clear();
    m_impl->allCameras->disconnectSignals();
    for (const auto& [key, group] : m_impl->groups)
        group->disconnectSignals();
}

void CameraArea::Impl::updateGroups() {
    const CameraGroups current = theApplication->cameraManager()->cameraGroups();
    // Example: with widgets for groups 1 and 2 and current groups 2 and 3, widget 1 goes, widget 2
    // is kept with its state, and 3 is added at the bottom. A removed widget disappears at once
    // but is deleted only by the event loop, in case one of its own handlers is still running.
    std::erase_if(groups, [&](const auto& entry) {
        const bool isRemoved = !current.contains(entry.first);
        if (isRemoved) {
            entry.second->hide();
            layout->removeWidget(entry.second);
            entry.second->deleteLater();
        }
        return isRemoved;
    });
    for (const auto& [key, group] : current)
        if (!groups.contains(key))
            addGroup(key);
    // Also needed for groups just added, which must stay hidden during a review.
    showGroups();
}

// If the constructor throws, neither the layout nor the map has changed, so a later update can try
// the key again.
void CameraArea::Impl::addGroup(std::uint64_t key) try {
    auto* group = new CameraGroupWidget(pictures, key);
    layout->addWidget(group);
    group->connectSignals();
    groups[key] = group;
} catch (const Common::GeneralException&) {
    // The group has been removed in the meantime.
}

/// Keeps the area at least as wide as its content needs, because it only scrolls vertically.
bool CameraArea::eventFilter(QObject* object, QEvent* event) {
    // Example: content that needs 200 pixels, a scroll bar of 15 and a frame of 1 on each side
    // give a minimum width of 217.
    if (object == widget() && event->type() == QEvent::LayoutRequest)
        setMinimumWidth(widget()->minimumSizeHint().width() + verticalScrollBar()->sizeHint().width() +
                        2 * frameWidth());
    return QScrollArea::eventFilter(object, event);
}

// Ignoring the left and right keys passes them on to the parent widget, where the base class would
// use them to scroll.
void CameraArea::keyPressEvent(QKeyEvent* event) {
    if (event->key() != Qt::Key_Left && event->key() != Qt::Key_Right)
        QScrollArea::keyPressEvent(event);
    else
        event->ignore();
}

} // namespace Ostrel
