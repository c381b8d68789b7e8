/*
 * Has the camera manager follow operations being started, stopped and paused, and changes of the
 * application's state. `Qt::UniqueConnection` makes a repeated call harmless, as no slot gets
 * connected twice. The application and its operation manager have to exist before the call.
 */
#include "application/engine/application.h"
#include "application/engine/operations/camera_manager.h"
#include "application/engine/operations/operation_manager.h"

namespace Ostrel {

void CameraManager::connectSignals() {
    const OperationManager* const operations = theApplication->operationManager();
    connect(operations, &OperationManager::sigStartOperation, this, &CameraManager::onStartOperation,
            Qt::UniqueConnection);
    connect(operations, &OperationManager::sigStopOperation, this, &CameraManager::onStopOperation,
            Qt::UniqueConnection);
    connect(operations, &OperationManager::sigPauseRecord, this, &CameraManager::onPauseRecord,
            Qt::UniqueConnection);
    connect(theApplication.get(), &Application::sigStateChanged, this,
            &CameraManager::onApplicationStateChanged, Qt::UniqueConnection);
}

} // namespace Ostrel
