#pragma once

#include "application/engine/export/export_settings.h"
#include "application/engine/recording_info.h"
#include "application/engine/settings.h"

#include <QHash>

namespace Ostrel {

/// Returns the path of the single file for all cameras in the native format. If only a part of the recording
/// is exported, the file gets a different name than the recording, so that both can be listed.
QString nativeExportPath(const ExportSettings& request, const RecordingInfo& recording);

/// Determines the folder for the export of one stream, and the names of its files.
class ExportFileNames {
public:
    /// Throws if every frame gets its own file, but the request doesn't include anything that makes their
    /// names different.
    ExportFileNames(const ExportSettings& request, const RecordingInfo& recording,
                    const Lumetra::ExportFilter::CameraData& stream, std::uint64_t lastFrame);

    const QString& folder() const { return m_folder; }
    /// Returns the file for all frames.
    QString output() const;
    /// Returns the file for the next frame, or an empty string if all frames are in one file.
    QString nextFrame(std::uint64_t number, Common::Timestamp time);

private:
    QString timestampText(Common::Timestamp time) const;

    const bool m_oneFramePerFile;
    const bool m_addFrameNumber;
    const ExportSettings::FileNameTimestamp m_fileNameTimestamp;
    const QString m_extension;
    /// Number of digits of a frame's number.
    int m_width;
    /// The settings at the start of the export. They determine the format of times.
    const Application::Settings m_settings;
    QString m_folder;
    /// The path up to the part that is different for each frame.
    QString m_prefix;
    /// Contains the start time, unless each frame has its own file or the request names exactly the times of
    /// the stream's first and last frame.
    QString m_start;
    /// How often each name that contains only a time was used.
    QHash<QString, int> m_timesUsed;
};

} // namespace Ostrel
