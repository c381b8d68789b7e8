/*
 * Shows a camera's settings on pages below a tab bar, and creates each page when its tab is first
 * selected. Tabs are identified by their text: selectTab() turns a name into an index, page()
 * finds or creates the widget, and the other pages are hidden. The page "Control" is special
 * because its widget comes from the driver and can disappear or be replaced, after which the tabs
 * are listed again.
 */
#include "application/cameras/camera_control_panel.h"

#include "application/cameras/camera_compression.h"
#include "application/cameras/camera_convert.h"
#include "application/cameras/camera_driver_widget.h"
#include "application/widgets/help_filter.h"

#include <QPointer>
#include <QSignalBlocker>
#include <QTabBar>
#include <QVBoxLayout>

namespace Ostrel {

struct CameraControlPanel::Impl {
    Impl(CameraControlPanel& owner, const CameraHandle& itsCamera, VideoArea* itsPictures)
        : panel(owner), camera(itsCamera), pictures(itsPictures) {}

    CameraControlPanel& panel;
    const CameraHandle camera;
    VideoArea* const pictures;
    QTabBar* const tabs = new QTabBar;
    // Remembered for pages created later: page() connects them at once if the panel is already
    // connected.
    bool isConnected = false;
    // Each page is null until it is first shown.
    CameraDriverWidget* driver = nullptr;
    CameraConvert* conversion = nullptr;
    CameraCompression* compression = nullptr;
    /// Created by the driver, which may also delete it.
    QPointer<QWidget> control;

    void listTabs();
    /// Selects the first tab if there is none with this name.
    void selectTab(const QString& name);
    QWidget* page(const QString& name);
};

CameraControlPanel::CameraControlPanel(const CameraHandle& camera, VideoArea* pictures, const QString& tab)
    : m_impl(new Impl(*this, camera, pictures)) {
    setToolTip("Camera control panel");
    setLineWidth(1);
    setFrameShape(QFrame::Box);
    setFrameShadow(QFrame::Sunken);
    m_impl->tabs->setExpanding(false);
    m_impl->tabs->setUsesScrollButtons(false);
    auto* layout = new QVBoxLayout(this);
    layout->setSpacing(0);
    layout->setContentsMargins(4, 4, 4, 4);
    layout->setAlignment(Qt::AlignTop);
    layout->addWidget(m_impl->tabs);
    m_impl->listTabs();
    m_impl->selectTab(camera->isReviewCamera() ? "Conversion" : tab);
    // Connected after the first selection. Together with the blocked signals in listTabs() and
    // selectTab(), this keeps selections made by the program from being reported as the user's.
    connect(m_impl->tabs, &QTabBar::currentChanged, this, [this](int index) {
        m_impl->selectTab(m_impl->tabs->tabText(index));
        emit sigTabChanged(currentTab());
    });
}

CameraControlPanel::~CameraControlPanel() = default;

// Runs again whenever a page is added to a connected panel, so a page's connectSignals() must do
// nothing if it is already connected.
void CameraControlPanel::connectSignals() {
    m_impl->isConnected = true;
    if (m_impl->driver)
        m_impl->driver->connectSignals();
    if (m_impl->conversion)
        m_impl->conversion->connectSignals();
    if (m_impl->compression)
        m_impl->compression->connectSignals();
}

void CameraControlPanel::disconnectSignals() {
    m_impl->isConnected = false;
    if (m_impl->driver)
        m_impl->driver->disconnectSignals();
    if (m_impl->conversion)
        m_impl->conversion->disconnectSignals();
    if (m_impl->compression)
        m_impl->compression->disconnectSignals();
}

QString CameraControlPanel::currentTab() const {
    return m_impl->tabs->tabText(m_impl->tabs->currentIndex());
}

void CameraControlPanel::recreateControlPage() {
    // Must be read first, because listTabs() removes all tabs.
    const QString shown = currentTab();
    // Deleting the widget also clears the QPointer, so page() will ask the driver again instead of
    // returning the old widget.
    delete m_impl->control;
    m_impl->camera->embedDialog(true);
    m_impl->listTabs();
    // Example: if "Control" was shown and a live camera's driver offers no widget any more, the
    // tab is gone and "Driver" gets selected.
    m_impl->selectTab(shown);
}

void CameraControlPanel::Impl::listTabs() {
    // Removing the current tab makes another one current. Unblocked, the signal would select that
    // tab and create its page, although the list is still being rebuilt.
    const QSignalBlocker blocker(tabs);
    while (tabs->count() > 0)
        tabs->removeTab(0);
    const auto add = [this](const char* name, const char* toolTip) {
        tabs->setTabToolTip(tabs->addTab(name), toolTip);
    };
    if (!camera->isReviewCamera())
        add("Driver", "Driver configuration");
    add("Conversion", "Transform the camera output");
    add("Record", "Modify how the video is recorded");
    // Only tests whether there is a widget. `control` remains null until the tab is selected.
    if (camera->embedDialog(false))
        add("Control", "Configure the camera");
}

void CameraControlPanel::Impl::selectTab(const QString& name) {
    int shown = 0;
    for (int index = 0; index < tabs->count(); ++index)
        if (tabs->tabText(index) == name)
            shown = index;
    {
        const QSignalBlocker blocker(tabs);
        tabs->setCurrentIndex(shown);
    }
    // Uses the text of the tab found, not `name`, which may not exist. The members are read only
    // after this call, because it may set one of them.
    QWidget* const shownPage = page(tabs->tabText(shown));
    for (QWidget* other : std::initializer_list<QWidget*>{driver, conversion, compression, control})
        if (other)
            other->setVisible(other == shownPage);
}

/// Returns a tab's page. It is created on first use.
QWidget* CameraControlPanel::Impl::page(const QString& name) {
    // The caller must store the page in its member before calling this, because connectSignals()
    // reaches the pages through the members.
    const auto addPage = [this](auto* page) {
        panel.layout()->addWidget(page);
        if (isConnected)
            panel.connectSignals();
        return page;
    };
    if (name == "Driver")
        return driver ? driver : addPage(driver = new CameraDriverWidget(camera));
    if (name == "Conversion")
        return conversion ? conversion : addPage(conversion = new CameraConvert(camera, pictures));
    if (name == "Record")
        return compression ? compression : addPage(compression = new CameraCompression(camera));
    // Also asks again if the driver has deleted its widget since. If there is none now, the result
    // is null and selectTab() hides all other pages.
    if (!control && (control = camera->embedDialog(false))) {
        HelpFilter::addHelp(control, "Control Panel Control");
        addPage(control.data());
    }
    return control;
}

} // namespace Ostrel
