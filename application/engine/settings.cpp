/*
 * Loads and saves the user's preferences, with one `ConfigurationFile` object for each of the four
 * groups. For each group, a visit function pairs the keys with the fields and hands them to a
 * function from either `loadFrom` or `saveTo`, so both directions use the same keys. The recording
 * formats and the folder maps don't fit this scheme and are stored as arrays, which `load` and
 * `save` handle after the simple keys of the group.
 */
#include "application/engine/settings.h"

#include "application/engine/configuration_file.h"

#include <algorithm>
#include <limits>
#include <type_traits>

namespace Ostrel {

namespace {

// These functions visit the simple keys of each group, both for loading and for saving.

template <typename Settings, typename Visit>
void visitApplication(Settings& settings, const Visit& visit) {
    // `Settings` is deduced as const when saving, so one list serves both directions. A new simple
    // field has to be added here, or it is neither loaded nor saved.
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

// Leaves out `FileSinkSettings`, which is a list: `load` and `save` store it as an array.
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

// Leaves out the two folder maps, which `loadFolders` and `saveFolders` split into arrays.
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

/// Returns a function that loads a field if the file has its key.
auto loadFrom(const ConfigurationFile& file) {
    // The returned function refers to `file`, so it must not outlive it.
    return [&file](const char* key, auto& field) {
        if (!file.contains(key))
            return;
        using Field = std::remove_reference_t<decltype(field)>;
        // The type of the field selects the conversion. A value that `QVariant` can't convert
        // becomes 0, false or empty instead of leaving the field as it was.
        field = file.value(key).template value<Field>();
    };
}

auto saveTo(ConfigurationFile& file) {
    return [&file](const char* key, const auto& field) { file.setValue(key, field); };
}

/// Loads an array. Each of its elements is stored under the name of the array itself.
QVariantList loadArray(const ConfigurationFile& file, const QString& name) {
    QVariantList values;
    // Adds one value for each element, so the index of a value is that of its element.
    // `loadFolders` relies on this.
    for (const ConfigurationFile::Values& element : file.list(name))
        values += element.value(name);
    return values;
}

void saveArray(ConfigurationFile& file, const QString& name, const QVariantList& values) {
    QVector<ConfigurationFile::Values> elements;
    // The values a and b under the name N become the elements {N: a} and {N: b}, which is the form
    // that `loadArray` reads.
    for (const QVariant& value : values)
        elements.push_back({{name, value}});
    file.setList(name, elements);
}

using Folders = QMap<QString, bool>;

// A folder map is stored as two arrays, and the same index in both belongs to the same folder.
// Folders that are already in the map stay there, unless the file has the same path, which then
// sets their value.
void loadFolders(const ConfigurationFile& file, const QString& pathArray, const QString& enabledArray,
                 Folders& folders) {
    const QVariantList paths = loadArray(file, pathArray);
    const QVariantList enabled = loadArray(file, enabledArray);
    // A path without a counterpart counts as enabled: the paths A and B with the single value
    // false give A = false and B = true. If a path occurs twice, the last one decides.
    for (int i = 0; i < paths.size(); ++i)
        folders[paths[i].toString()] = enabled.value(i, true).toBool();
}

void saveFolders(ConfigurationFile& file, const QString& pathArray, const QString& enabledArray,
                 const Folders& folders) {
    QVariantList paths, enabled;
    // Filling both lists in the same pass keeps their indexes in step.
    for (auto folder = folders.begin(); folder != folders.end(); ++folder) {
        paths += folder.key();
        enabled += folder.value();
    }
    saveArray(file, pathArray, paths);
    saveArray(file, enabledArray, enabled);
}

} // namespace

void Application::Settings::load() {
    // This field has no key, so it is reset here instead of being read.
    perspective = RecordPerspective;

    const ConfigurationFile application("Application");
    // The key is handled apart from the others because the field is a wrapper, and only the bool
    // in it is stored.
    loadFrom(application)("UseOpenGl", UseOpenGl.value);
    visitApplication(*this, loadFrom(application));

    const ConfigurationFile record("Record");
    visitRecord(Record, loadFrom(record));
    // The loaded formats are appended to those already in the list.
    for (const QVariant& format : loadArray(record, "FileSinkSettings"))
        Record.FileSinkSettings += format.value<FileSink::Settings>();

    const ConfigurationFile review("Review");
    visitReview(Review, loadFrom(review));
    // Replaces the integer that `visitReview` has just read, so it must come after it. The value
    // is cut, not rounded, and limited to what an int can hold: 49.6 becomes 49, and -5 becomes 0.
    // `ReviewManager::speed` later treats 0 as 1 percent.
    if (review.contains("SpeedFactor")) // the file may contain a fraction
        Review.SpeedFactor = int(
            std::clamp<double>(review.value("SpeedFactor").toDouble(), 0, std::numeric_limits<int>::max()));
    loadFolders(review, "UserReviewDirs", "UserReviewDirsEnable", Review.UserReviewDirs);
    loadFolders(review, "RecordDirs", "RecordEnableMap", Review.RecordDirs);

    // Must be set before `visitExport`, so that a stored value can still replace it.
    Export.ShowFormatConfig = true;
    const ConfigurationFile exporting("Export");
    visitExport(Export, loadFrom(exporting));
}

void Application::Settings::save() const {
    ConfigurationFile application("Application");
    saveTo(application)("UseOpenGl", UseOpenGl.value);
    visitApplication(*this, saveTo(application));

    ConfigurationFile record("Record");
    visitRecord(Record, saveTo(record));
    QVariantList formats;
    // Entries with the format "None" aren't written, so the saved list can be shorter than the one
    // in memory.
    for (const FileSink::Settings& format : Record.FileSinkSettings)
        if (format.format != "None")
            formats += QVariant::fromValue(format);
    saveArray(record, "FileSinkSettings", formats);

    ConfigurationFile review("Review");
    visitReview(Review, saveTo(review));
    saveFolders(review, "UserReviewDirs", "UserReviewDirsEnable", Review.UserReviewDirs);
    saveFolders(review, "RecordDirs", "RecordEnableMap", Review.RecordDirs);

    ConfigurationFile exporting("Export");
    visitExport(Export, saveTo(exporting));
}

QString Application::ReviewSettings::modeName(int mode) {
    return mode == DisplayAllFrames ? "Display All Frames" : mode == RealTime ? "Real-time" : "";
}

} // namespace Ostrel
