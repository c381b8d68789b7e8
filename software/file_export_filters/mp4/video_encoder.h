#pragma once

#include "common/ffmpeg/av_pointer.h"
#include "software/file_export_filters/common_qt/export_settings_store.h"

#include <string>

namespace Mp4 {

/// Creates the encoder that is chosen in the settings, with all its options, for pictures of this size. It
/// still has to be opened with `openVideoEncoder`, which sets the frame rate. Throws if there is no such
/// encoder. The benchmark mp4_export shows how a change to the options affects the speed and the pictures.
Common::AvPointer<AVCodecContext> makeVideoEncoder(const ExportSettingsStore& settings, int width,
                                                   int height);

/// Opens the encoder. On failure, throws an error that says what the user can do.
void openVideoEncoder(AVCodecContext& encoder, const QString& codec, double frameRate);

/// Returns true if the video exceeds what players of the level in the settings can do.
bool breaksLevel(const AVCodecContext& encoder);

/// Returns the video libraries' text for an error.
std::string errorText(int error);

} // namespace Mp4
