/*
 * Builds the paths of exported files from the request, the recording and the camera names. One
 * function names the single native file. For other exports, a constructed object fixes the folder,
 * the common prefix and, for a single file, the start time, so later calls only append to these.
 * Names per frame depend on a count of the names already given out, so they must be requested once
 * per frame and in order.
 */
#include "application/engine/export/export_file_names.h"

#include "application/engine/file_names.h"
#include "application/engine/hosting/export_filter_manager.h"
#include "common/system/raise.h"

#include <QDir>

namespace Ostrel {

namespace {

// Takes a copy, because QString::replace changes the string in place.
QString withoutSpaces(QString name) {
    return name.replace(' ', '_');
}

QString startSuffix(Common::Timestamp start) {
    // Colons become dots, because Windows doesn't allow colons in file names.
    return "_Start " + QString(start.toLocalString(3).c_str()).replace(':', '.');
}

} // namespace

QString nativeExportPath(const ExportSettings& request, const RecordingInfo& recording) {
    QString name = toFileName(recording.name);
    // A start time of 0, or one before the recording, becomes the recording's start. The
    // comparison below therefore detects only a start that really cuts something off. A stop time
    // of 0 means up to the end and doesn't count as a part either.
    const Common::Timestamp start = std::max(request.startTime, recording.start);
    // Avoid dots, because recordings are identified by their names up to the first dot.
    if (start > recording.start || (request.stopTime.ticks() && request.stopTime < recording.stop))
        name += startSuffix(start).replace('.', '-');
    return request.folder + '/' + name + request.filter->fileExtension();
}

ExportFileNames::ExportFileNames(const ExportSettings& request, const RecordingInfo& recording,
                                 const Lumetra::ExportFilter::CameraData& stream, std::uint64_t lastFrame)
    : m_oneFramePerFile(request.oneFramePerFile),
      m_addFrameNumber(request.addFrameNumber),
      m_fileNameTimestamp(request.fileNameTimestamp),
      m_extension(request.filter->fileExtension()),
      m_width(QString::number(lastFrame).size()),
      m_settings(theApplication->settings()),
      m_folder(QDir::cleanPath(request.folder)) {
    if (m_oneFramePerFile && !m_addFrameNumber && m_fileNameTimestamp == ExportSettings::None)
        Common::raiseUnlogged(
            "Can't export because both the frame number and timestamp file naming option is not selected");

    // Determine the names for all cameras of the recording, so that they are different even if the cameras
    // are exported one by one.
    QStringList folders, names;
    // Position of this stream's camera in both lists. It is taken before the camera's name is
    // appended, so it matches the entry that follows. All names go through uniqueFileNames in the
    // same order for each stream, which gives a camera the same suffix in each export.
    int index = 0;
    for (const auto& camera : *recording.cameraData) {
        if (camera->stream == stream.stream)
            index = names.size();
        folders += camera->name;
        // Spaces are replaced before the names are made unique, because "Cam 1" and "Cam_1" become
        // equal by this. The second one then ends in "_2".
        names += withoutSpaces(camera->name);
    }
    if (request.createCameraFolders && !ExportFilterManager::isNativeFormat(request.filter->label()))
        m_folder += '/' + uniqueFileNames(folders)[index];
    m_prefix =
        m_folder + '/' + withoutSpaces(toFileName(recording.name)) + '_' + uniqueFileNames(names)[index];

    if (!m_oneFramePerFile &&
        (request.startTime != stream.firstTime || request.stopTime != stream.lastTime)) {
        // A start time of 0 differs from the stream's first time, so a request without limits gets
        // a suffix too, with the time of the stream's first frame.
        const Common::Timestamp start = request.startTime.ticks() ? request.startTime : stream.firstTime;
        m_start = startSuffix(start);
    }
}

QString ExportFileNames::output() const {
    return m_prefix + m_start + m_extension;
}

QString ExportFileNames::nextFrame(std::uint64_t number, Common::Timestamp time) {
    if (!m_oneFramePerFile)
        return {};
    QString name = m_prefix;
    // Names count from 1 while frame numbers count from 0. With a width of 3, frame 6 gives
    // "_007". Longer numbers aren't cut off.
    if (m_addFrameNumber)
        name += QStringLiteral("_%1").arg(number + 1, m_width, 10, QChar('0'));
    if (m_fileNameTimestamp != ExportSettings::None)
        name += '_' + timestampText(time);
    // Several frames may have the same time at this precision, and times of day are repeated on the next day.
    if (!m_addFrameNumber)
        if (const int count = ++m_timesUsed[name]; count > 1)
            name += '_' + QString::number(count);
    return name + m_extension;
}

QString ExportFileNames::timestampText(Common::Timestamp time) const {
    if (m_fileNameTimestamp == ExportSettings::Raw)
        return QString::number(std::uint64_t(time.ticks()));
    if (m_fileNameTimestamp == ExportSettings::MillisecondsSinceStartOfDay) {
        // Milliseconds since local midnight, without padding: 01:02:03.004 gives ((1 * 60 + 2) *
        // 60 + 3) * 1000 + 4 = 3723004.
        Common::DateTime local = time.toLocalDateTime();
        local.roundToMilliseconds();
        return QString::number(((local.hour * 60 + local.minute) * 60 + local.second) * 1000 +
                               local.milliseconds);
    }
    // The text follows the user's settings, so it may contain separators that can't be in a file
    // name: "10:15:30 AM" becomes "10-15-30_AM".
    return withoutSpaces(toFileName(Application::timestampToString(time, m_settings)).replace(':', '-'));
}

} // namespace Ostrel
