#pragma once

#include "common/data/conversion_step.h"
#include "common/data/video_data_type.h"
#include "interfaces/export_filter.h"
#include "interfaces/streaming_device_info.h"

/// Between a driver's description block and a data type. The program, compression filters
/// and the native recording format all go through here.

/// Empty when the block describes no usable format.
Common::DataTypeHandle dataTypeFromInfo(const StreamingDeviceInfo& info);

/// The fields that tell the format, from one side's block into the other's.
void copyFormat(const StreamingDeviceInfo& from, StreamingDeviceInfo& to);

/// Clears the block and describes the data type in it; false when its format can't be
/// described. `newForm` stores the conversion sequence as `writeConversionEntries` does, with
/// `text1` as the path and `omittedSteps` as its answer; else the texts receive the settings of the
/// older, fixed conversion modules. Texts hold 8192 bytes, or are null.
bool fillDeviceInfo(Common::DataTypeHandle dataType, StreamingDeviceInfo* info,
                    const Common::Conversion::Sequence* conversion, Common::CompressionInfoHandle compression,
                    char16_t* text1, char16_t* text2, bool newForm, std::size_t* omittedSteps = nullptr);

/// Stores the first steps in the block, as many as fit, and answers how many are left out.
/// The whole sequence goes into a new file, which the caller removes, when a path is asked for.
std::size_t writeConversionEntries(StreamingDeviceInfo* info, const Common::Conversion::Sequence& sequence,
                                   char16_t* path);
/// The steps that the block holds; of a damaged archive those before the damage.
Common::Conversion::Sequence readConversionEntries(const StreamingDeviceInfo& info);
