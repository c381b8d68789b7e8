/*
 * Forwards requests from hosted modules to the camera and operation managers. Each call looks its
 * manager up anew and has an answer for when there is none: the base class, a null pointer or
 * doing nothing.
 */
#include "application/engine/camera_access.h"

#include "application/engine/application.h"
#include "application/engine/cameras/camera_manager.h"
#include "application/engine/operation_manager.h"
#include "application/engine/recording/record.h"

namespace Ostrel {

namespace {

// Not stored, because this object is installed before the camera manager is created, and
// `Application::close` releases that manager.
CameraManager* cameras() {
    return theApplication ? theApplication->cameraManager() : nullptr;
}
OperationManager* operations() {
    return theApplication ? theApplication->operationManager() : nullptr;
}

} // namespace

Common::FrameHandle CameraAccess::readFrame(CameraKey camera, std::uint64_t frameNumber) {
    return cameras() ? cameras()->camera(camera)->readFrame(frameNumber, true)
                     : CameraServices::readFrame(camera, frameNumber);
}

int CameraAccess::generalControl(CameraKey camera, std::uint16_t code, int value,
                                 const std::array<std::intptr_t, 7>& arguments) {
    if (!cameras())
        return CameraServices::generalControl(camera, code, value, arguments);
    // The driver takes `value` as the first of eight arguments, so the seven others move up by
    // one: `arguments[0]` becomes `all[1]`, and `arguments[6]` becomes `all[7]`.
    std::array<DeviceDriver::Argument, 8> all{value};
    std::copy(arguments.begin(), arguments.end(), all.begin() + 1);
    return cameras()->camera(camera)->generalControl(code, all);
}

void CameraAccess::updateDriverSettings(CameraKey camera) {
    if (cameras())
        cameras()->camera(camera)->updateDriverSettings();
}

void CameraAccess::recreateEmbeddedDialog(CameraKey camera) {
    if (cameras())
        cameras()->camera(camera)->recreateEmbedDialog();
}

bool CameraAccess::isLive() {
    // Without an application object, there are no recordings to review, so pictures count as live.
    return !theApplication || theApplication->isRecordPerspective();
}

std::shared_ptr<void> CameraAccess::suspendAcquisition(CameraKey camera) {
    return operations() ? operations()->suspendAcquisition({camera}) : nullptr;
}

bool CameraAccess::checkMemoryLimit() {
    return Record::checkMemoryLimit(true, nullptr);
}

} // namespace Ostrel
