#include "common/system/text.h"
#include "supplementary/devicedrivers/virtcam/virtual_camera.h"

namespace DeviceDriver {

namespace {

/// Names the host the filter that makes colours of the mosaic.
void describeMosaic(const std::string& programFolder, const OpenParameters& opening) {
    const std::string module = programFolder + "/ConversionFilters/MosaicFilter.dll";
    Common::toWide(module.c_str(), opening.info.entry2Module, std::size(opening.info.entry2Module));
    Common::toWide("GBRG", opening.legacyConversionSettings[1], textBufferSize / sizeof(char16_t));
}

} // namespace

const char* const label = "Rivora Virtual Grabber";

std::unique_ptr<Device> openDevice(const Host& host, const OpenParameters& opening) {
    auto camera = std::make_unique<VirtualCamera::Camera>(host);
    if (opening.config)
        camera->restoreConfig(opening.config);
    else if (!camera->setUp(opening.parent))
        return {};
    camera->describe(opening.info);
    if (!opening.config && opening.info.videoFormat == std::uint32_t(Common::VideoFormat::BayerGbrg))
        describeMosaic(host.programFolder(), opening);
    return camera;
}

} // namespace DeviceDriver
