/*
 * Shows one camera as an entry in a list: a header with its name and state and, in the control
 * window, a panel with its settings that can be opened below. An entry in a group's list is
 * reduced to the name, so the buttons and the panel don't exist there and their pointers stay
 * null. The constructor loads the saved state, builds the header and restores the panel. After
 * that, the entry follows the camera only between `connectSignals` and `disconnectSignals`. Clicks
 * are reported through `sigSelectEvent`, and drags are handed to the camera drag and drop code.
 */
#include "application/cameras/camera_widget.h"

#include "application/cameras/camera_control_panel.h"
#include "application/cameras/camera_drop.h"
#include "application/cameras/camera_info_bar.h"
#include "application/cameras/camera_state_icon.h"
#include "application/cameras/panel_scroll.h"
#include "application/cameras/video_area.h"
#include "application/engine/application.h"
#include "application/engine/cameras/camera_manager.h"
#include "application/widgets/connections.h"
#include "application/widgets/help_filter.h"
#include "application/widgets/load_icon.h"
#include "application/widgets/tool_bar.h"
#include "application/widgets/window_cameras.h"
#include "application/widgets/window_configuration.h"
#include "common/common_qt/qt_helper.h"

#include <QHBoxLayout>
#include <QMouseEvent>

namespace Ostrel {

// The constructor reads the window's cameras from `itsPictures`, so that pointer must not be null.
// The window's cameras are held by reference and have to outlive the entry.
struct CameraWidget::Impl {
    Impl(CameraWidget& owner, CameraKey itsKey, VideoArea* itsPictures, std::optional<std::uint64_t> itsGroup)
        : widget(owner),
          key(itsKey),
          pictures(itsPictures),
          cameras(*itsPictures->cameras()),
          group(itsGroup),
          camera(theApplication->cameraManager()->camera(itsKey)),
          infoBar(new CameraInfoBar) {}

    CameraWidget& widget;
    const CameraKey key;
    VideoArea* const pictures;
    WindowCameras& cameras;
    /// The group whose list contains this entry. Not set in the list of all cameras, whose entries are
    /// complete.
    const std::optional<std::uint64_t> group;
    // Used without a test for null throughout, so the key must belong to an existing camera.
    const CameraHandle camera;
    CameraInfoBar* const infoBar;
    // Only used in complete entries.
    QAction* showWindow = nullptr;
    /// The panel and its button only exist in the control window. The panel is created when it is first
    /// shown.
    QAction* showPanel = nullptr;
    // Created together with `panelScroll`, so a test of one covers both.
    CameraControlPanel* panel = nullptr;
    PanelScroll* panelScroll = nullptr;

    /// Position where the mouse button was pressed. Reset when a drag starts.
    std::optional<QPoint> press;
    // Also tells whether the entry is connected: `connectSignals` and `setPanelVisible` test
    // whether it is empty.
    Connections connections;

    // Saved separately for each window.
    bool isDisplayWindowVisible = true;
    // Holds the wanted state, which can be true before the panel exists, as it is right after
    // `load`.
    bool isPanelVisible = false;
    // The tab to open when the panel is created. Afterwards it follows the user's choice.
    QString panelTab;

    void load();
    void save() const;

    void buildHeader();
    void setPanelVisible(bool visible);
    void refresh();
    void refreshWindowButton();
    /// Returns false for the settings below the info bar, because they handle clicks themselves.
    bool isOnInfoBar(const QPoint& position) const {
        // The position of a mouse event is relative to the whole entry, so it is converted to the
        // info bar first.
        return infoBar->rect().contains(infoBar->mapFrom(&widget, position));
    }
};

CameraWidget::CameraWidget(CameraKey camera, VideoArea* pictures, std::optional<std::uint64_t> group)
    : m_impl(new Impl(*this, camera, pictures, group)) {
    HelpFilter::addHelp(this, "Camera Widget");
    setAcceptDrops(true);
    setFrameShape(QFrame::Box);
    setLineWidth(2);
    setObjectName("cameraWidget");
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    // The order matters: `buildHeader` creates the panel's button, without which `setPanelVisible`
    // does nothing, and the panel starts with the tab that `load` has read.
    m_impl->load();
    m_impl->buildHeader();
    m_impl->refresh();
    // The flag is already true here, so the call creates and shows the panel but finds no change
    // to save.
    if (m_impl->isPanelVisible)
        m_impl->setPanelVisible(true);
    setSelected(m_impl->cameras.isCameraSelected(camera));
}

// Defined here because `Impl` is only complete in this file.
CameraWidget::~CameraWidget() = default;

CameraKey CameraWidget::cameraKey() const {
    return m_impl->key;
}

void CameraWidget::Impl::buildHeader() {
    auto* header = new QWidget;
    header->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    header->setFixedHeight(25);
    auto* layout = new QHBoxLayout(header);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    layout->addWidget(infoBar);
    widget.layout()->addWidget(header);
    // Without buttons, `showWindow` and `showPanel` stay null. `refreshWindowButton` and
    // `setPanelVisible` rely on that to do nothing in a group's list.
    if (group)
        return;

    auto* buttons = new ToolBar(16);
    showWindow = buttons->add("Show/hide", "show_camera.ico", "Show/hide camera window", &widget,
                              [this](bool show) { cameras.setCameraVisible(key, show); });
    showWindow->setCheckable(true);
    refreshWindowButton();
    if (cameras.isControlWindow())
        showPanel = buttons->add("Control Panel", "down_arrow.ico", "Show control panel", &widget,
                                 [this] { setPanelVisible(!isPanelVisible); });
    layout->addWidget(buttons);
}

// State saved in the configuration file

namespace {
// The prefix differs from the one of the view settings, so the two don't overwrite each other:
// camera 3 has "CameraWidget_3" here and "CameraWindow_3" there.
QString groupName(CameraKey camera) {
    return QString("CameraWidget_%1").arg(camera);
}
} // namespace

void CameraWidget::Impl::load() {
    const WindowConfiguration file(cameras.window(), groupName(key));
    // The current values serve as defaults, so a missing entry leaves its member unchanged.
    isDisplayWindowVisible = file.value("DisplayWindowVisible", isDisplayWindowVisible).toBool();
    isPanelVisible = file.value("ControlPanelVisible", isPanelVisible).toBool();
    panelTab = file.value("ControlPanelTab", panelTab).toString();
}

void CameraWidget::Impl::save() const {
    WindowConfiguration file(cameras.window(), groupName(key));
    file.setValue("DisplayWindowVisible", isDisplayWindowVisible);
    file.setValue("ControlPanelVisible", isPanelVisible);
    file.setValue("ControlPanelTab", panelTab);
}

void CameraWidget::Impl::setPanelVisible(bool visible) {
    if (!showPanel)
        return;
    // Hiding a panel that was never shown doesn't create it.
    if (!panel && visible) {
        panel = new CameraControlPanel(camera, pictures, panelTab);
        widget.layout()->addWidget(panelScroll = new PanelScroll(panel));
        connect(panel, &CameraControlPanel::sigTabChanged, &widget, [this](const QString& tab) {
            panelTab = tab;
            save();
        });
        // The panel can be created before or after the entry is connected. If it comes later, it
        // has to catch up here. If it comes earlier, `connectSignals` takes care of it.
        if (!connections.isEmpty())
            panel->connectSignals();
    }
    if (panel)
        panelScroll->setVisible(visible);
    showPanel->setIcon(loadIcon(visible ? "up_arrow.ico" : "down_arrow.ico"));
    showPanel->setToolTip(visible ? "Hide Camera Details" : "Show Camera Details");
    // Stores the new state and compares it with the old one in one step, so the file is only
    // written after a real change.
    if (visible == std::exchange(isPanelVisible, visible))
        return;
    save();
}

// Displayed state

void CameraWidget::Impl::refresh() {
    const CameraState state = camera->state();
    infoBar->setName(camera->name());
    // Entries in a group's list don't show the camera's state.
    if (group)
        return;
    infoBar->setIcon(cameraStateIcon(*camera));
    QString toolTip = "Click to select " + camera->name();
    // The states are tested in the same order as in `cameraStateIcon`, so that text and icon agree
    // if several apply.
    if (state.isPaused())
        toolTip += "\nStatus: Paused";
    else if (state.isRecording())
        toolTip += "\nStatus: Recording";
    else if (state.isLive())
        toolTip += "\nStatus: Live";
    else if (state.isReviewing())
        toolTip += "\nStatus: Reviewing";
    else if (state.isExporting())
        toolTip += "\nStatus: Exporting";
    // Completes the status line. A live camera without frames gets "Status: Live, but no frames
    // come". A paused camera that is left out shows the pause icon, so only this text tells the
    // reason.
    if ((state.isRecording() || state.isLive()) && camera->deliversNoFrames())
        toolTip += ", but no frames come";
    else if (camera->isOmittedByFormat())
        toolTip += ", but left out: the size or format of its frames has changed";
    infoBar->setToolTip(CommonQt::plainToolTip(toolTip));
}

void CameraWidget::Impl::refreshWindowButton() {
    if (!showWindow)
        return;
    // The state comes from the window's cameras, not from the click, so the button also follows
    // changes made elsewhere.
    const bool isVisible = cameras.isCameraVisible(key);
    showWindow->setChecked(isVisible);
    showWindow->setIcon(loadIcon(isVisible ? "hide_camera.ico" : "show_camera.ico"));
}

// Shows the selection, and passes it on to the camera only from a complete entry in the control
// window's record perspective. Other entries just mark their info bar and keep the black border,
// so they can't change which cameras are selected there.
void CameraWidget::setSelected(bool selected) {
    const bool isRecordable =
        theApplication->isRecordPerspective() && m_impl->cameras.isControlWindow() && !m_impl->group;
    m_impl->infoBar->setSelected(selected);
    const QString look =
        QString("#cameraWidget { border: 2px solid %1; }").arg(selected && isRecordable ? "blue" : "black");
    // Setting a style sheet makes Qt style the widget and its children again, so it is skipped if
    // nothing changes.
    if (look != styleSheet())
        setStyleSheet(look);
    // This entry also listens to `sigSelectionChanged`, so the camera must not emit it for an
    // unchanged value, or the two would call each other without end.
    if (isRecordable)
        m_impl->camera->setSelected(selected);
}

void CameraWidget::connectSignals() {
    Connections& connections = m_impl->connections;
    // A second call does nothing, so no signal is handled twice.
    if (!connections.isEmpty())
        return;
    const Camera* camera = m_impl->camera.get();
    const auto refresh = [this] { m_impl->refresh(); };
    connections += connect(camera, &Camera::sigStateChanged, this, refresh);
    connections += connect(camera, &Camera::sigStatusChanged, this, refresh);
    connections += connect(camera, &Camera::sigChanged, this, refresh);
    connections += connect(camera, &Camera::sigSelectionChanged, this, &CameraWidget::setSelected);
    // The border and the button depend on the perspective too, so both are set again from the
    // current state, even if the selection is the same.
    connections += connect(theApplication.get(), &Application::sigPerspectiveChanged, this, [this] {
        setSelected(m_impl->camera->isSelected());
        m_impl->refreshWindowButton();
    });
    connections += connect(&m_impl->cameras, &WindowCameras::sigVisibleCameraSetChanged, this,
                           [this] { m_impl->refreshWindowButton(); });
    connections += connect(
        camera, &Camera::sigEmbedDialogRecreate, this,
        [this] {
            // Tested when the signal arrives, because the panel may be created after this
            // connection.
            if (m_impl->panel)
                m_impl->panel->recreateControlPage();
        },
        Qt::QueuedConnection);
    if (m_impl->panel)
        m_impl->panel->connectSignals();
}

void CameraWidget::disconnectSignals() {
    // The empty list also marks the entry as disconnected: a panel created from now on stays
    // unconnected until the next `connectSignals`.
    m_impl->connections.clear();
    if (m_impl->panel)
        m_impl->panel->disconnectSignals();
}

// Clicks and dragged cameras

void CameraWidget::mousePressEvent(QMouseEvent* event) {
    // Forgets the previous press first, so a press outside the info bar can't lead to a drag or a
    // selection.
    m_impl->press.reset();
    if (m_impl->isOnInfoBar(event->pos()))
        m_impl->press = event->pos();
}

void CameraWidget::mouseMoveEvent(QMouseEvent* event) {
    // Only vertical movement counts, by at least half the height of the info bar. With a height of
    // 25, the integer division gives 12, so a drag starts 12 pixels above or below the press.
    if (!m_impl->press || theApplication->isReviewPerspective() ||
        std::abs(event->y() - m_impl->press->y()) < m_impl->infoBar->height() / 2)
        return;
    // Without a press, the release that ends the drag isn't taken for a click.
    m_impl->press.reset();
    startCameraDrag(&m_impl->cameras, m_impl->key, m_impl->group);
}

void CameraWidget::mouseReleaseEvent(QMouseEvent* event) {
    // A click must begin and end on the info bar. Entries in a group's list can be dragged but not
    // selected by a click.
    if (event->button() != Qt::LeftButton || !m_impl->press || !m_impl->isOnInfoBar(event->pos()) ||
        m_impl->group)
        return;
    const Qt::KeyboardModifiers keys = event->modifiers();
    // The keys must match exactly. Shift together with Alt, for example, is neither of these
    // combinations and selects a single camera.
    const SelectionType type = keys == Qt::ShiftModifier                           ? SelectionType::Range
                               : keys == Qt::ControlModifier                       ? SelectionType::Toggle
                               : keys == (Qt::ControlModifier | Qt::ShiftModifier) ? SelectionType::AddRange
                                                                                   : SelectionType::Single;
    // The entry only reports the click, because a range also concerns other entries, which it
    // doesn't know.
    emit sigSelectEvent(this, type);
}

void CameraWidget::dragEnterEvent(QDragEnterEvent* event) {
    // The drop object is built anew from the event's data each time, so nothing has to be kept
    // between entering and dropping.
    CameraDrop(event->mimeData(), &m_impl->cameras, m_impl->group, m_impl->key).onEnter(event);
}

void CameraWidget::dropEvent(QDropEvent* event) {
    CameraDrop(event->mimeData(), &m_impl->cameras, m_impl->group, m_impl->key).onDrop(event);
}

} // namespace Ostrel
