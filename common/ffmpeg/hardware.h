#pragma once

#include "common/ffmpeg/av_pointer.h"

extern "C" {
#include <libavutil/hwcontext.h>
}

namespace Common {

/// Opens hardware for encoding or decoding. Returns null if there is none. `name` is FFmpeg's name for the
/// device.
AvPointer<AVBufferRef> openHardware(AVHWDeviceType type, const char* name = nullptr);

/// Returns true if the encoder can be opened for a small picture. Some drivers are installed but can't
/// encode.
bool encoderOpens(const char* name, AVBufferRef* hardware = nullptr);

} // namespace Common
