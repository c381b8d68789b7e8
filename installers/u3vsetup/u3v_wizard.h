#pragma once

#include "installers/u3vsetup/device_manager.h"

#include <QWizard>

/// Lets the user choose which cameras to install or uninstall.
class U3VWizard : public QWizard {
    Q_OBJECT
public:
    explicit U3VWizard(const DeviceManager& manager);

private:
    void showAbout();
};
