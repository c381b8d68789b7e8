/*
 * Creates the managers and later releases them in a fixed order. `close` tolerates managers that
 * don't exist, so it can also be called before `createManagers` or a second time.
 */
#include "application/engine/application_impl.h"
#include "application/engine/camera_access.h"
#include "application/engine/cameras/camera_manager.h"
#include "application/engine/library/recordings_manager.h"
#include "application/engine/operation_manager.h"

#include <boost/make_shared.hpp>

namespace Ostrel {

void Application::createManagers() {
    CameraServices::install(std::make_unique<CameraAccess>());
    m_impl->managers.camera = boost::make_shared<CameraManager>();
    m_impl->managers.operation = boost::make_shared<OperationManager>();
    m_impl->managers.recordings = boost::make_shared<RecordingsManager>();
}

void Application::close() {
    Managers& managers = m_impl->managers;
    if (managers.operation) {
        // Work in progress is ended first, while the recordings and camera managers are still
        // held.
        managers.operation->finish();
        managers.operation->clearRecordFileSinks();
    }
    managers.recordings.reset();
    managers.operation.reset();
    managers.camera.reset();
    managers.window.reset();
    // Wait now, while the user can still be shown an error if saving fails.
    ConfigurationFile::waitUntilStored();
}

} // namespace Ostrel
