#pragma once

#include "application/engine/application.h"
#include "application/engine/recording/file_sink.h"

#include <QMap>
#include <QVector>

namespace Ostrel {

// The user's preferences, as stored in the configuration file. Each field has the name of its key, and each
// struct corresponds to a group in the file.

/// Group "Record".
struct Application::RecordSettings {
    enum OnMemoryStop : int { WriteToDisk = 0, KeepForReview = 1 };
    enum DropLog : int { NoDropCheck = 0, FirstDrop = 1, EveryDrop = 2 };

    bool AutoReview = true;
    QVector<FileSink::Settings> FileSinkSettings;
    /// In percent of the computer's memory.
    int MemoryLimit = 75;
    int FrameDropLog = NoDropCheck;
    /// Size limit for a recording in memory, in MB. 0: only the percentage applies.
    quint64 MemoryLimitMB = 0;
    bool UseMemoryRecording = false;
    int MemoryOnRecordStop = KeepForReview;
    /// Duration after which a recording ends by itself. If it is 0, the user has to stop the recording.
    quint64 RecordDurationSeconds = 0;
    bool OpenForReview = false;
    bool AutoRestartRecording = false;

    bool operator==(const RecordSettings&) const = default;
};

/// Group "Review".
struct Application::ReviewSettings {
    enum Modes : unsigned { DisplayAllFrames = 0, RealTime = 1 };

    unsigned Mode = DisplayAllFrames;
    /// In percent.
    int SpeedFactor = 100;
    /// In milliseconds.
    double StepInterval = 33.333333;
    bool Continuous = false;
    bool StartFromBeginning = false;
    unsigned FrameRateLimit = 30;
    bool LimitDelay = true;
    int TimeToDelay = 3;
    /// Maps each folder to whether it is searched for recordings.
    QMap<QString, bool> UserReviewDirs;
    bool ExportDirEnable = true;
    QMap<QString, bool> RecordDirs{{userProductFolder() + "/Recordings", true}};

    bool operator==(const ReviewSettings&) const = default;
    /// Returns the name of a review mode as users see it, or an empty string for an unknown mode.
    static QString modeName(int mode);
    /// Returns the names of the review directory kinds 0 to 2, as users see them.
    static QStringList directoryTypes() { return {"Record", "Export", "User"}; }
};

/// Group "Export".
struct Application::ExportSettings {
    QString Format = "AVI";
    /// Folder for exported files. If it is empty, the default export folder is used.
    QString Folder;
    bool AddFrameNumber = false;
    int AddTimestamp = 0;
    bool OneFramePerFile = false;
    bool ShowFormatConfig = false;
    bool CreateCameraFolders = false;

    bool operator==(const ExportSettings&) const = default;
};

/// Group "Application", and the other groups.
struct Application::Settings {
    enum TimeFormat : unsigned { Utc = 0, LocalTime = 1, JulianDate = 2, UtcDayOfYear = 3 };

    /// Not stored.
    Perspective perspective = RecordPerspective;
    /// A setting that is stored, but ignored when settings are compared.
    struct Uncompared {
        bool value = false;
        bool operator==(const Uncompared&) const { return true; }
    };
    Uncompared UseOpenGl;
    bool AutoFit = false;
    bool ShowCameraWindowOnCreation = true;
    bool RetainCameraWindowsOnStartup = true;
    bool SaveConfigOnExit = true;
    unsigned TimeStringFormat = LocalTime;
    bool DisplayStatusIndicator = true;
    int TimestampPrecision = 3;
    unsigned AutoTileWindows = 0;
    double ZoomAdjust = 1.1;
    bool UseNamedEvents = false;
    bool UseNamedRecordings = false;
    bool UseRelativeTime = false;
    bool ShowDriveUsageAsPercentFull = true;
    bool UseCameraWizard = true;
    bool PlayVideoAtStartup = true;
    QString WizLastModel;
    bool AutoDetectCamerasAtStartup = false;
    bool ShowExportDialog = true;
    QString FileFormatName;
    RecordSettings Record;
    ReviewSettings Review;
    ExportSettings Export;
    bool ShowWelcome = true;
    bool ShowOverviewWizard = false;
    bool FirstApplicationRun = true;

    bool operator==(const Settings&) const = default;

    /// Loads the settings from the file. If a key is missing, its field keeps its value, except that
    /// `Export.ShowFormatConfig` becomes true.
    void load();
    /// Saves the settings. The file's other groups and keys stay as they are.
    void save() const;
};

} // namespace Ostrel
