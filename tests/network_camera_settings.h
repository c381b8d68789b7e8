#pragma once

#include "application/engine/cameras/camera_settings.h"
#include "supplementary/devicedrivers/rtspcam/camera_config.h"

#include <QByteArray>

#include <cstring>

/// Returns the settings for a network camera, as the wizard creates them. Needs the library `ostrel_rtsp`.
inline Ostrel::Camera::Settings networkCameraSettings(const QString& name, const QByteArray& url) {
    IpCameraConfig config;
    config.setUrl(CameraUrl(url));
    Ostrel::Camera::Settings settings;
    settings.Name = name;
    settings.DriverModule = "rtspcam.dll";
    settings.CompressionFilterModule = "ccdata.dll";
    settings.Conversion.push_back(Common::Conversion::Step("h264cvt"));
    std::memcpy(settings.DriverSettings.data(), &config, sizeof config);
    std::memcpy(settings.DeviceInfo.hostConfigCopy, &config, sizeof config);
    return settings;
}
