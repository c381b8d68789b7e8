#pragma once

#include "interfaces/device_driver.h"

#include <QString>

/// The functions exported by a driver's module. Functions that it doesn't export are null.
struct DriverFunctions {
    DeviceDriver::QvGetErrorString qvGetErrorString = nullptr;
    DeviceDriver::SdOpen sdOpen = nullptr;
    DeviceDriver::SdClose sdClose = nullptr;
    DeviceDriver::SdGetConfig sdGetConfig = nullptr;
    DeviceDriver::SdSetConfig sdSetConfig = nullptr;
    DeviceDriver::SdShowDialog sdShowDialog = nullptr;
    DeviceDriver::SdEmbedDialog sdEmbedDialog = nullptr;
    DeviceDriver::SdGetFlags sdGetFlags = nullptr;
    DeviceDriver::SdGetPingPongInfo sdGetPingPongInfo = nullptr;
    DeviceDriver::SdPrepareRecord sdPrepareRecord = nullptr;
    DeviceDriver::SdPrepareRecordEx sdPrepareRecordEx = nullptr;
    DeviceDriver::SdRecordFrame sdRecordFrame = nullptr;
    DeviceDriver::SdRecordFrameEx sdRecordFrameEx = nullptr;
    DeviceDriver::SdEndRecord sdEndRecord = nullptr;
    DeviceDriver::SdNotify sdNotify = nullptr;
    DeviceDriver::SdGeneralControl sdGeneralControl = nullptr;

    /// Loads the module. Throws if the file can't be loaded as a library. Returns an error message if the
    /// library isn't a camera driver or lacks a required function, and an empty string on success.
    QString load(const QString& path);
};
