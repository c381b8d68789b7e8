/*
 * Maintains the ordered list of controls changed in a device, and loads and saves the latest
 * settings as the raw bytes of a DirectShowConfig. Loading and saving share one section, key and
 * file, so both must use the same struct layout.
 */
#include "supplementary/devicedrivers/dshowcam/direct_show_config.h"

#include "common/system/profile_file.h"
#include "common/system/raise.h"
#include "common/system/system.h"

#include <algorithm>

namespace DirectShow {

namespace {

constexpr char section[] = "Stored Configuration";
constexpr char key[] = "Settings";

/// Returns the file with the latest settings. It is in the user's folder, or in a subfolder if a distributor
/// has configured one.
Common::ProfileFile profile() {
    const std::string name = "dshowcam_x64.ini";
    std::string folder = Common::ProfileFile("rivora7_64.ini").readText("General", "OEMConfigLocation", "");
    // A folder of a\b thus gives a/b/Config/dshowcam_x64.ini below the user's folder.
    std::replace(folder.begin(), folder.end(), '\\', '/');
    return Common::ProfileFile(
        folder.empty() ? name : Common::text(Common::System::userFolder(), '/', folder, "/Config/", name));
}

} // namespace

void SourceSettings::set(std::uint32_t control, std::int32_t value) {
    // The count may come from a stored block, so limit it to the array before using it as a range.
    const auto end = controls.begin() + std::clamp<std::int32_t>(controlCount, 0, controls.size());
    // Setting control 2 in the list 1, 2, 3 gives 1, 3, 2, and the count stays 3.
    auto last =
        std::remove_if(controls.begin(), end, [&](const Control& each) { return each.id == control; });
    // Only true if all 64 entries are in use and none had this id. Drops the oldest one to make
    // room.
    if (last == controls.end())
        last = std::move(controls.begin() + 1, controls.end(), controls.begin());
    *last++ = {control, value};
    controlCount = static_cast<std::int32_t>(last - controls.begin());
}

DirectShowConfig latestConfig() {
    DirectShowConfig config;
    profile().readBlock(section, key, &config, sizeof config);
    return config;
}

void saveLatestConfig(const DirectShowConfig& config) {
    profile().writeBlock(section, key, &config, sizeof config);
}

} // namespace DirectShow
