// Creates the configuration for a new user, with one virtual camera that plays the test clip. An existing
// configuration isn't changed.

#include "application/engine/application.h"
#include "application/engine/cameras/camera_manager.h"
#include "application/engine/cameras/new_camera.h"
#include "application/engine/hosting/streaming_device.h"
#include "application/engine/settings.h"
#include "common/system/raise.h"

#include <boost/make_shared.hpp>

#include <QCoreApplication>
#include <QFile>

#include <cstdio>

using namespace Ostrel;

namespace {

// Needs `theApplication` and its managers, because the new camera goes through the camera manager,
// which also saves it.
void addVirtualCamera() {
    const QString module = "virtcam.dll";
    bool created = false;
    const StreamingDevice device("Camera", module, &created, 0, Application::driverModels(module).value(0),
                                 nullptr, true, nullptr, 0);
    CameraManager& cameras = *theApplication->cameraManager();
    cameras.addCamera(newCameraSettings("Camera", device));
    cameras.save(true);
}

} // namespace

// If the configuration file already exists, the program creates no managers and returns 0. An
// exception of any type during the setup is printed and gives the exit code 1.
int main(int argc, char** argv) {
    QCoreApplication application(argc, argv);
    theApplication = boost::make_shared<Application>();
    int result = 0;
    try {
        if (!QFile::exists(Application::configurationFilePath())) {
            theApplication->createManagers();
            // This is a copy, so the change to `AutoFit` has no effect until `setSettings` passes
            // it back.
            Application::Settings settings = theApplication->settings();
            settings.AutoFit = true;
            theApplication->setSettings(settings);
            addVirtualCamera();
        }
    } catch (...) {
        std::fprintf(stderr, "No virtual camera could be prepared: %s\n",
                     Common::currentExceptionText().c_str());
        result = 1;
    }
    // This also runs after an exception and when there was nothing to create. The global pointer
    // is released while the Qt application object still exists, since that is destroyed only when
    // `main` returns.
    theApplication->close();
    theApplication.reset();
    return result;
}
