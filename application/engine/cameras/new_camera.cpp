/*
 * Fills the settings of a new camera from its opened driver: the identity, configuration and
 * device description are taken over, and the data type and default filters determine the
 * conversion.
 */
#include "application/engine/cameras/new_camera.h"

#include "application/engine/hosting/streaming_device.h"

#include <algorithm>

namespace Ostrel {

Camera::Settings::Block settingsBlock(const Common::BufferHandle& configuration) {
    Camera::Settings::Block block{};
    // A configuration that is longer than the block is cut off; after a shorter one, the zeros
    // from the initialization remain.
    if (configuration)
        std::copy_n(configuration->getData(), std::min<std::size_t>(configuration->getSize(), block.size()),
                    block.begin());
    return block;
}

Camera::Settings newCameraSettings(const QString& name, const StreamingDevice& device) {
    Camera::Settings settings;
    settings.Name = name;
    settings.DriverModule = device.moduleName();
    settings.DriverModel = device.deviceIdentifier();
    settings.DriverSettings = settingsBlock(device.config());
    settings.DeviceInfo = device.info();
    settings.Conversion = Camera::defaultConversionFor(device.dataType(), device.defaultConversionFilters());
    return settings;
}

} // namespace Ostrel
