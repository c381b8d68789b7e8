#include "supplementary/devicedrivers/genicam/driver/legacy_conversion.h"

#include "common/system/text.h"

#include <vector>

using Common::PackType;
using Common::VideoFormat;

namespace {

struct Step {
    const char* module;
    const char* setting;
};

std::vector<Step> stepsFor(const GenicamPixelFormat& pixels) {
    std::vector<Step> steps;
    if (pixels.packing != PackType::None)
        steps.push_back({"unpackx.dll", pixels.packing == PackType::BitwiseLsb   ? "LSB"
                                        : pixels.packing == PackType::BitwiseMsb ? "MSB"
                                                                                 : "10To12"});
    else if (Common::isYuv422Format(pixels.format))
        steps.push_back(
            {"altyuvfilter.dll", pixels.format == VideoFormat::YCbCr422Bt601 ? "YCBCR" : "CBYCR"});
    if (Common::isBayerFormat(pixels.format)) {
        constexpr const char* orders[] = {"GRBG", "GBRG", "RGGB", "BGGR"};
        const auto order = std::uint32_t(pixels.format) - std::uint32_t(VideoFormat::BayerGrbg);
        steps.push_back({"MosaicFilter.dll", orders[order]});
    }
    return steps;
}

} // namespace

void describeLegacyConversion(const FrameFormat& format, const std::string& programFolder,
                              const DeviceDriver::OpenParameters& parameters) {
    char16_t* const modules[] = {parameters.info.entry1Module, parameters.info.entry2Module};
    int entry = 0;
    for (const Step& step : stepsFor(format.pixels)) {
        const std::string path = programFolder + "/ConversionFilters/" + step.module;
        Common::toWide(path.c_str(), modules[entry], std::size(parameters.info.entry1Module));
        if (parameters.legacyConversionSettings[entry])
            Common::toWide(step.setting, parameters.legacyConversionSettings[entry],
                           DeviceDriver::textBufferSize / sizeof(char16_t));
        ++entry;
    }
}
