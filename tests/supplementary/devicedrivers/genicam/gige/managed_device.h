/*
 * Bundles a camera manager with its test services, so that tests can connect a camera, start it
 * with arm() and take pictures in a few calls.
 */
#pragma once

#include "common/data/video_data_type.h"
#include "supplementary/devicedrivers/genicam/genicam_stream.h"
#include "supplementary/devicedrivers/genicam/gige/gige_camera_manager.h"
#include "supplementary/devicedrivers/genicam/gige/gige_registers.h"
#include "tests/supplementary/devicedrivers/genicam/gige/test_services.h"

/// Stands in for the part of the driver that manages one camera.
struct ManagedDevice {
    TestServices services;
    // Holds on to the services, which therefore have to be declared first.
    GigeCameraManager manager{services};
    int disconnects = 0;

    ManagedDevice() {
        QObject::connect(&manager, &GenicamCameraManager::sigCameraDisconnected, [this] { ++disconnects; });
    }
    // Needs a connected camera: elements 4 and 5 of its information are the addresses of the
    // camera and of this computer.
    std::uint32_t read(GigeRegister::Address address) {
        GenicamCameraManager::DeviceInformation deviceInformation;
        manager.currentIdentifier(&deviceInformation);
        GigePort port({QHostAddress(deviceInformation[4]), QHostAddress(deviceInformation[5]), "ve0", {}},
                      services);
        return GigeRegister::read(port, address);
    }
    // The format follows the camera's current size, with 8 bits per pixel and rows without
    // padding.
    bool arm() {
        const GenicamCameraHandle camera = manager.currentCamera();
        const auto width = std::uint32_t(camera->width()), height = std::uint32_t(camera->height());
        return manager.prepareRecordEx(
            Common::VideoDataType::create(8, width, width, height, Common::VideoFormat::Monochrome));
    }
    bool receivesPicture() { return manager.currentCamera()->stream()->takeFrame().frame != nullptr; }
};
