/*
 * Stores a benchmark result as an INI file, reads it back, and words the judgement of the drive.
 * `save` and `load` share the key names and `pointsGroup`, so a change to one must be made in the
 * other. `load` is lenient about single entries: a camera or point that can't be read is dropped,
 * and a speed becomes 0, while a file without the basic keys is refused. `verdict` needs no file
 * and works from the speeds in the object.
 */
#include "application/drive_benchmark/benchmark_result.h"

#include "common/system/raise.h"

#include <QSettings>

#include <algorithm>
#include <cmath>

namespace Ostrel {

namespace {

/// Returns the name of the group with the measured points. `QSettings` doesn't accept "/" as a name.
QString pointsGroup(const QString& drive) {
    // `save` and `load` both need this mapping to find the same group. The drive's name itself is
    // stored unchanged under "Drive".
    return drive == "/" ? "%2F" : drive;
}

/// Returns the numbered entries that exist, in order, regardless of the count stored in the file.
QStringList numbered(QStringList names) {
    names.erase(std::remove_if(names.begin(), names.end(),
                               [](const QString& name) {
                                   bool isNumber = false;
                                   name.toUInt(&isNumber);
                                   return !isNumber;
                               }),
                names.end());
    // Compare as numbers, because as text "10" would come before "2".
    std::sort(names.begin(), names.end(),
              [](const QString& a, const QString& b) { return a.toUInt() < b.toUInt(); });
    return names;
}

QString speedText(double speed) {
    return QString::number(speed, 'f', 1) + " MB/s";
}

// Divides by 1024 at most three times, so large sizes stay in GB: 1610612736 bytes give "1.50 GB",
// and 2048 GB stay "2048.00 GB".
QString formatBytes(std::int64_t bytes) {
    auto value = double(bytes);
    const char* const units[] = {"bytes", "K", "MB", "GB"};
    int unit = 0;
    for (; value > 1024 && unit < 3; ++unit)
        value /= 1024;
    return QString::number(value, 'f', 2) + ' ' + units[unit];
}

// Minutes are also shown when they are 0 if there are hours: 3725 gives "1 hours, 2 minutes, 5
// seconds", and 3605 gives "1 hours, 0 minutes, 5 seconds".
QString formatDuration(std::int64_t seconds) {
    if (seconds == 0)
        return " less than 1 second";
    const std::int64_t hours = seconds / 3600, minutes = seconds / 60 % 60;
    QString text;
    if (hours > 0)
        text += QString("%1 hours, ").arg(hours);
    if (hours > 0 || minutes > 0)
        text += QString("%1 minutes, ").arg(minutes);
    return text + QString("%1 seconds").arg(seconds % 60);
}

} // namespace

void BenchmarkResult::save(const QString& path) const {
    QSettings file(path, QSettings::IniFormat);
    // Remove what an earlier save left in this file. `load` ignores the stored counts, so it would
    // read old cameras and points beyond the new ones.
    file.clear();
    file.setValue("CurrentSpeed", current);
    file.setValue("MinSpeed", minimum);
    file.setValue("MaxSpeed", maximum);
    file.setValue("AverageSpeed", average);
    file.setValue("Drive", drive);
    file.setValue("NumCameras", cameras.size());
    file.beginGroup("Cameras");
    for (int camera = 0; camera < cameras.size(); ++camera)
        file.setValue(QString::number(camera), cameras[camera].toText());
    file.endGroup();
    // `QSettings` numbers array entries from 1, so index 0 becomes the group "1". `load` goes by
    // the order of the groups, so this offset doesn't matter there.
    file.beginWriteArray(pointsGroup(drive), points.size());
    for (int point = 0; point < points.size(); ++point) {
        file.setArrayIndex(point);
        file.setValue("Point", points[point]);
    }
    file.endArray();
    // Write now, so that `status` tells about a failure. Otherwise the destructor would write,
    // when nothing could be reported any more.
    file.sync();
    if (file.status() == QSettings::AccessError)
        Common::raise("Unable to write \"" + path.toStdString() + "\".");
}

BenchmarkResult BenchmarkResult::load(const QString& path) {
    QSettings file(path, QSettings::IniFormat);
    // `QSettings` treats a file that doesn't exist as empty, so the keys are what shows whether
    // this is a result. The value of "NumCameras" isn't used.
    if (!file.contains("Drive") || !file.contains("NumCameras"))
        Common::raise("\"" + path.toStdString() + "\" is not a benchmark result.");
    // A missing or unreadable number gives 0. Text such as "inf" or "nan" is a valid double for
    // Qt, so it is caught separately.
    const auto speed = [&](const char* key) {
        const double value = file.value(key).toDouble();
        return std::isfinite(value) ? value : 0;
    };
    BenchmarkResult result;
    result.current = speed("CurrentSpeed");
    result.minimum = speed("MinSpeed");
    result.maximum = speed("MaxSpeed");
    result.average = speed("AverageSpeed");
    result.drive = file.value("Drive").toString();
    file.beginGroup("Cameras");
    for (const QString& key : numbered(file.childKeys()))
        // If the text isn't in quotation marks, `QSettings` splits it at its commas.
        if (const auto camera = BenchmarkCamera::fromText(file.value(key).toStringList().join(',')))
            result.cameras += *camera;
    file.endGroup();
    file.beginGroup(pointsGroup(result.drive));
    for (const QString& index : numbered(file.childGroups())) {
        const QVariant point = file.value(index + "/Point");
        const QPointF value = point.toPointF();
        // A group without a "Point" gives an invalid variant, which can't be converted. Without
        // this check it would add a point at (0, 0).
        if (point.canConvert<QPointF>() && std::isfinite(value.x()) && std::isfinite(value.y()))
            result.points += value;
    }
    file.endGroup();
    return result;
}

QStringList BenchmarkResult::verdict(double camerasSpeed, std::int64_t availableMemory) const {
    QStringList lines;
    if (camerasSpeed > 0)
        lines += "Total required speed for all cameras: " + speedText(camerasSpeed);
    // Without a measurement there is nothing to compare, so the cameras' speed is the only
    // possible line.
    if (average <= 0)
        return lines;
    lines += "Min Write Speed: " + speedText(minimum);
    lines += "Max Write Speed: " + speedText(maximum);
    lines += "Average Write Speed: " + speedText(average);
    // The minimum matters only if the average suffices. With an average of 300 and a minimum of
    // 200, cameras at 350 give the error, at 250 the warning, and at 150 neither.
    if (camerasSpeed > average) {
        lines += " ERROR: The write speed of your drive is less than the required speed of your cameras.  "
                 "Please use a better drive or decrease the data rate of your cameras.";
        // Memory fills at the rate by which the cameras exceed the drive, which is above 0 in this
        // branch. With 4096 MB available, cameras at 500 and an average of 300, it lasts 4096 /
        // 200 = 20.48, shown as 20 seconds.
        const double seconds = double(availableMemory) / (1 << 20) / (camerasSpeed - average);
        lines += "Memory Available: " + formatBytes(availableMemory);
        lines += "Maximum available Time To Record To Memory Before Frame Drops: " +
                 formatDuration(std::int64_t(seconds));
    } else if (camerasSpeed > minimum) {
        lines +=
            "WARNING: The minimum write speed of your drive is less than the required speed of your "
            "cameras.  This may result in frame drops if the slow write speed occurs for a long duration.";
    }
    return lines;
}

} // namespace Ostrel
