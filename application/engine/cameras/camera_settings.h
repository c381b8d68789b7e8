#pragma once

#include "application/engine/cameras/camera.h"
#include "common/data/conversion_step.h"
#include "interfaces/export_filter.h"
#include "interfaces/streaming_device_info.h"

#include <array>
#include <string>

namespace Ostrel {

/// A camera as it is stored. The archive's layout is that of `save`, whatever the order here;
/// stored cameras of earlier versions must stay readable.
struct Camera::Settings {
    using Block = std::array<std::uint8_t, StreamingDeviceInfo::configSize>;

    QString Name;
    /// Frames a second on the screen; 0: no limit.
    std::uint32_t MaxDisplayFrameRate = 30;
    /// The name by which the driver's module is stored.
    QString DriverModule;
    QString DriverModel;
    Block DriverSettings{};
    StreamingDeviceInfo DeviceInfo{};
    Common::Conversion::Sequence Conversion;
    Common::Conversion::Sequence ExportConversion;
    /// Empty: no compression.
    QString CompressionFilterModule;
    Block CompressionFilterSettings{};
    /// Frames left out after each one that is kept.
    std::int32_t FrameSkip = 0;

    Settings() { DeviceInfo.size = StreamingDeviceInfo::blockSize; }
    /// Those of a recorded stream.
    explicit Settings(const Lumetra::ExportFilter::CameraData& stream);

    /// The text of an archive, as the configuration file holds it.
    std::string toArchive() const;
    /// Raises a `std::exception` for a text that is no such archive.
    static Settings fromArchive(const std::string& text);
};

} // namespace Ostrel
