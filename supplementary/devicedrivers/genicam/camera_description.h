#pragma once

#include "supplementary/devicedrivers/genapi/exceptions.h"
#include "supplementary/devicedrivers/genapi/node_map.h"
#include "supplementary/devicedrivers/genicam/camera_services.h"

#include <memory>

/// Loads the XML description of a camera and returns its features, connected to `port`. The description comes
/// from the camera or, if the settings say so, from a local file. Descriptions from cameras are stored in a
/// folder of the user's data. The name of the stored file is that of the file in the camera (GigE Vision), or
/// consists of the camera's model and serial number (USB3 Vision). Both functions throw if there is an error.
namespace CameraDescription {

/// Thrown if a slow camera hasn't sent its whole description yet. The next attempt continues where this one
/// stopped.
class UnfinishedException : public GenICam_3_1::NoResponseException {
    using NoResponseException::NoResponseException;
};

std::unique_ptr<GenApi::NodeMap> loadGige(const std::shared_ptr<GenApi::Port>& port,
                                          CameraServices& services);
std::unique_ptr<GenApi::NodeMap> loadUsb3(const std::shared_ptr<GenApi::Port>& port,
                                          CameraServices& services);

} // namespace CameraDescription
