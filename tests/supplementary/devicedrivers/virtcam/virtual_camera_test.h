#pragma once

#include "application/engine/hosting/streaming_device.h"
#include "common/system/log.h"
#include "common/system/text.h"
#include "supplementary/devicedrivers/virtcam/camera_config.h"
#include "tests/supplementary/devicedrivers/virtcam/avi_file.h"

#include <boost/make_shared.hpp>
#include <gmock/gmock.h>

#include <QCoreApplication>
#include <QFile>
#include <QTemporaryDir>

#include <array>
#include <cstring>
#include <memory>
#include <string>
#include <vector>

using VirtualCamera::CameraConfig;

/// Opens cameras in the program's host, and creates the files that they play.
class VirtualCameraTest : public testing::Test {
protected:
    using DeviceHandle = std::unique_ptr<StreamingDevice>;

    VirtualCameraTest() {
        const auto log = boost::make_shared<Common::Log>("");
        log->setListener([this](const Common::Log::Item& item) { messages.push_back(item.message.c_str()); });
        Common::Log::setInstance(log);
    }
    ~VirtualCameraTest() override { Common::Log::setInstance({}); }

    /// Returns settings with a frame rate so high that the camera doesn't wait between frames.
    static CameraConfig configFor(const std::string& clip, int pixelFormat = 2) {
        CameraConfig config{};
        Common::toWide(clip.c_str(), config.path, std::size(config.path));
        config.pixelFormat = pixelFormat;
        config.frameRate = 1'000'000;
        return config;
    }
    static std::string foxClip() {
        return QCoreApplication::applicationDirPath().toStdString() + "/data/fox.avi";
    }
    std::string write(const QByteArray& bytes, const char* name = "clip.avi") const {
        QFile file(folder.filePath(name));
        if (!file.open(QIODevice::WriteOnly) || file.write(bytes) != bytes.size())
            ADD_FAILURE() << name << " can't be written";
        return file.fileName().toStdString();
    }

    /// Opens a stored camera. The host passes the settings to the driver twice: when it opens the camera, and
    /// afterwards.
    static DeviceHandle open(const CameraConfig& config) { return open(config, config); }
    static DeviceHandle open(const CameraConfig& saved, const CameraConfig& config) {
        StreamingDeviceInfo info{};
        std::memcpy(info.hostConfigCopy, &saved, sizeof saved);
        std::array<std::uint8_t, StreamingDeviceInfo::configSize> block{};
        std::memcpy(block.data(), &config, sizeof config);
        return std::make_unique<StreamingDevice>("Camera", "virtcam.dll", nullptr, 0, "", block.data(), false,
                                                 &info, 0);
    }
    static CameraConfig configOf(const StreamingDevice& device) {
        CameraConfig config;
        std::memcpy(&config, device.config()->getData(), sizeof config);
        return config;
    }
    static Common::FrameHandle nextFrame(StreamingDevice& device) { return device.recordFrame(false); }

    const QTemporaryDir folder;
    std::vector<std::string> messages;
};
