#pragma once

#include "application/engine/hosting/compression_filter.h"
#include "interfaces/export_filter.h"

#include <boost/shared_ptr.hpp>

#include <mutex>

namespace Ostrel {

/// A camera's compression filter, if it has one: the main thread chooses and configures it, reviews
/// and exports restore frames with it on their threads. Recordings open filters of their own.
class CameraCompressor {
public:
    /// Null for none. It is in use once it accepts a format.
    void setFilter(boost::shared_ptr<CompressionFilter> filter);
    /// Whether it accepts this format, as the driver tells it and as a review of the recording will;
    /// false without a filter.
    bool setDeviceInfo(const StreamingDeviceInfo& info);
    bool setDataType(const Common::DataTypeHandle& dataType);
    /// There is a filter, but it can't compress the camera's format.
    bool isFormatUnsupported() const;

    // Empty without a filter
    QString label() const;
    Common::BufferHandle config() const;
    /// Shows its settings. Frames are restored meanwhile: whoever joins their threads would
    /// wait for the user otherwise.
    void showDialog();

    /// How recordings are to compress; empty when they aren't.
    Common::CompressionInfoHandle info() const;
    /// Empty without a filter; raises when it can't restore the frame.
    Common::FrameHandle decompress(const Common::FrameHandle& frame);

private:
    /// Held while the filter works.
    mutable std::mutex m_mutex;
    // Guarded by `m_mutex`.
    boost::shared_ptr<CompressionFilter> m_filter;
    bool m_isAccepted = false;
};

} // namespace Ostrel
