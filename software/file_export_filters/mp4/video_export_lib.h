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
    /// Completes the file if nobody has done so.
    ~VideoExportLib();

    /// Whether the last column or row is missing, for the codec wants even sizes.
    bool isCropped() const;

    /// Whether it is more than players of the chosen level can do; once it is started.
    bool breaksLevel() const;

    /// With the frame rate 0 in its settings each picture is shown when it was taken, and the encoder relies
    /// on the rate given here.
    void start(const QString& path, double frameRate);
    /// Raises for frames of another size.
    void writeFrame(const Common::FrameHandle& frame);
    /// Writes all that is left, also after a failure, so that the file can be played.
    void finish();

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};
