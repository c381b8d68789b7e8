#include "application/shell/first_steps.h"

#include "application/engine/cameras/camera_manager.h"
#include "application/engine/settings.h"
#include "application/shell/new_camera_wizard.h"
#include "application/shell/overview_wizard.h"
#include "application/shell/window_manager.h"

#include <QPointer>

namespace Ostrel {

namespace {
QPointer<OverviewWizard> overviewWizard;
/// True if the new camera wizard has been shown since the overview was opened.
bool newCameraWizardShown = false;
} // namespace

void showOverviewWizard(bool atStartup) {
    Application::Settings settings = theApplication->settings();
    const bool isWanted = !atStartup || settings.ShowOverviewWizard || settings.FirstApplicationRun;
    settings.FirstApplicationRun = false;
    theApplication->setSettings(settings);
    if (!isWanted)
        return;
    if (overviewWizard) {
        overviewWizard->raise();
        return;
    }
    newCameraWizardShown = false;
    overviewWizard = new OverviewWizard;
    if (atStartup)
        // Offer the camera from the event loop, after the overview has closed, because the next wizard
        // doesn't return until the user closes it.
        QObject::connect(
            overviewWizard, &QWizard::finished, theApplication->windowManager(),
            [] {
                if (!newCameraWizardShown && !theApplication->windowManager()->isClosingAll())
                    offerFirstCamera();
            },
            Qt::QueuedConnection);
    overviewWizard->show();
}

bool isOverviewWizardOpen() {
    return overviewWizard;
}

void setNewCameraWizardShown() {
    newCameraWizardShown = true;
}

void offerFirstCamera() {
    if (theApplication->settings().UseCameraWizard && theApplication->isRecordPerspective() &&
        theApplication->cameraManager()->cameraCount(false) == 0)
        NewCameraWizard(true).exec();
}

} // namespace Ostrel
