#include "installers/u3vsetup/device_manager.h"

#include "installers/u3vsetup/install_progress_dialog.h"
#include "installers/u3vsetup/messages.h"

#include <QFileInfo>

namespace {

/// Returns the field `text` of all cameras in one line, without duplicates.
QString joined(const std::vector<DeviceManager::Camera>& cameras, QString DeviceManager::Camera::*text) {
    QStringList texts;
    for (const DeviceManager::Camera& camera : cameras)
        texts.append((camera.*text).isEmpty() ? "none" : camera.*text);
    texts.removeDuplicates();
    return texts.join(", ");
}

} // namespace

QStringList DeviceManager::unusable() const {
    QStringList cameras;
    for (const UsbDevice& device : devices())
        if (InstalledCameras::contains(m_computer, device.model) && !QFileInfo(device.node).isWritable())
            cameras.append(device.description);
    return cameras;
}

bool DeviceManager::install(QWidget* parent, const std::vector<Camera>& cameras) const {
    return change(parent, "/install",
                  "Device driver installing ...\nDevice: " + joined(cameras, &Camera::description) +
                      "\nPrevious Driver: " + joined(cameras, &Camera::driver),
                  "Driver installation has failed ", cameras);
}

bool DeviceManager::uninstall(QWidget* parent, const std::vector<Camera>& cameras) const {
    return change(parent, "/uninstall",
                  "Device driver uninstalling ...\nDevice: " + joined(cameras, &Camera::description),
                  "Driver uninstallation has failed ", cameras);
}

bool DeviceManager::change(QWidget* parent, const char* action, const QString& text, const QString& failure,
                           const std::vector<Camera>& cameras) const {
    QStringList arguments{action};
    for (const Camera& camera : cameras)
        arguments.append(camera.model.text());
    InstallProgressDialog progress(text, parent);
    switch (progress.run(m_asRoot + arguments)) {
    case InstallProgressDialog::Success:
        return true;
    case InstallProgressDialog::Failure:
        showError(parent, failure + "\n\nError " + progress.output());
        break;
    case InstallProgressDialog::NotPermitted:
        showError(parent, "The Ventrock USB3 Vision installer must be run as an administrator!\n\n"
                          "An administrator can type this in a terminal:\n\nsudo '" +
                              m_asRoot.last() + "' " + arguments.join(' '));
        break;
    case InstallProgressDialog::Canceled:
        break;
    }
    return false;
}
