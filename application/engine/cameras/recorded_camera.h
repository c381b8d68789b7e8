#pragma once

#include "application/engine/hosting/camera_services.h"
#include "application/engine/hosting/compression_filter.h"
#include "interfaces/export_filter.h"

#include <map>
#include <memory>

namespace Ostrel {

/// The functions of a live camera that recordings use.
class RecordedCamera {
public:
    virtual ~RecordedCamera() = default;

    /// Returns the camera's current name, data type before conversion, conversion and compression. Main
    /// thread only.
    virtual Lumetra::ExportFilter::CameraData description() const = 0;
    /// Opens a compression filter for one recording, set to images of this type. The recording doesn't share
    /// the camera's own filter. So its stream is compressed in the same way until the end, even if the
    /// camera's settings or images change. Returns null if the images aren't compressed or the filter can't
    /// be used.
    virtual std::unique_ptr<CompressionFilter> openCompressor(const Common::DataTypeHandle& type) const = 0;
};

/// The keys have the same order as the streams in the files.
using RecordedCameras = std::map<CameraKey, boost::shared_ptr<RecordedCamera>>;
using CameraDescriptions = std::map<CameraKey, Lumetra::ExportFilter::CameraData>;
using CameraCompressors = std::map<CameraKey, std::unique_ptr<CompressionFilter>>;

} // namespace Ostrel
