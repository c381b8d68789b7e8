#pragma once

#include "application/engine/cameras/camera.h"
#include "common/data/conversion_step.h"
#include "interfaces/export_filter.h"
#include "interfaces/streaming_device_info.h"

#include <array>
#include <string>

namespace Ostrel {

/// The stored settings of a camera. The layout of the archive is defined by `serialize` in the source file,
/// not by the order of these fields. It must not change, because cameras stored by earlier versions must stay
/// readable.
struct Camera::Settings {
    using Block = std::array<std::uint8_t, StreamingDeviceInfo::configSize>;

    QString Name;
    /// Maximum number of frames per second on the screen; 0: no limit.
    std::uint32_t MaxDisplayFrameRate = 30;
    /// Name by which the driver's module is stored.
    QString DriverModule;
    QString DriverModel;
    Block DriverSettings{};
    StreamingDeviceInfo DeviceInfo{};
    Common::Conversion::Sequence Conversion;
    Common::Conversion::Sequence ExportConversion;
    /// Name by which the compression filter's module is stored. Empty if frames are recorded uncompressed.
    QString CompressionFilterModule;
    Block CompressionFilterSettings{};
    /// Number of frames to skip after each frame that is kept.
    std::int32_t FrameSkip = 0;

    Settings() { DeviceInfo.size = StreamingDeviceInfo::blockSize; }
    /// Creates the settings for a review camera.
    explicit Settings(const Lumetra::ExportFilter::CameraData& stream);

    /// Returns the settings as the text of an archive, which is stored in the configuration file.
    std::string toArchive() const;
    /// Throws a `std::exception` if `text` isn't such an archive.
    static Settings fromArchive(const std::string& text);
};

} // namespace Ostrel
