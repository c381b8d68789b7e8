#include "application/engine/cameras/camera_settings.h"

#include "application/engine/cameras/stored_blocks.h"

#include <boost/serialization/array.hpp>

#include <algorithm>
#include <sstream>

namespace Ostrel {

namespace {

/// A block in its stored form. The archive contains the number of bytes, followed by the bytes as numbers.
struct StoredBlock {
    std::uint8_t bytes[StreamingDeviceInfo::configSize];
};

} // namespace

Camera::Settings::Settings(const Lumetra::ExportFilter::CameraData& stream) : Settings() {
    Name = stream.name;
    Conversion = ExportConversion = stream.conversion;
    if (!stream.compression)
        return;
    CompressionFilterModule = stream.compression->module;
    CompressionFilterSettings = stream.compression->config;
}

} // namespace Ostrel

namespace boost::serialization {

/// Loads or saves the settings. Strings and blocks are converted to and from their stored forms.
template <typename Archive>
void serialize(Archive& archive, Ostrel::Camera::Settings& settings, unsigned) {
    const auto text = [&archive](const char* tag, QString& text) {
        Ostrel::QVQString stored{text};
        archive& make_nvp(tag, stored);
        text = stored.text;
    };
    const auto block = [&archive](const char* tag, Ostrel::Camera::Settings::Block& block) {
        Ostrel::StoredBlock stored;
        std::copy(block.begin(), block.end(), stored.bytes);
        archive& make_nvp(tag, stored.bytes);
        std::copy_n(stored.bytes, block.size(), block.begin());
    };
    Ostrel::SerializeDataType deviceInfo{settings.DeviceInfo};

    text("Name", settings.Name);
    archive& make_nvp("MaxDisplayFrameRate", settings.MaxDisplayFrameRate);
    text("DriverModule", settings.DriverModule);
    text("DriverModel", settings.DriverModel);
    block("DriverSettings", settings.DriverSettings);
    archive& make_nvp("DeviceInfo", deviceInfo);
    archive& make_nvp("Conversion", settings.Conversion);
    archive& make_nvp("ExportConversion", settings.ExportConversion);
    text("CompressionFilterModule", settings.CompressionFilterModule);
    block("CompressionFilterSettings", settings.CompressionFilterSettings);
    archive& make_nvp("FrameSkip", settings.FrameSkip);
}

} // namespace boost::serialization

namespace Ostrel {

std::string Camera::Settings::toArchive() const {
    std::ostringstream stream;
    Common::TextArchive(stream) << *this;
    return stream.str();
}

Camera::Settings Camera::Settings::fromArchive(const std::string& text) {
    std::istringstream stream(text);
    boost::archive::text_iarchive archive(stream);
    Settings settings;
    archive >> settings;
    return settings;
}

} // namespace Ostrel
