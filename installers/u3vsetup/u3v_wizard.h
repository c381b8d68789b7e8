#pragma once

#include "installers/u3vsetup/device_manager.h"

#include <QWizard>

/// Lets the person choose the cameras that are to be used, or no longer.
class U3VWizard : public QWizard {
    Q_OBJECT
public:
    explicit U3VWizard(const DeviceManager& manager);

private:
    void showAbout();
};
