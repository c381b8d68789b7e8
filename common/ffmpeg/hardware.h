#pragma once

#include "common/ffmpeg/av_pointer.h"

extern "C" {
#include <libavutil/hwcontext.h>
}

namespace Common {

/// The hardware for FFmpeg's codecs, or null without it. Names are those of FFmpeg.
AvPointer<AVBufferRef> openHardware(AVHWDeviceType type, const char* name = nullptr);

/// Tries the encoder with a small picture: a driver may be there without being able to encode.
bool encoderOpens(const char* name, AVBufferRef* hardware = nullptr);

} // namespace Common
