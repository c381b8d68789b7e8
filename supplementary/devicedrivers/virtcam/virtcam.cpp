/*
 * Opens a virtual camera for the host and describes its format. With a stored configuration, the
 * camera is restored; otherwise it is set up anew, which may ask the user.
 */
#include "common/system/text.h"
#include "supplementary/devicedrivers/virtcam/virtual_camera.h"

namespace DeviceDriver {

namespace {

/// Names the conversion filter that the host should use to restore the colors of a Bayer mosaic.
void describeMosaic(const std::string& programFolder, const OpenParameters& parameters) {
    const std::string module = programFolder + "/ConversionFilters/MosaicFilter.dll";
    Common::toWide(module.c_str(), parameters.info.entry2Module, std::size(parameters.info.entry2Module));
    // The size is divided because `toWide` is given a count of characters, not bytes.
    Common::toWide("GBRG", parameters.legacyConversionSettings[1], textBufferSize / sizeof(char16_t));
}

} // namespace

const char* const label = "Rivora Virtual Grabber";

// Returns null if the user cancels the setup. Exceptions, such as for a missing clip, pass through
// to the caller.
std::unique_ptr<Device> openDevice(const Host& host, const OpenParameters& parameters) {
    auto camera = std::make_unique<VirtualCamera::Camera>(host);
    if (parameters.config)
        camera->restoreConfig(parameters.config);
    else if (!camera->setUp(parameters.parent))
        return {};
    // Must come before the check below, which reads the video format that is filled in here.
    camera->describe(parameters.info);
    if (!parameters.config && parameters.info.videoFormat == std::uint32_t(Common::VideoFormat::BayerGbrg))
        describeMosaic(host.programFolder(), parameters);
    return camera;
}

} // namespace DeviceDriver
