#pragma once

#include "application/engine/operations/camera_settings.h"
#include "common/system/text.h"
#include "supplementary/devicedrivers/virtcam/camera_config.h"

#include <QCoreApplication>

#include <cstring>

/// Settings of a virtual camera that plays the test clip beside the program.
inline Ostrel::Camera::Settings virtualCameraSettings(const QString& name) {
    VirtualCamera::CameraConfig config{};
    Common::toWide((QCoreApplication::applicationDirPath() + "/data/fox.avi").toUtf8().constData(),
                   config.path, std::size(config.path));
    config.useFileRate = true;
    Ostrel::Camera::Settings settings;
    settings.Name = name;
    settings.DriverModule = "virtcam.dll";
    std::memcpy(settings.DriverSettings.data(), &config, sizeof config);
    std::memcpy(settings.DeviceInfo.hostConfigCopy, &config, sizeof config);
    return settings;
}
