#pragma once

#include "application/engine/hosting/compression_filter.h"
#include "interfaces/export_filter.h"

#include <boost/shared_ptr.hpp>

#include <mutex>

namespace Ostrel {

/// A camera's compression filter, if it has one. The main thread selects and configures it. Reviews and
/// exports decompress frames with it on their own threads. Recordings open separate filters.
class CameraCompressor {
public:
    /// Replaces the filter; null for none. Recordings aren't compressed until the filter accepts a format.
    void setFilter(boost::shared_ptr<CompressionFilter> filter);
    /// Passes the camera's format to the filter. Returns true if the filter accepts both the driver's
    /// description and the data type made from it, which will be used to review the recording. Returns false
    /// without a filter.
    bool setDeviceInfo(const StreamingDeviceInfo& info);
    /// Passes the format of a recorded stream to the filter. Returns true if the filter accepts it, and false
    /// without a filter.
    bool setDataType(const Common::DataTypeHandle& dataType);
    /// Returns true if there is a filter, but it can't compress the camera's format.
    bool isFormatUnsupported() const;

    // Null or empty without a filter
    QString label() const;
    Common::BufferHandle config() const;
    /// Shows the filter's settings dialog. Frames can still be decompressed while the dialog is open.
    /// Otherwise, joining a thread that decompresses frames would wait for the user.
    void showDialog();

    /// Returns how recordings compress the frames, or null if they don't.
    Common::CompressionInfoHandle info() const;
    /// Returns null without a filter. Throws if the filter can't decompress the frame.
    Common::FrameHandle decompress(const Common::FrameHandle& frame);

private:
    /// Locked during calls to the filter, except while its dialog is open.
    mutable std::mutex m_mutex;
    // Protected by `m_mutex`
    boost::shared_ptr<CompressionFilter> m_filter;
    bool m_isAccepted = false;
};

} // namespace Ostrel
