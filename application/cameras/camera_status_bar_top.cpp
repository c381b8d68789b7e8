/*
 * Shows a camera's icon, status and zoom level above the picture, next to the buttons for its
 * view. The bar holds no view settings: clicks leave as signals, and the owner passes the
 * resulting state back through `setZoom`, which updates the label and the zoom buttons together.
 */
#include "application/cameras/camera_status_bar_top.h"

#include "application/widgets/status_bar_label.h"
#include "application/widgets/tool_bar.h"
#include "common/common_qt/qt_helper.h"

#include <QHBoxLayout>
#include <QMouseEvent>
#include <QToolButton>

namespace Ostrel {

namespace {
constexpr int iconSize = 22;
}

CameraStatusBarTop::CameraStatusBarTop()
    : m_icon(new QLabel),
      m_status(new StatusBarLabel("Camera Status", 100, true)),
      m_zoom(new StatusBarLabel("Zoom level", 40)),
      m_buttons(new ToolBar(16)) {
    setObjectName("CameraWindowStatusBarTop");
    setStyleSheet("#CameraWindowStatusBarTop, #StatusBarLabel { color: white; background-color: black; }");
    setFixedHeight(25);

    m_icon->setStyleSheet("background: white");
    m_icon->hide();
    m_status->setAlignment(Qt::AlignLeft | Qt::AlignVCenter);

    m_buttons->setStyleSheet(m_buttons->styleSheet() + "QToolBar { background-color: lightGrey; }");
    // Connects a button to a signal without arguments and uses the text as the tool tip too. "Zoom
    // fit" is added separately, because its signal carries the checked state.
    const auto add = [this](const QString& text, const QString& icon, auto signal) {
        return m_buttons->add(text, icon, text, this, [this, signal] { emit(this->*signal)(); });
    };
    add("Settings", "display_settings.ico", &CameraStatusBarTop::sigSettings);
    add("Actions", "menu.ico", &CameraStatusBarTop::sigActions);
    m_fit = m_buttons->add("Zoom fit", "../graphics/zoom_fit.png", "Toggle zoom-fit", this,
                           [this](bool fit) { emit sigFit(fit); });
    m_fit->setCheckable(true);
    m_noZoom = add("No zoom (Ctrl+N)", "zoom_none.ico", &CameraStatusBarTop::sigNoZoom);
    m_zoomIn = add("Zoom in (Ctrl+Plus)", "zoom_in.ico", &CameraStatusBarTop::sigZoomIn);
    m_zoomOut = add("Zoom out (Ctrl+Minus)", "zoom_out.ico", &CameraStatusBarTop::sigZoomOut);
    for (QAction* action : {m_zoomIn, m_zoomOut})
        static_cast<QToolButton*>(m_buttons->widgetForAction(action))->setAutoRepeat(true);
    add("Hide camera window", "hide_camera.ico", &CameraStatusBarTop::sigHide);
    // This must follow the last `add`, because it only reaches buttons that already exist.
    for (QAction* action : m_buttons->actions())
        m_buttons->widgetForAction(action)->setFixedSize(19, 21);

    auto* layout = new QHBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    layout->addWidget(m_icon);
    layout->addWidget(m_status);
    layout->addWidget(m_zoom);
    layout->addWidget(m_buttons);
}

void CameraStatusBarTop::setIcon(const QString& icon) {
    // Avoids loading the same file again. The name is empty at first, which matches the hidden
    // icon.
    if (icon == m_iconName)
        return;
    m_iconName = icon;
    m_icon->setPixmap(icon.isEmpty() ? QPixmap() : CommonQt::pixmapFromIconFile(icon, iconSize));
    m_icon->setVisible(!icon.isEmpty());
}

void CameraStatusBarTop::setStatus(const QString& text) {
    m_status->setValue(text);
}

void CameraStatusBarTop::setZoom(const Zoom& zoom) {
    // If only the program's setting fits the pictures, `isFitted` is true here: the zoom buttons
    // are disabled, and the fit button is disabled too but stays unchecked.
    const bool isFitted = zoom.isPossible && (zoom.isFitted || zoom.isAlwaysFitted);
    const bool canZoom = zoom.isPossible && !isFitted;
    m_zoom->setValue(QString("%1X").arg(zoom.factor, 0, 'f', 1));
    m_fit->setChecked(zoom.isFitted);
    m_fit->setEnabled(!zoom.isAlwaysFitted);
    // Compares the exact factor, not the rounded text. At 1.04 the label shows "1.0X", but "No
    // zoom" is still enabled.
    m_noZoom->setEnabled(canZoom && zoom.factor != 1);
    m_zoomIn->setEnabled(canZoom);
    m_zoomOut->setEnabled(canZoom);
    // The action's text is its normal tool tip, so this also restores it when the fit ends.
    for (QAction* action : {m_noZoom, m_zoomIn, m_zoomOut})
        action->setToolTip(isFitted ? "Auto-fit is enabled" : action->text());
    for (QAction* action : {m_fit, m_noZoom, m_zoomIn, m_zoomOut})
        action->setVisible(zoom.showsButtons);
}

void CameraStatusBarTop::mouseReleaseEvent(QMouseEvent* event) {
    // Qt sends the release to the widget that got the press, even if the mouse has left it. The
    // check lets the user cancel a click by moving off the bar.
    if (event->button() == Qt::LeftButton && rect().contains(event->pos()))
        emit sigClicked();
}

} // namespace Ostrel
