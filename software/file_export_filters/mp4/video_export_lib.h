#pragma once

#include "common/data/frame.h"
#include "software/file_export_filters/common_qt/export_settings_store.h"

#include <QString>

#include <memory>

/// Writes the pictures of one camera to an MP4 file. Frames are converted on the caller's thread, while
/// another thread compresses and writes the previous ones. If something fails there, the next call throws the
/// error. Errors thrown by this class haven't been logged yet.
class VideoExportLib {
public:
    /// Uses the current settings, for frames of the given type. Throws if they can't be encoded.
    VideoExportLib(const ExportSettingsStore& settings, const Common::DataTypeHandle& type);
    /// Completes the file, unless `finish` was called.
    ~VideoExportLib();

    /// Returns true if the last column or row is omitted because the codec only supports even sizes.
    bool isCropped() const;

    /// Returns true if the video exceeds what players of the chosen level can do. Only valid after `start`.
    bool breaksLevel() const;

    /// If the frame rate in the settings is 0, each picture is shown when it was taken. `frameRate` is then
    /// only used by the encoder, and for pictures whose times can't be used.
    void start(const QString& path, double frameRate);
    /// Throws if the frame has another size.
    void writeFrame(const Common::FrameHandle& frame);
    /// Writes everything that is left, even after a failure, so that the file can be played.
    void finish();

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};
