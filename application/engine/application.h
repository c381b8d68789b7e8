#pragma once

#include "common/bastra/set.h"
#include "common/data/setting.h"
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

class ExportFilterManager;

/// The program's one application object: folders, modules, settings, status and messages,
/// and the managers. It has no window.
class Application : public QObject, public Lumetra::GenericFilter {
    Q_OBJECT
    Q_INTERFACES(Lumetra::GenericFilter)

public:
    Application();
    ~Application() override;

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

    QString directory(Directory kind) const;
    static QString userProductFolder();
    QString moduleFolder(ModuleType type) const;
    /// Where the module is, under the name that settings and recordings store; asks the user
    /// when it isn't there and `ask` is set. Empty when there is none.
    QString modulePath(ModuleType type, const QString& module, bool ask) const;
    /// File names with the labels that users see.
    QList<QPair<QString, QString>> modules(ModuleType type) const;
    QString driverName(const QString& module) const;
    QStringList driverModels(const QString& module) const;
    QString configurationFilePath() const;
    QString logFilePath() const;
    Bastra::Set<Bastra::String> conversionFilters() const;
    Common::Setting::MetaDataMap conversionFilterSettingsInfo(const Bastra::String& name) const;
    boost::shared_ptr<ExportFilterManager> exportFilterManager();

    // Status and messages

    enum class Status : int { Information = 0, Warning = 1, Error = 2 };

    void logMessage(Status status, const QString& text);
    void clearStatus();
    Status status(QString* text) const;
    void reportMessage(const int& severity, QString text, QString title) override;
    std::uint64_t currentTime() override;

signals:
    void sigAppStatusChanged(Ostrel::Application::Status status, QString text);
    void sigMessageLogged(Ostrel::Application::Status status, QString text);

private:
    class Impl;
    std::unique_ptr<Impl> m_impl;
};

/// Empty before start-up and after shut-down.
extern boost::shared_ptr<Application> theApplication;

} // namespace Ostrel
