#include "application/engine/settings.h"

#include <QSettings>

#include <algorithm>
#include <limits>
#include <type_traits>

namespace Ostrel {

namespace {

// The plain keys of each group, for loading and for saving.

template <typename Settings, typename Visit>
void visitApplication(Settings& settings, const Visit& visit) {
    visit("AutoFit", settings.AutoFit);
    visit("ShowCameraWindowOnCreation", settings.ShowCameraWindowOnCreation);
    visit("RetainCameraWindowsOnStartup", settings.RetainCameraWindowsOnStartup);
    visit("SaveConfigOnExit", settings.SaveConfigOnExit);
    visit("TimeStringFormat", settings.TimeStringFormat);
    visit("DisplayStatusIndicator", settings.DisplayStatusIndicator);
    visit("TimestampPrecision", settings.TimestampPrecision);
    visit("AutoTileWindows", settings.AutoTileWindows);
    visit("ZoomAdjust", settings.ZoomAdjust);
    visit("UseNamedEvents", settings.UseNamedEvents);
    visit("UseNamedRecordings", settings.UseNamedRecordings);
    visit("UseRelativeTime", settings.UseRelativeTime);
    visit("ShowDriveUsageAsPercentFull", settings.ShowDriveUsageAsPercentFull);
    visit("UseCameraWizard", settings.UseCameraWizard);
    visit("PlayVideoAtStartup", settings.PlayVideoAtStartup);
    visit("WizLastModel", settings.WizLastModel);
    visit("AutoDetectCamerasAtStartup", settings.AutoDetectCamerasAtStartup);
    visit("ShowExportDialog", settings.ShowExportDialog);
    visit("FileFormatName", settings.FileFormatName);
    visit("ShowWelcome", settings.ShowWelcome);
    visit("ShowOverviewWizard", settings.ShowOverviewWizard);
    visit("FirstApplicationRun", settings.FirstApplicationRun);
}

template <typename Settings, typename Visit>
void visitRecord(Settings& settings, const Visit& visit) {
    visit("AutoReview", settings.AutoReview);
    visit("MemoryLimit", settings.MemoryLimit);
    visit("FrameDropLog", settings.FrameDropLog);
    visit("MemoryLimitMB", settings.MemoryLimitMB);
    visit("UseMemoryRecording", settings.UseMemoryRecording);
    visit("MemoryOnRecordStop", settings.MemoryOnRecordStop);
    visit("RecordDurationSeconds", settings.RecordDurationSeconds);
    visit("OpenForReview", settings.OpenForReview);
    visit("AutoRestartRecording", settings.AutoRestartRecording);
}

template <typename Settings, typename Visit>
void visitReview(Settings& settings, const Visit& visit) {
    visit("Mode", settings.Mode);
    visit("SpeedFactor", settings.SpeedFactor);
    visit("StepInterval", settings.StepInterval);
    visit("Continuous", settings.Continuous);
    visit("StartFromBeginning", settings.StartFromBeginning);
    visit("FrameRateLimit", settings.FrameRateLimit);
    visit("LimitDelay", settings.LimitDelay);
    visit("TimeToDelay", settings.TimeToDelay);
    visit("ExportDirEnable", settings.ExportDirEnable);
}

template <typename Settings, typename Visit>
void visitExport(Settings& settings, const Visit& visit) {
    visit("Format", settings.Format);
    visit("Folder", settings.Folder);
    visit("AddFrameNumber", settings.AddFrameNumber);
    visit("AddTimestamp", settings.AddTimestamp);
    visit("OneFramePerFile", settings.OneFramePerFile);
    visit("ShowFormatConfig", settings.ShowFormatConfig);
    visit("CreateCameraFolders", settings.CreateCameraFolders);
}

/// Loads a field whose key is there.
auto loadFrom(const QSettings& file) {
    return [&file](const char* key, auto& field) {
        if (!file.contains(key))
            return;
        using Field = std::remove_reference_t<decltype(field)>;
        field = file.value(key).template value<Field>();
    };
}

auto saveTo(QSettings& file) {
    return [&file](const char* key, const auto& field) { file.setValue(key, field); };
}

/// An array's elements stand under its own name.
QVariantList loadArray(QSettings& file, const QString& name) {
    QVariantList values;
    const int count = file.beginReadArray(name);
    for (int i = 0; i < count; ++i) {
        file.setArrayIndex(i);
        values += file.value(name);
    }
    file.endArray();
    return values;
}

void saveArray(QSettings& file, const QString& name, const QVariantList& values) {
    file.remove(name);
    file.beginWriteArray(name);
    for (int i = 0; i < values.size(); ++i) {
        file.setArrayIndex(i);
        file.setValue(name, values[i]);
    }
    file.endArray();
}

using Folders = QMap<QString, bool>;

void loadFolders(QSettings& file, const QString& pathArray, const QString& enabledArray, Folders& folders) {
    const QVariantList paths = loadArray(file, pathArray);
    const QVariantList enabled = loadArray(file, enabledArray);
    for (int i = 0; i < paths.size(); ++i)
        folders[paths[i].toString()] = enabled.value(i, true).toBool();
}

void saveFolders(QSettings& file, const QString& pathArray, const QString& enabledArray,
                 const Folders& folders) {
    QVariantList paths, enabled;
    for (auto folder = folders.begin(); folder != folders.end(); ++folder) {
        paths += folder.key();
        enabled += folder.value();
    }
    saveArray(file, pathArray, paths);
    saveArray(file, enabledArray, enabled);
}

} // namespace

void Application::Settings::load(const QString& path) {
    QSettings file(path, QSettings::IniFormat);
    perspective = RecordPerspective;

    file.beginGroup("Application");
    loadFrom(file)("UseOpenGl", UseOpenGl.value);
    visitApplication(*this, loadFrom(file));
    file.endGroup();

    file.beginGroup("Record");
    visitRecord(Record, loadFrom(file));
    for (const QVariant& format : loadArray(file, "FileSinkSettings"))
        Record.FileSinkSettings += format.value<FileSink::Settings>();
    file.endGroup();

    file.beginGroup("Review");
    visitReview(Review, loadFrom(file));
    if (file.contains("SpeedFactor")) // may be stored with a fraction
        Review.SpeedFactor =
            int(std::clamp<double>(file.value("SpeedFactor").toDouble(), 0, std::numeric_limits<int>::max()));
    loadFolders(file, "UserReviewDirs", "UserReviewDirsEnable", Review.UserReviewDirs);
    loadFolders(file, "RecordDirs", "RecordEnableMap", Review.RecordDirs);
    file.endGroup();

    file.beginGroup("Export");
    Export.ShowFormatConfig = true;
    visitExport(Export, loadFrom(file));
    file.endGroup();
}

bool Application::Settings::save(const QString& path) const {
    QSettings file(path, QSettings::IniFormat);

    file.beginGroup("Application");
    saveTo(file)("UseOpenGl", UseOpenGl.value);
    visitApplication(*this, saveTo(file));
    file.endGroup();

    file.beginGroup("Record");
    visitRecord(Record, saveTo(file));
    QVariantList formats;
    for (const FileSink::Settings& format : Record.FileSinkSettings)
        if (format.format != "None")
            formats += QVariant::fromValue(format);
    saveArray(file, "FileSinkSettings", formats);
    file.endGroup();

    file.beginGroup("Review");
    visitReview(Review, saveTo(file));
    saveFolders(file, "UserReviewDirs", "UserReviewDirsEnable", Review.UserReviewDirs);
    saveFolders(file, "RecordDirs", "RecordEnableMap", Review.RecordDirs);
    file.endGroup();

    file.beginGroup("Export");
    visitExport(Export, saveTo(file));
    file.endGroup();

    file.sync();
    return file.status() == QSettings::NoError;
}

QString Application::ReviewSettings::modeName(int mode) {
    return mode == DisplayAllFrames ? "Display All Frames" : mode == RealTime ? "Real-time" : "";
}

} // namespace Ostrel
