#pragma once

#include "interfaces/device_driver.h"

/// The functions that a compression filter exports for the program. Only `qvGetFilterType`,
/// `qvGetFilterLabel` and `comfOpen` are required. Configurations are blocks of
/// `StreamingDeviceInfo::configSize` bytes.
namespace CompressionFilterInterface {

inline constexpr char16_t filterType[] = u"COMPRESSION_FILTER";

/// `device` identifies the camera in callbacks. It is 0 if there is no open camera, for example in a review.
using ComfOpen = void* (*)(DeviceDriver::HostHandle device, DeviceDriver::HostCallback callback);
using ComfClose = void (*)(void* filter);
using ComfSetConfig = int (*)(void* filter, const void* config);
using ComfGetConfig = int (*)(void* filter, void* config);
using ComfShowDialog = int (*)(void* filter, void* parentWindow);
/// Sets the format of the frames to compress or restore. Returns 0 if the filter doesn't support this format.
using ComfSetDataType = int (*)(void* filter, const StreamingDeviceInfo* info);
/// Compresses a frame and sets `length` to the number of bytes written. `destination` is as large as the
/// uncompressed frame. To reject the frame, the filter throws an exception, or returns 0 and leaves `length`
/// at 0.
using ComfCompress = int (*)(void* filter, const void* source, void* destination, int* length,
                             std::uint64_t timestamp, std::uint64_t frameNumber);
/// Restores a frame. Throws an exception if this isn't possible. The return value is ignored.
using ComfDecompress = int (*)(void* filter, const void* source, void* destination, int length,
                               std::uint64_t timestamp, std::uint64_t frameNumber);

} // namespace CompressionFilterInterface
