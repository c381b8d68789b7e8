#pragma once

#include "application/engine/cameras/camera_settings.h"
#include "common/system/text.h"
#include "supplementary/devicedrivers/virtcam/camera_config.h"

#include <QCoreApplication>

#include <cstring>

/// Returns the settings for a virtual camera that plays `clip` or, by default, the test clip next to the
/// program.
inline Ostrel::Camera::Settings virtualCameraSettings(const QString& name, QString clip = {},
                                                      int pixelFormat = 0) {
    if (clip.isEmpty())
        clip = QCoreApplication::applicationDirPath() + "/data/fox.avi";
    VirtualCamera::CameraConfig config{};
    Common::toWide(clip.toUtf8().constData(), config.path, std::size(config.path));
    config.pixelFormat = pixelFormat;
    config.useFileRate = true;
    Ostrel::Camera::Settings settings;
    settings.Name = name;
    settings.DriverModule = "virtcam.dll";
    std::memcpy(settings.DriverSettings.data(), &config, sizeof config);
    std::memcpy(settings.DeviceInfo.hostConfigCopy, &config, sizeof config);
    return settings;
}
