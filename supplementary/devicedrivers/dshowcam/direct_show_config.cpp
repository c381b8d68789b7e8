#include "supplementary/devicedrivers/dshowcam/direct_show_config.h"

#include "common/system/profile_file.h"

namespace DirectShow {

namespace {

constexpr char section[] = "Stored Configuration";
constexpr char key[] = "Settings";

Common::ProfileFile profile() {
    return Common::ProfileFile("dshowcam_x64.ini");
}

} // namespace

DirectShowConfig latestConfig() {
    DirectShowConfig config;
    profile().readBlock(section, key, &config, sizeof config);
    return config;
}

void saveLatestConfig(const DirectShowConfig& config) {
    profile().writeBlock(section, key, &config, sizeof config);
}

} // namespace DirectShow
