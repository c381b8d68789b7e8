#pragma once

#include "application/engine/hosting/camera_services.h"
#include "interfaces/export_filter.h"

#include <map>

namespace Ostrel {

/// A live camera as a recording sees it.
class RecordedCamera {
public:
    virtual ~RecordedCamera() = default;

    /// Name, data type before conversion, conversion and compression as they are now. In the main
    /// thread.
    virtual Lumetra::ExportFilter::CameraData description() const = 0;
};

/// The order of the keys is that of the streams in the files.
using RecordedCameras = std::map<CameraKey, boost::shared_ptr<RecordedCamera>>;
using CameraDescriptions = std::map<CameraKey, Lumetra::ExportFilter::CameraData>;

} // namespace Ostrel
