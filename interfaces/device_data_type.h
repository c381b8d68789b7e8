#pragma once

#include "common/data/conversion_step.h"
#include "common/data/video_data_type.h"
#include "interfaces/export_filter.h"
#include "interfaces/streaming_device_info.h"

/// Conversions between `StreamingDeviceInfo`, the block in which drivers describe their frames, and data
/// types. The program, compression filters and the native recording format all use these functions.

/// Returns the data type that `info` describes, or null if `info` has no usable format.
Common::DataTypeHandle dataTypeFromInfo(const StreamingDeviceInfo& info);

/// Copies the fields that describe the format of the frames.
void copyFormat(const StreamingDeviceInfo& from, StreamingDeviceInfo& to);

/// Clears `info` and describes the data type in it. Returns false if the color model and the channels, the
/// older fields, can't express the format.
///
/// If `newForm` is true, stores the conversion steps with `writeConversionEntries`: `text1` is its `path`,
/// and `omittedSteps` receives its result. Otherwise, stores the names of the older, fixed conversion
/// modules, and writes their settings to `text1` and `text2`. Both texts have space for 8192 bytes. They can
/// be null.
bool fillDeviceInfo(Common::DataTypeHandle dataType, StreamingDeviceInfo* info,
                    const Common::Conversion::Sequence* conversion, Common::CompressionInfoHandle compression,
                    char16_t* text1, char16_t* text2, bool newForm, std::size_t* omittedSteps = nullptr);

/// Stores as many steps as fit in the block, beginning with the first one. Returns the number of steps that
/// didn't fit. If `path` isn't null, also writes all steps to a new file and stores its name in `path`, which
/// must have space for 8192 bytes. The caller has to remove this file. The name is empty if the file can't be
/// written.
std::size_t writeConversionEntries(StreamingDeviceInfo* info, const Common::Conversion::Sequence& sequence,
                                   char16_t* path);
/// Returns the steps stored in the block. If they are damaged, returns only the steps before the damage.
Common::Conversion::Sequence readConversionEntries(const StreamingDeviceInfo& info);
