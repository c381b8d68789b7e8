#pragma once

#include "common/data/frame.h"
#include "interfaces/compression_filter.h"

#include <QString>

#include <functional>
#include <memory>

class QWidget;

/// A camera's compression filter, which compresses frames for storage and decompresses them. It is open from
/// construction to destruction. Only one thread at a time may use it. Several filters of the same module are
/// independent of each other.
class CompressionFilter {
public:
    /// Throws if the module can't be found, isn't a compression filter or can't be opened. `device` is the
    /// handle of the camera's device, or 0. `configuration` may be null.
    CompressionFilter(DeviceDriver::HostHandle device, const QString& moduleName, const void* configuration);

    const QString& moduleName() const { return m_moduleName; }
    QString label() const;
    /// Returns null if the filter fails.
    Common::BufferHandle config() const;
    int showDialog(QWidget* parent);

    /// Sets the format of the frames to compress. Returns true if the filter accepts this format.
    bool setDeviceInfo(const StreamingDeviceInfo* info);
    bool setDataType(Common::DataTypeHandle dataType);

    /// Returns the compressed frame. Its buffer takes as much memory as the original frame or, with
    /// `exactCopy`, only as much as the compressed data. Throws if the filter rejects the frame.
    Common::FrameHandle compress(Common::FrameHandle frame, bool exactCopy, int* length);
    /// Throws if the filter can't decompress the frame. If its module has no function for that, all bytes of
    /// the returned image are 0.
    Common::FrameHandle decompress(Common::FrameHandle stored);

private:
    const QString m_moduleName;
    DeviceDriver::QvGetFilterLabel m_getLabel = nullptr;
    CompressionFilterInterface::ComfShowDialog m_showDialog = nullptr;
    CompressionFilterInterface::ComfGetConfig m_getConfig = nullptr;
    CompressionFilterInterface::ComfSetDataType m_setDataType = nullptr;
    CompressionFilterInterface::ComfCompress m_compress = nullptr;
    CompressionFilterInterface::ComfDecompress m_decompress = nullptr;
    std::unique_ptr<void, std::function<void(void*)>> m_context;
};
