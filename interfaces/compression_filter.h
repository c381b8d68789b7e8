#pragma once

#include "interfaces/device_driver.h"

/// The functions by which the program and a compression filter talk. Only the
/// classification and `comfOpen` are required. Configurations are blocks of
/// `StreamingDeviceInfo::configSize` bytes.
namespace CompressionFilterInterface {

inline constexpr char16_t filterType[] = u"COMPRESSION_FILTER";

using ComfOpen = void* (*)(DeviceDriver::HostHandle device, DeviceDriver::HostCallback callback);
using ComfClose = void (*)(void* filter);
using ComfSetConfig = int (*)(void* filter, const void* config);
using ComfGetConfig = int (*)(void* filter, void* config);
using ComfShowDialog = int (*)(void* filter, void* parentWindow);
/// Not 0 when the filter can compress this format.
using ComfSetDataType = int (*)(void* filter, const StreamingDeviceInfo* info);
/// The destination is as large as the source frame.
using ComfCompress = int (*)(void* filter, const void* source, void* destination, int* length,
                             std::uint64_t timestamp, std::uint64_t frameNumber);
/// The answer means nothing. A filter that can't restore the frame raises.
using ComfDecompress = int (*)(void* filter, const void* source, void* destination, int length,
                               std::uint64_t timestamp, std::uint64_t frameNumber);

} // namespace CompressionFilterInterface
