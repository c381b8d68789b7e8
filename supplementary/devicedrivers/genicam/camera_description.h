#pragma once

#include "supplementary/devicedrivers/genapi/exceptions.h"
#include "supplementary/devicedrivers/genapi/node_map.h"
#include "supplementary/devicedrivers/genicam/camera_services.h"

#include <memory>

/// The features of a camera, from the description that it brings along or that the settings name
/// instead, connected to its port. What was read stays in a folder of the user's data, by the name
/// that the camera gives it. Both raise what is wrong.
namespace CameraDescription {

/// A slow camera hasn't sent all of it yet: the next attempt continues.
class UnfinishedException : public GenICam_3_1::NoResponseException {
    using NoResponseException::NoResponseException;
};

std::unique_ptr<GenApi::NodeMap> loadGige(const std::shared_ptr<GenApi::Port>& port,
                                          CameraServices& services);
std::unique_ptr<GenApi::NodeMap> loadUsb3(const std::shared_ptr<GenApi::Port>& port,
                                          CameraServices& services);

} // namespace CameraDescription
