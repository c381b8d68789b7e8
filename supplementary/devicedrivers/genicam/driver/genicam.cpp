/*
 * Creates the device for a GenICam camera: the context gets a factory that it can call again for a
 * new manager, and is returned only if opening succeeds.
 */
#include "supplementary/devicedrivers/genicam/driver/genicam_driver_context.h"
#include "supplementary/devicedrivers/genicam/driver/transports.h"

namespace DeviceDriver {

const char* const label = "GenICam Compliant Device";

std::unique_ptr<Device> openDevice(const Host& host, const OpenParameters& parameters) {
    auto context =
        std::make_unique<GenicamDriverContext>(host, [model = parameters.model](CameraServices& services) {
            return makeCameraManager(model, services);
        });
    if (!context->open(parameters))
        return {};
    return context;
}

} // namespace DeviceDriver
