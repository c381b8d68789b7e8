#include "supplementary/devicedrivers/virtcam/camera_config.h"

#include "common/system/profile_file.h"
#include "common/system/text.h"
#include "supplementary/devicedrivers/virtcam/pixel_format.h"

#include <algorithm>
#include <filesystem>

namespace VirtualCamera {

namespace {

constexpr char section[] = "General";
constexpr char fileNameKey[] = "Default File Name";
constexpr char formatKey[] = "Default Image Format";
constexpr char frameRateKey[] = "Default Frame Rate";
constexpr char useFileRateKey[] = "Use AVI Frame Rate";
constexpr char folderKey[] = "Select AVI File Path";

constexpr char ownClip[] = "/data/fox.avi";

Common::ProfileFile profile() {
    return Common::ProfileFile("RivoraVirtualDriver.INF");
}

} // namespace

std::string CameraConfig::clip() const {
    const std::u16string_view whole(path, std::size(path));
    return Common::toUtf8(whole.substr(0, whole.find(u'\0')));
}

bool CameraConfig::setClip(const std::string& clip) {
    const std::u16string text = Common::toUtf16(clip);
    if (text.size() >= std::size(path))
        return false;
    std::fill(std::copy(text.begin(), text.end(), path), std::end(path), u'\0');
    return true;
}

CameraConfig defaultConfig(const std::string& programFolder) {
    const Common::ProfileFile file = profile();
    CameraConfig config{.path = {},
                        .pixelFormat = file.readInt(section, formatKey, defaultPixelFormat),
                        .useFileRate = file.readInt(section, useFileRateKey, 1),
                        .frameRate = file.readInt(section, frameRateKey, 30),
                        .bytesPerPixel = 8,
                        .redBits = 16,
                        .greenBits = 16,
                        .blueBits = 16,
                        .redStart = 32,
                        .greenStart = 16,
                        .blueStart = 0,
                        .grayBits = 64};
    config.setClip(file.readText(section, fileNameKey, programFolder + ownClip));
    findOwnClip(config, programFolder);
    return config;
}

void findOwnClip(CameraConfig& config, const std::string& programFolder) {
    const std::string clip = config.clip();
    std::error_code error;
    if (clip.ends_with(ownClip) && !std::filesystem::exists(clip, error) && !error)
        config.setClip(programFolder + ownClip);
}

void saveDefaults(const CameraConfig& config) {
    const Common::ProfileFile file = profile();
    file.writeText(section, fileNameKey, config.clip());
    file.writeText(section, formatKey, std::to_string(config.pixelFormat));
    file.writeText(section, frameRateKey, std::to_string(config.frameRate));
    file.writeText(section, useFileRateKey, std::to_string(config.useFileRate));
}

std::string clipFolder() {
    return profile().readText(section, folderKey, "/");
}

void saveClipFolder(const std::string& folder) {
    profile().writeText(section, folderKey, folder);
}

} // namespace VirtualCamera
