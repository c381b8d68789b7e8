#pragma once

#include "application/engine/application.h"
#include "application/engine/recording/file_sink.h"

#include <QMap>
#include <QVector>

namespace Ostrel {

// What the configuration file holds of the user's preferences. A field bears the name of its
// key; the groups are those of the file.

/// Group "Record".
struct Application::RecordSettings {
    enum OnMemoryStop : int { WriteToDisk = 0, KeepForReview = 1 };
    enum DropLog : int { NoDropCheck = 0, FirstDrop = 1, EveryDrop = 2 };

    bool AutoReview = true;
    QVector<FileSink::Settings> FileSinkSettings;
    /// In percent of the machine's memory.
    int MemoryLimit = 75;
    int FrameDropLog = NoDropCheck;
    /// Of a recording in memory; 0: none but the percentage.
    quint64 MemoryLimitMB = 0;
    bool UseMemoryRecording = false;
    int MemoryOnRecordStop = KeepForReview;
    /// 0: until it is stopped.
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
    /// From folder to whether it is reviewed.
    QMap<QString, bool> UserReviewDirs;
    bool ExportDirEnable = true;
    QMap<QString, bool> RecordDirs{{userProductFolder() + "/Recordings", true}};

    bool operator==(const ReviewSettings&) const = default;
    /// The name of a mode that users see; empty for an unknown one.
    static QString modeName(int mode);
    /// The kinds of review directories 0 to 2, as users see them.
    static QStringList directoryTypes() { return {"Record", "Export", "User"}; }
};

/// Group "Export".
struct Application::ExportSettings {
    QString Format = "AVI";
    /// Empty: the program's own folder for exports.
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
    /// Stored, but makes no two records different.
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

    /// A key that the file lacks leaves its field as it is.
    void load();
    /// Leaves the file's other groups and keys alone.
    void save() const;
};

} // namespace Ostrel
