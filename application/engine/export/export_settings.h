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
    /// The review cameras to export.
    std::set<CameraKey> cameras;

    bool oneFramePerFile = false;
    // What the names of such files contain
    bool addFrameNumber = false;
    FileNameTimestamp fileNameTimestamp = None;
    /// True if each camera gets its own folder.
    bool createCameraFolders = false;
    /// Time of the first and the last frame to export. 0: export from the beginning, or up to the end.
    Common::Timestamp startTime;
    Common::Timestamp stopTime;
};
using ExportSettingsHandle = boost::shared_ptr<ExportSettings>;

} // namespace Ostrel
