#pragma once

#include "application/engine/hosting/camera_services.h"
#include "application/engine/hosting/export_filter_wrapper.h"

#include <set>

namespace Ostrel {

/// What the user wants to export. The export pane creates this from its controls and uses it to estimate the
/// space that the export needs. `ExportControl` carries it out.
struct ExportSettings {
    enum FileNameTimestamp : int { None = 0, Raw = 1, Automatic = 2, MillisecondsSinceStartOfDay = 3 };

    /// The format's label and its filter, opened for `Operation::Export`.
    QString format;
    ExportFilterWrapper::Handle filter;
    QString folder;
    /// Cameras of the recording under review that are still to be exported.
    std::set<CameraKey> cameras;

    bool oneFramePerFile = false;
    // Of the names of such files.
    bool addFrameNumber = false;
    FileNameTimestamp fileNameTimestamp = None;
    /// A folder for each camera.
    bool createCameraFolders = false;
    /// 0: from the first frame, to the last.
    Common::Timestamp startTime;
    Common::Timestamp stopTime;
};
using ExportSettingsHandle = boost::shared_ptr<ExportSettings>;

} // namespace Ostrel
