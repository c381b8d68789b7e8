#pragma once

#include "application/engine/export/export_settings.h"
#include "application/engine/recording_info.h"
#include "application/engine/settings.h"

#include <QHash>

namespace Ostrel {

/// The one file for all cameras in the native format. A part of a recording has a name of its own, or it
/// would not be listed beside it.
QString nativeExportPath(const ExportSettings& request, const RecordingInfo& recording);

/// Where the export of one stream of a recording goes, and what its files are called.
class ExportFileNames {
public:
    /// Raises when the request leaves the files of single frames without a difference.
    ExportFileNames(const ExportSettings& request, const RecordingInfo& recording,
                    const Lumetra::ExportFilter::CameraData& stream, std::uint64_t lastFrame);

    const QString& folder() const { return m_folder; }
    /// The one file for all frames.
    QString output() const;
    /// The file for the next single frame; empty when all share one.
    QString nextFrame(std::uint64_t number, Common::Timestamp time);

private:
    QString timestampText(Common::Timestamp time) const;

    const bool m_oneFramePerFile;
    const bool m_addFrameNumber;
    const ExportSettings::FileNameTimestamp m_fileNameTimestamp;
    const QString m_extension;
    /// Digits of a frame's number.
    int m_width;
    /// As they are when the export begins, for the form of times.
    const Application::Settings m_settings;
    QString m_folder;
    /// The path up to what differs from frame to frame.
    QString m_prefix;
    /// The start of an export that isn't the whole stream.
    QString m_start;
    /// How often each name was made of a time alone.
    QHash<QString, int> m_timesUsed;
};

} // namespace Ostrel
