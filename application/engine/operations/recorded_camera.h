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
    /// On the recording thread. Empty when the camera's frames aren't compressed; raises when
    /// they are and this one can't be, for nobody could read a plain frame among them.
    virtual Common::FrameHandle compressFrame(const Common::FrameHandle& frame) = 0;
};

/// The order of the keys is that of the streams in the files.
using RecordedCameras = std::map<CameraKey, boost::shared_ptr<RecordedCamera>>;
using CameraDescriptions = std::map<CameraKey, Lumetra::ExportFilter::CameraData>;

} // namespace Ostrel
