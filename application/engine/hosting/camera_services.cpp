/*
 * Holds the one installed implementation of the camera services and supplies the behavior without
 * cameras. Functions that need a camera throw, while the general ones answer as if the program
 * were live and had enough memory.
 */
#include "application/engine/hosting/camera_services.h"

#include "common/system/raise.h"

#include <ios>

namespace Ostrel {

namespace {
std::unique_ptr<CameraServices> installed;

// Being noreturn, this lets the functions below that return a value end without a return
// statement.
[[noreturn]] void raiseInvalidCamera(CameraKey camera) {
    Common::raiseUnlogged(Common::text("Invalid camera (key:", std::hex, camera, ")"));
}
} // namespace

CameraServices& CameraServices::instance() {
    static CameraServices noCameras;
    return installed ? *installed : noCameras;
}

void CameraServices::install(std::unique_ptr<CameraServices> services) {
    // Destroys the previous services, so a reference from instance() must not be kept across this
    // call.
    installed = std::move(services);
}

Common::FrameHandle CameraServices::readFrame(CameraKey camera, std::uint64_t) {
    raiseInvalidCamera(camera);
}
int CameraServices::generalControl(CameraKey camera, std::uint16_t, int,
                                   const std::array<std::intptr_t, 7>&) {
    raiseInvalidCamera(camera);
}
void CameraServices::updateDriverSettings(CameraKey camera) {
    raiseInvalidCamera(camera);
}
void CameraServices::recreateEmbeddedDialog(CameraKey camera) {
    raiseInvalidCamera(camera);
}
bool CameraServices::isLive() {
    return true;
}
std::shared_ptr<void> CameraServices::suspendAcquisition(CameraKey) {
    return nullptr;
}
bool CameraServices::checkMemoryLimit() {
    return true;
}

} // namespace Ostrel
