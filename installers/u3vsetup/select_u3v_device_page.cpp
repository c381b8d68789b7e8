#include "installers/u3vsetup/select_u3v_device_page.h"

#include "installers/u3vsetup/messages.h"

#include <QCoreApplication>
#include <QPushButton>
#include <QVBoxLayout>

#include <algorithm>

namespace {

const char installInstructions[] =
    "Instructions: \n1. Close all applications which may be using a USB3 Vision camera.\n"
    "2. Connect all USB3 Vision cameras.\n3. Press 'Refresh List' to show detected cameras.\n"
    "4. Select cameras to use with an Ventrock software package.\n"
    "5. Click Next to install drivers for selected cameras. \n\n"
    "If the connected camera does not appear in the list, uninstall the current USB3 Vision camera driver "
    "and retry the above steps.\n";
const char uninstallInstructions[] =
    "Instructions: \n1. Close all applications which may be using a USB3 Vision camera.\n"
    "2. Highlight the drivers below to select them for removal.\n"
    "3. Click Next to uninstall selected drivers. \n";

QString labelOf(UsbDevice::State state) {
    switch (state) {
    case UsbDevice::State::Ready:
        return " [Ready To Be Installed]";
    case UsbDevice::State::OnUsb2Port:
        return " [Connected to a USB2 Port]";
    case UsbDevice::State::NoCamera:
        return " [Detected as non-USB3 Vision camera]";
    case UsbDevice::State::Old:
        return " [Detected as a USB 1 or USB 2 device]";
    case UsbDevice::State::Unknown:
        break;
    }
    return " [Unknown Device]";
}

const char installedLabel[] = " [Installed]";

} // namespace

SelectU3VDevicePage::SelectU3VDevicePage(const DeviceManager& manager, const IntroPage& intro)
    : m_manager(manager), m_intro(intro), m_instructions(new QLabel), m_deviceList(new QListWidget) {
    setTitle("USB3 Vision Camera Selection");
    // Don't let the user go back from the next page, because that wouldn't undo the changes to the computer.
    setCommitPage(true);
    setButtonText(QWizard::CommitButton, "&Next >");
    m_instructions->setWordWrap(true);
    m_deviceList->setObjectName("m_deviceList");
    m_deviceList->setSelectionMode(QAbstractItemView::MultiSelection);
    m_deviceList->setWordWrap(true);
    m_deviceList->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    m_deviceList->setStyleSheet(
        "QListView::item::selected:active { color: white; background-color: darkblue }"
        "QListView::item::selected:!active { color: white; background-color: darkblue }");
    connect(m_deviceList, &QListWidget::itemSelectionChanged, this, &QWizardPage::completeChanged);
    auto* const refresh = new QPushButton("Refresh List");
    connect(refresh, &QPushButton::clicked, this, &SelectU3VDevicePage::refreshList);

    auto* const layout = new QVBoxLayout(this);
    layout->addWidget(m_instructions);
    layout->addWidget(refresh, 0, Qt::AlignLeft);
    layout->addWidget(m_deviceList, 1);
}

void SelectU3VDevicePage::initializePage() {
    m_instructions->setText(m_intro.isUninstall() ? uninstallInstructions : installInstructions);
    m_deviceList->clear();
    refreshList();
}

/// To install, the user may continue without selecting a camera, because cameras can be installed later.
bool SelectU3VDevicePage::isComplete() const {
    return !m_intro.isUninstall() || !selected().empty();
}

bool SelectU3VDevicePage::validatePage() {
    const bool isDone = m_intro.isUninstall() ? uninstallUSBDrivers() : installUSBDrivers();
    // Even if some cameras have failed, others may have been changed.
    if (!isDone)
        refreshList();
    return isDone;
}

// The list

/// Updates the list and keeps the selection.
void SelectU3VDevicePage::refreshList() {
    const std::vector<DeviceManager::Camera> before = selected();
    m_deviceList->clear();
    m_cameras.clear();
    addHeader("USB3 Vision Cameras");
    m_intro.isUninstall() ? listInstalled() : listPluggedIn();
    for (int row = 0; row < m_deviceList->count(); ++row) {
        QListWidgetItem* const item = m_deviceList->item(row);
        const QVariant number = item->data(Qt::UserRole);
        item->setSelected(number.isValid() &&
                          std::any_of(before.begin(), before.end(), [&](const auto& camera) {
                              return camera.model == m_cameras[number.toInt()].model;
                          }));
    }
}

/// Lists the installed cameras, including those that aren't plugged in.
void SelectU3VDevicePage::listInstalled() {
    for (const InstalledCameras::Entry& entry : m_manager.installed())
        addCamera({entry.model, entry.description(), {}}, installedLabel);
}

void SelectU3VDevicePage::listPluggedIn() {
    const auto installed = m_manager.installed();
    QStringList others;
    for (const UsbDevice& device : m_manager.devices()) {
        const bool isInstalled = std::any_of(installed.begin(), installed.end(),
                                             [&](const auto& entry) { return entry.model == device.model; });
        const QString label = isInstalled ? installedLabel : labelOf(device.state);
        if (device.isCamera())
            addCamera({device.model, device.description, device.driver}, label);
        else
            others.append(device.description + label);
    }
    addHeader("Other USB Detected Devices");
    addText(
        "If your USB3 Vision camera is in this list, please connect it to a USB3 port and refresh the list");
    // Don't let the user select devices that aren't cameras. Installing a keyboard, for example, would give
    // users the right to read it.
    for (const QString& text : others)
        addText(text)->setFlags(Qt::NoItemFlags);
}

QListWidgetItem* SelectU3VDevicePage::addText(const QString& text) {
    auto* const item = new QListWidgetItem(text, m_deviceList);
    item->setFlags(Qt::ItemIsEnabled);
    return item;
}

void SelectU3VDevicePage::addHeader(const QString& text) {
    QFont font = m_deviceList->font();
    font.setBold(true);
    addText(text)->setFont(font);
}

void SelectU3VDevicePage::addCamera(const DeviceManager::Camera& camera, const QString& label) {
    auto* const item = new QListWidgetItem(camera.description + label, m_deviceList);
    item->setData(Qt::UserRole, int(m_cameras.size()));
    m_cameras.push_back(camera);
}

std::vector<DeviceManager::Camera> SelectU3VDevicePage::selected() const {
    std::vector<DeviceManager::Camera> cameras;
    for (const QListWidgetItem* item : m_deviceList->selectedItems())
        cameras.push_back(m_cameras[item->data(Qt::UserRole).toInt()]);
    return cameras;
}

// Installing and uninstalling

bool SelectU3VDevicePage::installUSBDrivers() {
    std::vector<DeviceManager::Camera> cameras = selected();
    if (cameras.empty())
        return ask(this, "USB3 Vision Installer",
                   "No devices have been selected.  In order to use a USB Vision camera with the software, a "
                   "driver must be installed for that camera first. \n\nDo you wish to proceed and install "
                   "the USB Vision cameras later?  The USB Vision installer is " +
                       QCoreApplication::applicationFilePath() + ".");
    const auto installed = m_manager.installed();
    const auto firstInstalled =
        std::stable_partition(cameras.begin(), cameras.end(), [&](const DeviceManager::Camera& camera) {
            return std::none_of(installed.begin(), installed.end(),
                                [&](const auto& entry) { return entry.model == camera.model; });
        });
    if (firstInstalled == cameras.begin()) {
        if (!ask(this, "USB3 Vision Installer",
                 "All of the selected devices are already installed.\n"
                 "Do you want to forcibly reinstall these devices?"))
            return false;
    } else if (firstInstalled != cameras.end()) {
        QString text = "The following devices are already installed:\n";
        for (auto camera = firstInstalled; camera != cameras.end(); ++camera)
            text += camera->description + '\n';
        if (!ask(this, "USB3 Vision Installer", text + "\nDo you want to install the remaining devices?"))
            return false;
        cameras.erase(firstInstalled, cameras.end());
    }
    return m_manager.install(this, cameras);
}

bool SelectU3VDevicePage::uninstallUSBDrivers() {
    return ask(this, "Warning",
               "You are about to a remove the driver for all selected devices. Do you wish to proceed?") &&
           m_manager.uninstall(this, selected());
}
