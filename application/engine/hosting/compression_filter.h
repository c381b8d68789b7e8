#pragma once

#include "common/data/frame.h"
#include "interfaces/compression_filter.h"

#include <QString>

#include <functional>
#include <memory>

class QWidget;

/// A camera's compression filter, open from construction to destruction: it turns frames
/// into their stored form and back. One thread at a time; several filters of one
/// module know nothing of each other.
class CompressionFilter {
public:
    /// Raises when the module can't be found or is no compression filter that opens. The
    /// handle is that of the camera's device, or 0; the configuration may be null.
    CompressionFilter(DeviceDriver::HostHandle device, const QString& moduleName, const void* configuration);

    const QString& moduleName() const { return m_moduleName; }
    QString label() const;
    /// Null when the filter fails.
    Common::BufferHandle config() const;
    int showDialog(QWidget* parent);

    /// Whether the filter accepts this format, which it then compresses.
    bool setDeviceInfo(const StreamingDeviceInfo* info);
    bool setDataType(Common::DataTypeHandle dataType);

    /// The frame in its stored form. With `exactCopy` its buffer takes no more memory than
    /// that form, else as much as the frame. Raises when the filter refuses the frame.
    Common::FrameHandle compress(Common::FrameHandle frame, bool exactCopy, int* length);
    /// Raises when the filter can't restore the frame.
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
