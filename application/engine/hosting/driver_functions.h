#pragma once

#include "interfaces/device_driver.h"

#include <QString>

/// The functions that a driver's module exports, null where it has none.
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

    /// Raises when the file is no library. What else is wrong with the module is the answer.
    QString load(const QString& path);
};
