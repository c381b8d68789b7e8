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

    /// In the order in which the start-up makes them: those of the windows itself, the others by
    /// `createManagers`. `close` releases them in the reverse order.
    struct Managers {
        boost::shared_ptr<WindowManager> window;
        boost::shared_ptr<CameraManager> camera;
        boost::shared_ptr<OperationManager> operation;
        boost::shared_ptr<RecordingsManager> recordings;
    };
    Managers& managers();
    void createManagers();
    // Null before they are made and after `close`.
    CameraManager* cameraManager() const;
    OperationManager* operationManager() const;
    WindowManager* windowManager() const;
    RecordingsManager* recordingsManager() const;
    boost::shared_ptr<ExportFilterManager> exportFilterManager();

    /// The program's log file, with this object as listener, becomes the log of the process.
    void startLog();
    /// Ends the start-up: from now on changes are stored and announced.
    void setInitialized();
    /// From any thread.
    bool isInitialized() const;
    void showSplashMessage(const QString& text, int minimumSeconds);
    /// Waits until all recorded frames are written, then releases the managers.
    void close();
    /// For a worker's loop that has nothing to wait for. From any thread.
    static void yieldCurrentThread();

    // Settings: see settings.h. From any thread; changed in the main thread only.

    struct Settings;
    struct RecordSettings;
    struct ReviewSettings;
    struct ExportSettings;

    Settings settings() const;
    RecordSettings recordSettings() const;
    ReviewSettings reviewSettings() const;
    ExportSettings exportSettings() const;
    /// Stored and announced when something is different.
    void setSettings(const Settings& settings);
    void setRecordSettings(const RecordSettings& settings);
    /// The native format alone.
    void setDefaultRecordFormat();
    void restoreDefaultSettings();

    /// Whether the windows show the live cameras (`RecordPerspective`) or a recording (`ReviewPerspective`).
    enum Perspective : int { RecordPerspective = 0, ReviewPerspective = 1 };
    Perspective perspective() const;
    bool isRecordPerspective() const { return perspective() == RecordPerspective; }
    bool isReviewPerspective() const { return perspective() == ReviewPerspective; }
    /// Stays as it is when the user wants to keep the recording in memory.
    void setPerspective(Perspective perspective, bool autoChanged);

    // Times as the user wants to read them: the settings' clock and number of digits.

    /// "N/A" for no time.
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

    /// The user's folders (`Config`, `Export`, `Log`) are made when they are missing.
    static QString directory(Directory kind);
    static QString userProductFolder();
    static QString moduleFolder(ModuleType type);
    /// The file of the module that settings and recordings know under this name. When there is
    /// none the user is asked for it, or, without `ask`, the answer is where it should lie.
    /// Empty when the user doesn't find it either, and for what isn't a plain file name.
    static QString modulePath(ModuleType type, const QString& module, bool ask);
    /// Names to store with the labels that users see. A module that can't tell its label is left out.
    QList<QPair<QString, QString>> modules(ModuleType type) const;
    /// A driver's name and the models of camera that it works with, from the description beside it.
    static QString driverName(const QString& module);
    static QStringList driverModels(const QString& module);
    /// Shows the driver's notes in the desktop's viewer, or warns that there are none.
    static bool openDriverNotes(const QString& module);
    static QString configurationFilePath();
    static QString logFilePath();
    Bastra::Set<Bastra::String> conversionFilters() const;
    Common::Setting::MetaDataMap conversionFilterSettingsInfo(const Bastra::String& name) const;

    // Status and messages

    enum class Status : int { Information = 0, Warning = 1, Error = 2 };

    // From any thread.
    /// Shows a message in the windows. Unlike `showMessage` (`status_messages.h`), it writes nothing to the
    /// log. `topic` is what the message is about. The most serious message since `clearStatus` is the status.
    void logMessage(Status status, const QString& text, quint64 topic = 0);
    void clearStatus();
    /// The text may be null.
    Status status(QString* text) const;
    /// The same for export filters, with a record in the log.
    void reportMessage(const int& severity, QString text, QString title) override;
    /// The last error that came so on this thread; empty when there was none since the last call.
    static QString takeReportedError();
    std::uint64_t currentTime() override;
    /// The log's listener.
    void onLogItem(const Common::Log::Item& item);

signals:
    void sigPerspectiveChanged(bool autoChanged);
    void sigStateChanged();
    void sigSettingsChanged();
    /// Several threads may change the status at once: `status` tells which one holds.
    void sigAppStatusChanged(Ostrel::Application::Status status, QString text);
    void sigMessageLogged(Ostrel::Application::Status status, QString text, quint64 topic = 0);
    void sigMessagesDismissed(quint64 topic);
    void sigLogAutoRefresh(int status, QString timestamp, QString message, QString filterName);

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

/// Empty before start-up and after shut-down.
extern boost::shared_ptr<Application> theApplication;

} // namespace Ostrel

Q_DECLARE_METATYPE(Ostrel::Application::Status)
