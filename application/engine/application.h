#pragma once

#include "common/bastra/set.h"
#include "common/data/setting.h"
#include "common/system/log.h"
#include "common/system/timestamp.h"
#include "interfaces/export_filter.h"

#include <boost/shared_ptr.hpp>

#include <QList>
#include <QObject>
#include <QPair>
#include <QString>
#include <QStringList>

#include <memory>

Q_DECLARE_INTERFACE(Lumetra::GenericFilter, "Lumetra::GenericFilter")

namespace Ostrel {

class CameraManager;
class ExportFilterManager;
class OperationManager;
class RecordingsManager;
class WindowManager;

/// The program's single application object. Owns the settings, the managers, and the status and messages that
/// the windows show, and knows the program's folders and modules.
///
/// Uses no widgets. Lives in the main thread; functions that other threads may call say so.
class Application : public QObject, public Lumetra::GenericFilter {
    Q_OBJECT
    Q_INTERFACES(Lumetra::GenericFilter)

public:
    Application();
    ~Application() override;

    // Life

    /// In the order in which they are created: the window manager by the program's startup code, the others
    /// by `createManagers`. `close` destroys them in the reverse order.
    struct Managers {
        boost::shared_ptr<WindowManager> window;
        boost::shared_ptr<CameraManager> camera;
        boost::shared_ptr<OperationManager> operation;
        boost::shared_ptr<RecordingsManager> recordings;
    };
    Managers& managers();
    void createManagers();
    // Null before the manager is created and after `close`.
    CameraManager* cameraManager() const;
    OperationManager* operationManager() const;
    WindowManager* windowManager() const;
    RecordingsManager* recordingsManager() const;
    boost::shared_ptr<ExportFilterManager> exportFilterManager();

    /// Starts the program's log file and makes it the log of the process. This object becomes the log's
    /// listener.
    void startLog();
    /// Ends the startup. From now on, changes to cameras are stored, and changes to the lists of cameras and
    /// recordings are reported by signals.
    void setInitialized();
    /// Thread-safe.
    bool isInitialized() const;
    void showSplashMessage(const QString& text, int minimumSeconds);
    /// Waits until all recorded frames are written, then destroys the managers.
    void close();
    /// For a worker thread's loop that has nothing to wait for. Thread-safe.
    static void yieldCurrentThread();

    // Settings: see settings.h. Any thread may read them; only the main thread may change them.

    struct Settings;
    struct RecordSettings;
    struct ReviewSettings;
    struct ExportSettings;

    Settings settings() const;
    RecordSettings recordSettings() const;
    ReviewSettings reviewSettings() const;
    ExportSettings exportSettings() const;
    /// Replaces the settings. If any of them has changed, stores them and emits `sigSettingsChanged`.
    void setSettings(const Settings& settings);
    void setRecordSettings(const RecordSettings& settings);
    /// Makes the native format the only recording format.
    void setDefaultRecordFormat();
    void restoreDefaultSettings();

    /// Whether the windows show the live cameras (`RecordPerspective`) or a recording (`ReviewPerspective`).
    enum Perspective : int { RecordPerspective = 0, ReviewPerspective = 1 };
    Perspective perspective() const;
    bool isRecordPerspective() const { return perspective() == RecordPerspective; }
    bool isReviewPerspective() const { return perspective() == ReviewPerspective; }
    /// Switching to the live cameras closes the recording in memory. If that isn't possible or the user
    /// chooses to keep the recording, the perspective doesn't change.
    void setPerspective(Perspective perspective, bool autoChanged);

    // Times as text or fields, according to the user's settings for the time format and the number of digits.

    /// Returns "N/A" if `timestamp` is 0.
    static QString timestampToString(const Common::Timestamp& timestamp);
    static QString timestampToString(const Common::Timestamp& timestamp, const Settings& settings);
    static Common::DateTime timestampFields(const Common::Timestamp& timestamp);

    // Folders and modules

    enum Directory : int {
        Config = 0,
        FileFilters = 1,
        DeviceDrivers = 2,
        ConversionFilters = 3,
        CompressionFilters = 4,
        Docs = 5,
        Export = 6,
        Log = 7,
        ProgramData = 8,
    };
    enum ModuleType : int { FileFilter = 0, DeviceDriver = 1, ConversionFilter = 2, CompressionFilter = 3 };

    /// Returns the path of a folder. The user's folders (`Config`, `Export` and `Log`) are created if they
    /// are missing.
    static QString directory(Directory kind);
    static QString userProductFolder();
    static QString moduleFolder(ModuleType type);
    /// Returns the file of the module that settings and recordings store as `module`. If the file is missing,
    /// the user is asked to find it if `ask` is true; otherwise the path where it should be is returned.
    /// Returns an empty string if the user doesn't find it either, or if `module` isn't a plain file name.
    static QString modulePath(ModuleType type, const QString& module, bool ask);
    /// Returns the names to store and the labels that users see. Modules whose label can't be read are
    /// missing from the list.
    QList<QPair<QString, QString>> modules(ModuleType type) const;
    /// Returns the driver's name from the description file next to its module.
    static QString driverName(const QString& module);
    /// Returns the camera models that the driver supports, from the same description file.
    static QStringList driverModels(const QString& module);
    /// Opens the driver's notes in the desktop's viewer, or shows a warning if there are none.
    static bool openDriverNotes(const QString& module);
    static QString configurationFilePath();
    static QString logFilePath();
    Bastra::Set<Bastra::String> conversionFilters() const;
    Common::Setting::MetaDataMap conversionFilterSettingsInfo(const Bastra::String& name) const;

    // Status and messages

    enum class Status : int { Information = 0, Warning = 1, Error = 2 };

    // These functions are thread-safe.

    /// Shows a message in the windows. Unlike `showMessage` (`status_messages.h`), it writes nothing to the
    /// log. `topic` is what the message is about. The most serious message since `clearStatus` is the status.
    void logMessage(Status status, const QString& text, quint64 topic = 0);
    void clearStatus();
    /// Returns the most serious status since `clearStatus`, and its message in `text`, which may be null.
    Status status(QString* text) const;
    /// Shows a message from an export filter in the windows, and writes it to the log.
    void reportMessage(const int& severity, QString text, QString title) override;
    /// Returns the last error that `reportMessage` received on this thread, or an empty string if there was
    /// none since the last call.
    static QString takeReportedError();
    std::uint64_t currentTime() override;
    /// Called by the log for each new entry.
    void onLogItem(const Common::Log::Item& item);

signals:
    void sigPerspectiveChanged(bool autoChanged);
    void sigStateChanged();
    void sigSettingsChanged();
    /// Several threads may change the status at the same time, so use `status` to get the current one.
    void sigAppStatusChanged(Ostrel::Application::Status status, QString text);
    void sigMessageLogged(Ostrel::Application::Status status, QString text, quint64 topic = 0);
    void sigMessagesDismissed(quint64 topic);
    void sigLogAutoRefresh(int status, QString timestamp, QString message, QString filterName);

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

/// Null before startup and after shutdown.
extern boost::shared_ptr<Application> theApplication;

} // namespace Ostrel

Q_DECLARE_METATYPE(Ostrel::Application::Status)
