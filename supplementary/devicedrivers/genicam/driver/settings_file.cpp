#include "supplementary/devicedrivers/genicam/driver/settings_file.h"

#include "common/system/profile_file.h"
#include "common/system/system.h"

GenicamSettings readGenicamSettings() {
    const Common::ProfileFile file(std::string(Common::System::userFolder().c_str()) +
                                   "/Ventrock/GenICam/Config/genicam.ini");
    const auto text = [&](const char* key) {
        return QString::fromStdString(file.readText("Application", key, "")).remove('"').trimmed();
    };
    const auto isOn = [&](const char* key, bool usually) {
        const QString value = text(key).toLower();
        return value.isEmpty() ? usually : value != "false" && value != "0";
    };
    return {.downloadXml = isOn("DownloadXML", true),
            .localXmlDeviceIds = text("DownloadXMLStreamingDeviceID"),
            .isLocalXmlUnzipped = isOn("UseXMLType", true),
            .verboseLogging = isOn("VerboseLogging", false),
            .streamingDebug = isOn("StreamingDebug", false),
            .isLeaderSizeSet = isOn("setLeaderSize", false),
            .isTrailerSizeSet = isOn("setTrailerSize", false),
            .leaderSize = file.readInt("Application", "LeaderSize", 0),
            .trailerSize = file.readInt("Application", "TrailerSize", 0)};
}
